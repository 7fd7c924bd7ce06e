#include "assistant/run/compaction.h"

#include <fmt/format.h>

#include "assistant/run/context/pruning.h"
#include "assistant/run/context/tool_output.h"
#include "assistant/saved_outputs.h"
#include "assistant/task_context.h"
#include "base/log.h"
#include "base/text.h"
#include "humanize/humanize.h"
#include "sdk/chat_failure.h"

namespace assistant {
namespace {

// By then the provider has forgotten the prompt, so changing it costs nothing.
constexpr std::chrono::minutes longPause{30};
constexpr int mostOverflowAttempts = 3;
constexpr std::int64_t keepNothing = -1;

}  // namespace

base::Result<> Compaction::FitPrompt() {
    const auto first = checkPreflightPromptBudget();
    if (first || (shortenWords() && checkPreflightPromptBudget())) return {};
    if (compact(forced(), compaction_trigger::Force) && checkPreflightPromptBudget()) return {};
    if (compactToSummary() && checkPreflightPromptBudget()) return {};
    TRY(run.Ctx.Check());
    return WhyStillTooLong(first.error());
}

// Of a message that is too long to stay, the model gets the beginning and the end, and the whole in a file. A
// summary would have to do without its middle too, and nobody would know.
bool Compaction::shortenWords() {
    const auto most = request().KeepTokens * RunesPerToken * 3 / 4;
    auto messages = run.Transcript.All();
    auto* latest = FindWords(messages, run.Options.NewMessages);
    if (most <= 0 || !latest) return false;
    const std::string words(WithoutTaskContext(latest->Content));
    const auto length = RuneCount(words);
    if (length <= most) return false;
    const auto file = NewSavedOutput(run.Place().Outputs, "message");
    if (!file || !files::WriteAll(file->File.Number(), file->Path, words)) return false;
    latest->Content.resize(latest->Content.size() - words.size());
    latest->Content +=
        Truncate(words, {.MaxRunes = most,
                         .KeepTail = true,
                         .HeadPercent = 75,
                         .Label = "message",
                         .HintText = fmt::format(
                             "It is saved whole at {}: search it, or read the parts that matter", file->Path)});
    run.Transcript.Replace(std::move(messages));
    run.Tell(
        {.Type = event::Compacted,
         .CompactionTrigger = compaction_trigger::Force,
         .Messages = run.Transcript.All(),
         .Error = fmt::format("Your message is too long for this model, which was given its beginning and its "
                              "end. {} of {} characters were left out; it can look them up in a copy.",
                              humanize::HumanNumber(static_cast<std::uint64_t>(length - most)),
                              humanize::HumanNumber(static_cast<std::uint64_t>(length)))});
    return true;
}

void Compaction::ClearAfterPause() {
    const auto gap = run.SinceLastModelRound();
    run.MarkModelRound();
    if (gap < longPause || run.IsSubagent()) return;
    const auto cleared = clearToolOutput(1);
    if (!cleared) return;
    base::log::Debug("cleared stale tool output after a pause",
                     {{"gap", base::DurationText(gap)}, {"cleared", cleared->Cleared}});
    run.Tell(*cleared);
}

base::Result<> Compaction::WhenDue() {
    if (!run.Host.Compactor || run.Ctx.Cancelled()) return {};
    auto wanted = request();
    auto trigger = run.Host.Compactor->ShouldCompact(wanted);
    if (trigger.empty()) return {};
    if (const auto cleared = clearToolOutput(run.Options.KeepRecentToolResults)) {
        if (const auto told = run.Emit(*cleared); !told) return run.Fail(told.error());
        wanted = request();
        auto& measured = wanted.Latest.Metrics.PromptEvalCount;  // before the clearing
        measured = std::max<std::int64_t>(measured - cleared->Tokens, 0);
        trigger = run.Host.Compactor->ShouldCompact(wanted);
        if (trigger.empty()) return {};
    }

    auto result = attempt(wanted, trigger);
    if (!result.Compacted) {
        tellSkipped(trigger, result);
        return {};
    }
    replace(std::move(result.Messages));
    announce(trigger, result.Summary);
    const auto fits = checkPostCompactionPromptBudget();
    if (fits || (compactToSummary() && checkPostCompactionPromptBudget())) return {};
    return run.Fail(WhyStillTooLong(fits.error()));
}

base::Result<> Compaction::ForToolOutput(const sdk::Message& answer, const ToolBatchResult& batch) {
    if (!run.Host.Compactor || run.Ctx.Cancelled()) return {};
    auto everything = forced();
    everything.KeepUserTurns = 0;
    auto result = attempt(everything, compaction_trigger::ToolOutput);
    if (!result.Compacted) {
        tellSkipped(compaction_trigger::ToolOutput, result);
        return {};
    }

    replace(std::move(result.Messages));
    run.Transcript.Append(answer);
    ToolOutputRoom room{
        .Window = run.Window(), .Budget = InputBudget(run.Window()), .Used = run.EstimatePrompt()};
    for (std::size_t i = 0; i < batch.Messages.size(); i++) {
        const auto& call = answer.ToolCalls[i];
        const auto omitted = batch.Overflows.find(i);
        auto output = omitted != batch.Overflows.end()
                          ? omitted->second
                          : ToolOutput(call.Function.Name, {.Content = batch.Messages[i].Content});
        auto message = ToolMessage(call, WithinRoom(output, call, room).value_or(batch.Messages[i].Content));
        message.Images = batch.Messages[i].Images;
        room.Used += EstimateMessageTokens(message);
        room.Kept += RuneCount(message.Content);
        run.Transcript.Append(std::move(message));
    }
    announce(compaction_trigger::ToolOutput, result.Summary);
    if (const auto fits = checkPostCompactionPromptBudget(); !fits) return run.Fail(fits.error());
    return {};
}

// The window or the estimates were wrong, so each attempt keeps half as much, and the last one only the
// summary.
bool Compaction::AfterOverflow(int& attempts) {
    while (run.Host.Compactor && attempts < mostOverflowAttempts && !run.Ctx.Cancelled()) {
        attempts++;
        auto smaller = forced();
        smaller.KeepTokens =
            attempts == mostOverflowAttempts ? keepNothing : KeepRecentTokens(run.Window()) >> attempts;
        if (compact(smaller, compaction_trigger::Error)) return true;
    }
    return false;
}

base::Error Compaction::WhyStillTooLong(const base::Error& error) const {
    if (!failure || failure->Is(sdk::ErrContextLength)) return error;
    return failure->Wrap("the conversation is too long and could not be summarised");
}

// Borrows the transcript as it is now.
CompactionRequest Compaction::request() {
    CompactionRequest out{.ChatID = run.Options.ChatID,
                          .Model = run.Options.Model,
                          .SystemPrompt = run.StandingContext(),
                          .Messages = run.Transcript.All(),
                          .Tools = run.Offered().Schemas(),
                          .Format = run.Options.Format,
                          .Latest = run.Latest,
                          .Options = run.Options.Options,
                          .Think = run.Options.Think,
                          .ContinueTask = true};
    out.Progress = [this](const CompactionProgress& progress) {
        run.Tell({.Type = event::CompactionProgress, .Tokens = progress.Tokens});
    };
    out.Estimate = run.Transcript.Size().Tokens(out.SystemPrompt, out.Tools, out.Format);
    // At most half of what the system prompt and the tools leave: the summary needs room too, and the next
    // rounds.
    const auto left = InputBudget(run.Window()) - RequestSize().Tokens(out.SystemPrompt, out.Tools, out.Format);
    out.KeepTokens = left > 1 ? std::min(KeepRecentTokens(run.Window()), left / 2) : keepNothing;
    return out;
}

CompactionRequest Compaction::forced() {
    auto out = request();
    out.Force = true;
    return out;
}

// A failure is one more reason why nothing was compacted.
CompactionResult Compaction::attempt(const CompactionRequest& request, const std::string& trigger) {
    run.RunHooks(hook_event::PreCompact);
    run.Tell({.Type = event::CompactionStarted, .CompactionTrigger = trigger});
    auto result = run.Host.Compactor->MaybeCompact(run.Ctx, request);
    failure = result ? std::nullopt : std::optional(result.error());
    return result ? *std::move(result) : CompactionResult{.Due = true, .Reason = result.error().Text()};
}

// What the conversation was told of its task went with what was summarised.
void Compaction::replace(Messages messages) {
    if (run.Options.OnSaid && !text::Trim(run.Options.Context).empty())
        messages.insert(messages.begin(), {"user", WithTaskContext(run.Options.Context, "")});
    run.Transcript.Replace(std::move(messages));
}

void Compaction::announce(const std::string& trigger, const std::string& summary) {
    run.RunHooks(hook_event::PostCompact);
    run.Tell({.Type = event::Compacted,
              .CompactionTrigger = trigger,
              .Content = summary,
              .Messages = run.Transcript.All()});
}

bool Compaction::compact(const CompactionRequest& request, const std::string& trigger) {
    if (run.Ctx.Cancelled()) return false;
    auto result = attempt(request, trigger);
    if (!result.Compacted) return false;
    replace(std::move(result.Messages));
    announce(trigger, result.Summary);
    return true;
}

// The last resort.
bool Compaction::compactToSummary() {
    auto everything = forced();
    everything.KeepUserTurns = 0;
    everything.KeepTokens = keepNothing;
    return compact(everything, compaction_trigger::Force);
}

// Once in a turn: it will be due again after every round.
void Compaction::tellSkipped(const std::string& trigger, const CompactionResult& result) {
    if (!result.Due || run.Ctx.Cancelled() || std::exchange(skipNotified, true)) return;
    const std::string reason(text::Trim(result.Reason));
    run.Tell({.Type = event::CompactionSkipped,
              .CompactionTrigger = trigger,
              .Content = reason.empty() ? "compaction could not run" : reason});
}

// Gives the event that tells of it, when anything was cleared.
std::optional<Event> Compaction::clearToolOutput(int keep) {
    if (run.Host.DisableMicroCompaction) return std::nullopt;
    auto result = MicroCompact(run.Transcript.All(), keep);
    if (!result.Changed()) return std::nullopt;
    run.Transcript.Replace(std::move(result.Messages));
    return Event{.Type = event::MicroCompacted, .Tokens = result.SavedTokens, .Cleared = result.Cleared};
}

base::Result<> Compaction::checkBudget(std::string_view problem, std::string_view advice) {
    const auto window = run.Window();
    if (window <= 0) return {};
    const auto estimate = run.EstimatePrompt();
    if (estimate < InputBudget(window)) return {};
    return base::Error(
        fmt::format("{} (~{}/{} tokens, leaving room for the answer). {}", problem, estimate, window, advice));
}

base::Result<> Compaction::checkPreflightPromptBudget() {
    return checkBudget("prompt is too large for the current context",
                       "Reduce the system prompt or message history, compact the conversation, or use a model "
                       "with a larger context");
}

base::Result<> Compaction::checkPostCompactionPromptBudget() {
    return checkBudget(
        "history is still too large after compaction",
        "Start a fresh request, reduce the system prompt or history, or use a model with a larger context");
}

}  // namespace assistant
