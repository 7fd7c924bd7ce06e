// A run from the person's message to its end, with its events and approvals; and the compaction on request.
#include <fmt/format.h>

#include <algorithm>

#include "base/text.h"
#include "base/thrown.h"
#include "cli/tui/chat/message.h"
#include "cli/tui/chat/state.h"

namespace cli::tui::chat {
namespace {

using Reply = std::shared_ptr<base::Queue<assistant::Approval>>;

// Waits on the run's thread while the person decides.
class prompter : public assistant::ApprovalPrompter {
public:
    using Ask = std::function<base::Result<>(const assistant::ApprovalRequest&, Reply)>;
    explicit prompter(Ask ask) : ask(std::move(ask)) {}

    base::Result<assistant::Approval> PromptApproval(base::Context& ctx,
                                                     const assistant::ApprovalRequest& request) override {
        const assistant::Approval canceled{.Reason = "Tool approval canceled."};
        const auto reply = std::make_shared<Reply::element_type>(1);
        return ask(request, reply) ? reply->Pop(ctx).value_or(canceled) : canceled;
    }

private:
    const Ask ask;
};

// The chat waits for an outcome, whatever happens.
assistant::RunOutcome runTurn(base::Context& ctx, assistant::SessionOptions session,
                              assistant::RunOptions run) {
    try {
        return assistant::Session(std::move(session)).Run(ctx, std::move(run));
    } catch (...) {
        return {.Error = base::Error(base::ThrownText())};
    }
}

}  // namespace

void Chat::send(Draft draft, const std::optional<Invocation>& skill) {
    const auto text = skill ? skill->Arguments : std::string(text::Trim(draft.Text()));
    auto [message, display, problems] = UserMessageFromInput(text, draft, options());
    if (skill) {
        display = text::Trim("/" + skill->Name + " " + display);
        if (message.Content.empty())
            message.Content =
                "The " + skill->Name + " skill is loaded; follow its instructions for this request.";
    } else {
        composer.AddHistory(std::move(draft));
    }
    setup.DropImages();
    transcript.Add(Role::User, display);
    for (const auto& problem : problems) transcript.Add(Role::Slash, problem);
    startRun(std::move(message), skill ? skill->Name : "");
}

assistant::SessionOptions Chat::sessionOptions() {
    return {.Client = options().Client,
            .EventSinks = options().EventSinks,
            .Tools = options().Tools,
            .Skills = options().Skills,
            .DisableTools = options().ToolsDisabled,
            // Without the person's rules, which are the window's. Where the model has gone since is no place of
            // its own.
            .Policy = std::make_shared<assistant::Policy>(assistant::Mode::Default, options().RootDir),
            .ApprovalPrompter = options().ApprovalPrompter,
            .ApprovalState = setup.Approvals(),
            .WorkingDir = options().WorkingDir,
            .Compactor = options().Compactor};
}

void Chat::startRun(sdk::Message message, const std::string& skill) {
    assistant::RunOptions run{.ChatID = options().ChatID,
                              .Model = options().Model,
                              .SystemPrompt = setup.SystemPrompt(),
                              .Messages = conversation.Messages(),
                              .NewMessages = {message},
                              .Format = options().Format,
                              .Options = options().Options,
                              .Think = options().Think,
                              .SkillName = skill};
    const auto job = start([this, session = sessionOptions(), run = std::move(run)](const auto& job) mutable {
        const auto emit = [this, job](const assistant::Event& event) {
            return job->Post([this, event](auto&) { apply(event); });
        };
        const auto post = [this, job](const assistant::ApprovalRequest& request, Reply reply) {
            return job->Post([this, request, reply](auto&) { ask(request, reply); });
        };
        session.EventSinks.insert(session.EventSinks.begin(), std::make_shared<assistant::EventSinkFunc>(emit));
        if (!session.ApprovalPrompter) session.ApprovalPrompter = std::make_shared<prompter>(post);

        auto outcome = runTurn(job->Ctx, std::move(session), std::move(run));
        // Fails only when the chat has ended.
        (void)job->Post([this, outcome = std::move(outcome)](auto&) mutable { endRun(std::move(outcome)); });
    });
    if (!job) return;
    busy = {.Job = job, .Before = conversation.Messages().size()};
    conversation.Add(std::move(message));
    reportedTokens = 0;
    status.clear();
}

void Chat::apply(const assistant::Event& event) {
    namespace kind = assistant::event;
    if (approval) return approval->Later.push_back(event);
    busy->Heard = true;
    busy->Retry.clear();
    if (event.Type == kind::MessageDelta) {
        transcript.AddText(event.Content);
        conversation.AddText(event.Content);
    } else if (event.Type == kind::ThinkingDelta && !event.Thinking.empty()) {
        transcript.AddThinking(event.Thinking, event.Tokens);
        conversation.AddThinking(event.Thinking);
    } else if (event.Type == kind::ToolCallDetected) {
        if (!conversation.EndsWithCalls()) transcript.BeginRound();
        conversation.AddCalls(event.ToolCalls);
    } else if (event.Type == kind::ToolStarted) {
        transcript.StartCall(event);
    } else if (event.Type == kind::ToolFinished) {
        setup.MoveTo(event.WorkingDir);
        transcript.FinishCall(event);
        conversation.Add({.Role = "tool",
                          .Content = event.Content,
                          .ToolName = event.ToolName,
                          .ToolCallID = event.ToolCallID});
    } else if (event.Type == kind::Retry) {
        transcript.EndText();  // what comes next is another answer, which may well begin from the start
        busy->Retry = event.Error;
    } else if (event.Type == kind::CompactionStarted || event.Type == kind::CompactionProgress) {
        busy->Compacting = std::max(busy->Compacting.value_or(0), event.Tokens);
    } else if (event.Type == kind::CompactionSkipped) {
        busy->Compacting.reset();
        transcript.EndText();
        skipCompaction(text::Trim(event.Content).empty() ? event.Error : event.Content);
    } else if (event.Type == kind::Compacted) {
        busy->Compacting.reset();
        if (!event.Messages.empty()) conversation = Conversation(event.Messages);
        if (event.Error.empty()) {
            status = "compacted";
        } else {
            transcript.EndText();
            transcript.Add(Role::System, event.Error);
        }
    } else if (event.Type == kind::RunFinished && !event.Content.empty()) {
        transcript.EndText();
        transcript.Add(Role::System, event.Content);
    } else if (event.Type == kind::Error) {
        busy->Compacting.reset();
        busy->ErrorShown = true;
        // A stop in the middle of a wait is reported as that wait's failure.
        if (!busy->Job->Ctx.Cancelled()) transcript.Add(Role::Error, event.Error);
    }
}

void Chat::ask(const assistant::ApprovalRequest& request, Reply reply) {
    if (busy->Job->Ctx.Cancelled()) return;
    if (setup.Approvals()->AllGranted()) {  // since the question was put
        reply->TryPush({.Allow = true});
        return;
    }
    modelPicker.reset();
    transcript.AwaitApproval(request);
    approval = {ApprovalPrompt(request), std::move(reply), Clock::now()};
}

void Chat::answer(const assistant::Approval& decided) {
    const auto asked = *std::exchange(approval, std::nullopt);
    setup.Approvals()->Apply(decided);
    transcript.Decide(decided.Allow);
    status = decided.Allow ? "" : "denied";
    asked.Reply->TryPush(decided);
    for (const auto& event : asked.Later) apply(event);
}

void Chat::togglePermissionMode() {
    const bool full = !setup.Approvals()->AllGranted();
    setup.Approvals()->Set(full, {});
    if (full && approval) answer({.Allow = true, .AllowAll = true});
    permissionNotice = full ? "full access enabled" : "review mode enabled";
}

// False when there is nothing to stop.
bool Chat::stop() {
    if (!busy) return false;
    busy->Job->Ctx.Cancel();
    armed.clear();
    status = "canceling";
    return true;
}

void Chat::endRun(assistant::RunOutcome outcome) {
    if (approval) answer({});
    const auto run = *std::exchange(busy, std::nullopt);
    transcript.EndRun();
    if (auto& result = outcome.Result) {
        const auto& cost = result->Latest.Metrics;
        if (!result->Messages.empty() && !assistant::IsCompactionSummary(result->Messages.back()))
            reportedTokens =
                std::max<std::int64_t>(cost.PromptEvalCount, 0) + std::max<std::int64_t>(cost.EvalCount, 0);
        setup.MoveTo(result->WorkingDir);
        conversation = Conversation(std::move(result->Messages));
    } else if (run.Heard) {
        conversation.DropUnfinishedRound();
    } else {
        conversation.CutTo(run.Before);
    }

    status.clear();
    if (run.Job->Ctx.Cancelled() || (outcome.Error && outcome.Error->Is(base::ErrCancelled)))
        status = "Tell the model what to do instead.";
    else if (outcome.Error && !run.ErrorShown)
        fail(outcome.Error->Text());
    else if (outcome.Error)
        status = "error";
}

void Chat::startCompaction(base::Context& ctx) {
    if (busy) return transcript.Add(Role::System, "Wait for the current response to finish before compacting.");
    setup.RefreshContextWindow(ctx);
    if (!options().Compactor) return skipCompaction("compaction is unavailable");

    assistant::CompactionRequest request{.ChatID = options().ChatID,
                                         .Model = options().Model,
                                         .SystemPrompt = setup.SystemPrompt(),
                                         .Tools = setup.ToolSchemas(),
                                         .Format = options().Format,
                                         .Options = options().Options,
                                         .Force = true};
    const auto job = start([this, request = std::move(request), messages = conversation.Messages(),
                            compactor = options().Compactor](const auto& job) mutable {
        // Posts fail only when the chat has ended.
        request.Messages = messages;
        request.Progress = [&](const assistant::CompactionProgress& progress) {
            (void)job->Post(
                [this, progress](auto&) { busy->Compacting = std::max(*busy->Compacting, progress.Tokens); });
        };
        auto result = compactor->MaybeCompact(job->Ctx, request);
        (void)job->Post(
            [this, result = std::move(result)](auto&) mutable { endCompaction(std::move(result)); });
    });
    if (!job) return;
    busy = {.Job = job, .Compacting = 0};
    status.clear();
}

void Chat::endCompaction(base::Result<assistant::CompactionResult> result) {
    const auto job = std::exchange(busy, std::nullopt)->Job;
    if (job->Ctx.Cancelled() || (!result && result.error().Is(base::ErrCancelled))) {
        status = "compact canceled";
        return;
    }
    if (!result || !result->Compacted) return skipCompaction(result ? result->Reason : result.error().Text());
    transcript.Replace(EntriesFromMessages(result->Messages));
    conversation = Conversation(std::move(result->Messages));
    reportedTokens = 0;
    status = "compacted";
}

void Chat::skipCompaction(std::string_view why) {
    why = text::Trim(why);
    transcript.Add(Role::System, why.empty() ? "compaction could not run" : std::string(why));
    status = "compact skipped";
}

}  // namespace cli::tui::chat
