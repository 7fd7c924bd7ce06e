/*
 * Keeps what one run of the assistant shares between its steps: the transcript, the options and
 * the way events reach the sinks. An event passes through Emit, which masks secrets, stamps the
 * run's identity on it and sends it on. The masking has a memory: an event that announces tool
 * calls, or HideTyped, stores the masked arguments, and a later event about the same call is
 * looked up there, so the storing has to come first. The rest estimates prompt size, puts
 * checkpoints around hooks and finds the user's words in a conversation.
 */
#include "assistant/run/run_state.h"

#include <fmt/format.h>

#include <algorithm>
#include <ranges>

#include "assistant/fitting.h"
#include "assistant/prompt/system_prompt.h"
#include "assistant/run/checkpoints.h"
#include "assistant/run/run_work.h"
#include "assistant/secrets.h"
#include "assistant/task_context.h"
#include "base/random.h"
#include "base/text.h"

namespace assistant {
namespace {

// Some servers give the calls of each answer the same ids.
std::string wordsOf(std::string_view tool, const Arguments& arguments) {
    // Tool and arguments together make the key, so two equal calls of one tool share one masked
    // form.
    return fmt::format("{} {}", tool, json::Write(arguments));
}

// Goes down through objects and arrays, and replaces a string only if the whole of it equals a
// secret. Member names are left as they are.
void hide(json::Value& value, const std::vector<std::string>& secrets) {
    if (auto* members = value.if_object()) {
        for (auto& [name, member] : *members) hide(member, secrets);
    } else if (auto* items = value.if_array()) {
        for (auto& item : *items) hide(item, secrets);
    } else if (value.is_string() && std::ranges::count(secrets, json::Text(&value)) > 0) {
        value = HiddenSecret;
    }
}

// With OnSaid set the context is left out here, and the constructor leaves it out of
// standingContext by the same condition; the two must change together.
Messages prefaceOf(const RunOptions& run) {
    Messages preface;
    if (!text::Trim(run.SystemPrompt).empty()) preface.push_back({"system", run.SystemPrompt});
    if (!run.OnSaid && !text::Trim(run.Context).empty()) preface.push_back({"user", run.Context});
    return preface;
}

}  // namespace

// The other members read Options and not the parameter, which has been moved from. Options must
// therefore be declared before Transcript and standingContext in the class.
RunState::RunState(base::Context& ctx, Session& session, RunOptions options)
    : Ctx(ctx),
      Host(session.options),
      Options(std::move(options)),
      ID(base::NewUuid()),
      Transcript(prefaceOf(Options)),
      session(session),
      standingContext(Options.OnSaid ? Options.SystemPrompt
                                     : JoinSections({Options.SystemPrompt, Options.Context})) {}

Event RunState::Stamped(Event event) const {
    event.RunID = ID;
    event.ChatID = Options.ChatID;
    event.Model = Options.Model;
    return event;
}

// Looked up once, before the calls run: the page with the field may be gone when they end.
void RunState::hideSecrets(Event& event) const {
    const auto tools = event.ToolCalls.empty() ? nullptr : Offered().Tools;
    for (auto& call : event.ToolCalls) {
        const auto* tool = tools ? tools->Get(call.Function.Name) : nullptr;
        // The cast of a null pointer gives null, so an unknown tool and one that holds no secrets
        // are both passed over.
        const auto* holder = dynamic_cast<const HoldsSecrets*>(tool);
        if (!holder) continue;
        const auto typed = ArgumentsOf(call), given = FittedArguments(tool->Schema(), typed);
        auto told = holder->WithoutSecrets(given);
        // Equal means that the tool had nothing to hide, and such a call gets no entry.
        if (told == given) continue;
        for (const auto& [name, value] : told) call.Function.Arguments.Set(name, value);
        // One that runs is told of as it was fitted.
        for (const auto& words : {typed, given}) withoutSecrets[wordsOf(call.Function.Name, words)] = told;
    }
    if (event.ToolName.empty() || withoutSecrets.empty()) return;
    if (const auto told = withoutSecrets.find(wordsOf(event.ToolName, event.Args));
        told != withoutSecrets.end()) {
        event.Args = told->second;
        event.HidesSecrets = true;
    }
}

void RunState::HideTyped(const sdk::ToolCall& call, const std::vector<std::string>& secrets) const {
    const auto given = ArgumentsOf(call);
    // An entry that is already there is masked further, so what was hidden before stays hidden;
    // otherwise it starts from the arguments as given.
    auto& told = withoutSecrets.try_emplace(wordsOf(call.Function.Name, given), given).first->second;
    for (auto& [name, value] : told) hide(value, secrets);
}

base::Result<> RunState::Emit(Event event) const {
    // Has to come before the sending, and works on Emit's own copy of the event.
    hideSecrets(event);
    return EmitIgnoringCancelled(Ctx, Host.EventSinks, Stamped(std::move(event)));
}

void RunState::Tell(Event event) const {
    (void)Emit(std::move(event));  // a sink that is gone fails the next event that matters, too
}

// Hands the same error back, so a caller can tell of it and return it in one step.
base::Error RunState::Fail(base::Error error) const {
    Tell({.Type = event::Error, .Error = error.Text()});
    return error;
}

std::int64_t RunState::Window() const {
    return Host.Compactor ? Host.Compactor->EffectiveContextWindow(Options.Model, Options.Options) : 0;
}

// Without a compactor this is 0, as is Window, so 0 means that no limit is known and not that the
// prompt is full.
std::int64_t RunState::CompactAt() const {
    return Host.Compactor ? CompactAtTokens(Window(), Host.Compactor->Threshold()) : 0;
}

std::int64_t RunState::EstimatePrompt() {
    return Transcript.Size().Tokens(standingContext, Offered().Schemas(), Options.Format);
}

HookDecision RunState::RunHooks(std::string_view event, HookInput input) const {
    // It may lay out what the turn has written: after each edit, or once at the end.
    const bool runs = Host.Hooks && Host.Hooks->Has(event, input.ToolName);
    // Without a hook for this event nothing is recorded, though runHooks is still called. Record
    // and NoteResult must enclose that call and get the same classification.
    const auto checkpoints = runs ? Host.Checkpoints : nullptr;
    const Classification anything{.Risk = Risk::Write, .PathsOnlyTighten = true};
    if (checkpoints) checkpoints->Record(anything, checkpoints->Workspace());
    const auto began = base::Time::Now();
    auto decision = session.runHooks(Ctx, event, std::move(input));
    if (checkpoints) checkpoints->NoteResult(anything, checkpoints->Workspace());
    if (runs && Host.Work) Host.Work->NoteCommand(began);
    return decision;
}

// Zero also when there has been no round yet.
std::chrono::nanoseconds RunState::SinceLastModelRound() const {
    return session.lastModelRound ? Host.Now() - *session.lastModelRound : std::chrono::nanoseconds(0);
}

std::vector<std::string> UserTexts(const Messages& messages) {
    std::vector<std::string> texts;
    for (const auto& message : messages)
        if (message.Role == "user" && !text::Trim(message.Content).empty()) texts.push_back(message.Content);
    return texts;
}

// Empty if no user message has any text.
std::string FirstUserText(const Messages& messages) {
    auto texts = UserTexts(messages);
    return texts.empty() ? "" : std::move(texts.front());
}

// Searches from the newest message back and compares only the beginning, so of two messages that
// begin alike the later one is found. The pointer leads into the caller's messages, and is null if
// none fits.
sdk::Message* FindWords(std::span<sdk::Message> conversation, const Messages& said) {
    constexpr std::size_t enough = 100;  // characters: the middle of a long message may be gone
    const auto words = FirstUserText(said);
    const auto beginning = text::CutRunes(words, enough);
    for (auto& message : conversation | std::views::reverse)
        if (message.Role == "user" && WithoutTaskContext(message.Content).starts_with(beginning))
            return &message;
    return nullptr;
}

}  // namespace assistant
