// The agent's loop: ask the model (model_round.h), run the tools it calls (dispatch.h), keep the conversation
// inside the context window (compaction.h), and again. All of that is turn::converse.
#include "assistant/run/turn.h"

#include <fmt/format.h>

#include <set>

#include "assistant/run/checkpoints.h"
#include "assistant/run/compaction.h"
#include "assistant/run/dispatch.h"
#include "assistant/run/model_round.h"
#include "assistant/run/unusable.h"
#include "assistant/skills/activation.h"
#include "internal/refname/refname.h"

namespace assistant {
namespace {

using Clock = base::Context::Clock;

constexpr std::int64_t usualToolRounds = 100;
constexpr int mostEqualFailures = 20;  // nothing will come of the next
constexpr int mostReportTries = 3;
constexpr auto equalFailuresAdvice =
    "The same tool calls keep failing in the same way. Try another way, or say what is missing. If you are "
    "waiting for something, let more time pass between the tries.";
constexpr auto answerCutOff = "The answer was cut off: it has reached the model's length limit.";

// A turn that comes to an end has a status, or an error after which the conversation can still go on.
struct ending {
    std::string Status;
    std::optional<base::Error> Error;
};

// Negative: there is no limit.
std::int64_t resolvedMaxToolRounds(const RunOptions& options) {
    if (options.MaxToolRounds != 0) return options.MaxToolRounds;
    return refname::RunsInCloud(options.Model) ? -1 : usualToolRounds;
}

// Open while the model works, and finished on every way out. What a sub-agent changes belongs to the turn that
// called it.
class openCheckpoint {
public:
    explicit openCheckpoint(const RunState& run)
        : store(run.IsSubagent() ? nullptr : run.Host.Checkpoints.get()) {
        if (store) store->Begin(run.ID, FirstUserText(run.Options.NewMessages), run.Host.Unattended);
    }
    ~openCheckpoint() {
        if (store) store->Finish();
    }
    openCheckpoint(const openCheckpoint&) = delete;

private:
    CheckpointStore* const store;
};

// Counts the rounds that fail word for word like an earlier one, until one brings something new. A model that
// waits also repeats itself, but takes its time.
class failureTracker {
public:
    // How many there are by now. 0: this round is none of them.
    int Count(const std::vector<sdk::ToolCall>& calls, const ToolBatchResult& batch, Clock::duration took) {
        auto round = std::to_string(batch.Outcome);
        for (const auto& call : calls) round += json::Write(call.Function);
        const bool isNew = seen.insert(std::hash<std::string>()(round)).second;
        // Many tools need some time to fail, without having waited for anything.
        const bool waited = took >= (batch.AnyDone ? std::chrono::seconds(1) : std::chrono::minutes(1));
        if (isNew || waited) equal = 0;
        return batch.AnyFailed ? ++equal : 0;
    }

private:
    std::set<std::size_t> seen;
    int equal = 0;
};

// Sends a model that stops early back to work, until the budget is nearly spent or little comes of it.
class budgetTracker {
public:
    bool ShouldContinue(std::int64_t spent, std::int64_t budget) {
        const auto delta = spent - lastTurnTokens;
        const bool productive =
            continuationCount < freeTries || std::max(delta, lastDeltaTokens) >= realProgress;
        if (budget <= 0 || !productive || static_cast<double>(spent) >= 0.9 * static_cast<double>(budget))
            return false;
        continuationCount++;
        lastDeltaTokens = delta;
        lastTurnTokens = spent;
        return true;
    }

private:
    static constexpr int freeTries = 3;
    static constexpr std::int64_t realProgress = 500;

    int continuationCount = 0;
    std::int64_t lastDeltaTokens = 0;
    std::int64_t lastTurnTokens = 0;
};

class turn {
public:
    explicit turn(RunState& run) : run(run) {}
    RunOutcome Take();

private:
    base::Result<> prepare();
    base::Result<ending> converse();
    base::Result<ToolBatchResult> answerCalls(const std::vector<sdk::ToolCall>& calls);
    base::Result<ending> endCanceled(const std::vector<sdk::ToolCall>& calls);
    base::Result<ending> endAtRoundLimit(const std::vector<sdk::ToolCall>& calls);
    base::Result<ending> endWithReport(const std::string& why);
    bool continueForBudget();
    RunOutcome finish(const ending& end);

    RunState& run;
    const std::int64_t maxToolRounds = resolvedMaxToolRounds(run.Options);
    Compaction compaction{run};
    ModelRounds model{run, compaction};
    budgetTracker budget;
    failureTracker failures;
    Clock::time_point startedAt;
};

RunOutcome turn::Take() {
    if (const auto ready = prepare(); !ready) return {.Error = run.Fail(ready.error())};
    startedAt = run.Host.Now();
    const openCheckpoint checkpoint(run);
    const auto end = converse();
    if (!end) return {.Error = end.error()};
    return finish(*end);
}

base::Result<> turn::prepare() {
    TRY(compaction.FitPrompt());
    compaction.ClearAfterPause();

    base::Context ctx(run.Ctx);
    ctx.Set(Conversation{&run.Transcript.All()});
    auto skill = TRY(ActivateSkill(ctx, run.Host.Skills.get(), run.Options.SkillName, run.Host.EventSinks,
                                   run.Stamped({.WorkingDir = run.Place().WorkingDir})));
    if (skill.empty()) return {};
    run.Transcript.Append(std::move(skill));
    return compaction.FitPrompt();
}

// Each phase has told the sinks of its error.
base::Result<ending> turn::converse() {
    for (std::int64_t toolRounds = 0;;) {
        const auto answer = TRY(model.NextAnswer());
        const auto& calls = answer.Message.ToolCalls;
        if (answer.Canceled) return endCanceled(calls);
        if (answer.Error) return ending{.Error = run.Fail(*answer.Error)};

        if (calls.empty()) {
            // No summary after the last word: the next message may be about something else.
            if (AsksSomething(answer.Message.Content) || !continueForBudget()) return ending{run_status::Done};
            if (const auto fits = compaction.WhenDue(); !fits) return ending{.Error = fits.error()};
            continue;
        }

        if (!run.Host.DisableTools && !run.Offered().Tools) return ending{run_status::Done};
        if (toolRounds == maxToolRounds) return endAtRoundLimit(calls);
        const auto askedAt = run.Host.Now();
        const auto batch = TRY(answerCalls(calls));
        const auto took = run.Host.Now() - askedAt;
        const auto fits =
            batch.Overflows.empty() ? compaction.WhenDue() : compaction.ForToolOutput(answer.Message, batch);
        if (!fits) return ending{.Error = fits.error()};
        if (!batch.Stop.empty()) return ending{batch.Stop};
        const auto equalFailures = failures.Count(calls, batch, took);
        if (equalFailures == mostEqualFailures)
            return endWithReport(
                "the same tool calls keep failing in the same way; send another message to continue");
        if (equalFailures == mostEqualFailures / 2) model.Say(equalFailuresAdvice);
        toolRounds++;
    }
}

base::Result<ToolBatchResult> turn::answerCalls(const std::vector<sdk::ToolCall>& calls) {
    auto batch = run.Host.DisableTools ? DisabledToolCalls(run, calls) : ExecuteToolCalls(run, calls);
    if (!batch) return run.Fail(batch.error());
    run.Transcript.Append(batch->Messages);
    return batch;
}

base::Result<ending> turn::endCanceled(const std::vector<sdk::ToolCall>& calls) {
    if (const auto skipped = SkipToolCalls(run, calls, SkippedByCancel); !skipped)
        return run.Fail(skipped.error());
    return ending{run_status::Canceled};
}

base::Result<ending> turn::endAtRoundLimit(const std::vector<sdk::ToolCall>& calls) {
    const auto reason = fmt::format(
        "Tool execution skipped because the max tool-round limit of {} was reached. Send another message to "
        "continue.",
        maxToolRounds);
    if (const auto skipped = SkipToolCalls(run, calls, reason); !skipped) return run.Fail(skipped.error());
    return endWithReport(fmt::format(
        "tool round limit reached after {} rounds; send another message to continue", maxToolRounds));
}

// Nobody can send a sub-agent another message, so it may still tell what it has found.
base::Result<ending> turn::endWithReport(const std::string& why) {
    if (run.IsSubagent() && !run.Ctx.Cancelled()) {
        run.Transcript.Append(sdk::Message{
            .Role = "user",
            .Content =
                "You have no tool calls left. Write your report now, from what you have found so far, and "
                "say what remains to be done."});
        // Its tools stay on offer: some gateways refuse a conversation with calls that comes without them.
        for (int asked = 0; asked < mostReportTries; asked++) {
            const auto report = model.NextAnswer();
            if (!report || report->Error || report->Canceled) break;
            const auto& calls = report->Message.ToolCalls;
            if (calls.empty()) return ending{run_status::Done};
            if (!SkipToolCalls(run, calls, "Not run: you have no tool calls left. Write your report.")) break;
        }
    }
    return ending{.Error = run.Fail(base::Error(why))};
}

bool turn::continueForBudget() {
    const auto spent = model.Usage().OutputTokens, total = run.Options.TokenBudget;
    if (run.IsSubagent() || !budget.ShouldContinue(spent, total)) return false;
    model.Say(fmt::format(
        "You have used ~{} of your {}-token budget ({}%). Do not stop yet: continue working on the task "
        "autonomously — verify what you have done, handle the parts you deferred, and improve weak spots. Stop "
        "only when the work is genuinely complete or the budget is spent.",
        spent, total, spent * 100 / total));
    return true;
}

RunOutcome turn::finish(const ending& end) {
    run.RunHooks(run.IsSubagent() ? hook_event::SubagentStop : hook_event::Stop,
                 {.Prompt = FirstUserText(run.Options.NewMessages)});
    const auto& usage = model.Usage();
    run.Tell({.Type = event::RunUsage,
              .Tokens = usage.OutputTokens,
              .Rounds = usage.Rounds,
              .ToolCallCount = usage.ToolCalls,
              .InputTokens = usage.InputTokens,
              .CachedTokens = usage.CachedTokens,
              .DurationMS = (run.Host.Now() - startedAt) / std::chrono::milliseconds(1)});
    if (!end.Error) {
        const bool cut = end.Status == run_status::Done && run.Latest.DoneReason == "length";
        const auto told =
            run.Emit({.Type = event::RunFinished, .Status = end.Status, .Content = cut ? answerCutOff : ""});
        if (!told) return {.Error = told.error()};
    }
    return {RunResult{run.Transcript.Take(), run.Latest, run.Place().WorkingDir}, end.Error};
}

}  // namespace

RunOutcome TakeTurn(RunState& run) { return turn(run).Take(); }

}  // namespace assistant
