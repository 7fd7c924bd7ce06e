#include "assistant/run/dispatch.h"

#include <fmt/format.h>

#include <algorithm>

#include "assistant/callers_tools.h"
#include "assistant/fitting.h"
#include "assistant/judged.h"
#include "assistant/prechecked.h"
#include "assistant/prompt/project_rules.h"
#include "assistant/prompt/system_prompt.h"
#include "assistant/run/checkpoints.h"
#include "assistant/run/missing_tool.h"
#include "assistant/run/run_work.h"
#include "assistant/run/tool_replies.h"
#include "assistant/skills/activation.h"
#include "assistant/tool_batch.h"
#include "base/threads.h"
#include "base/thrown.h"

namespace assistant {
namespace {

constexpr std::size_t largestGroup = 8;

constexpr auto unansweredStatus = "unanswered";  // in place of a tool_status: nobody has said no
constexpr std::string_view judgedElsewhere =
    "Not run: an earlier call changed the folder in which this one would run, or what it would find there, so "
    "it needs a new permission check. Send it again.";
// An unattended run's refusal says not to try again, and the model would drop work that it may do.
constexpr std::string_view heldWithOthers =
    "\nThat is said of another call of this batch. This one needs no approval and was only held back with it: "
    "send it again, unless it depends on the refused one.";

struct plannedToolCall {
    sdk::ToolCall Call;  // its arguments fitted to the tool, so that everybody judges and shows what will run
    assistant::Arguments Args{};
    assistant::Tool* Tool = nullptr;
    std::string Ignored{};  // what the model is told of the arguments that the tool doesn't take
    assistant::Verdict Verdict{.Outcome = Behavior::Allow};
    bool Concurrent = false;
    std::string Lane;

    // Until it is answered, only the thread that runs the call touches these.
    std::optional<base::Result<ToolResult>> Outcome{};  // none: it has not run
    std::vector<std::string> Paths;                     // that it touched
    bool Stopped = false;                               // by a cancel, in the midst of its work

    const std::string& Name() const { return Call.Function.Name; }
    void Fit() {
        const auto schema = Tool->Schema();
        Args = FittedArguments(schema, std::move(Args));
        Ignored = IgnoredArguments(schema, Args);
        for (const auto& [name, value] : Args) Call.Function.Arguments.Set(name, value);
    }
    base::Error Panic() const {
        return base::Error(fmt::format("tool {} panicked: {}", Name(), base::ThrownText()));
    }
};
using group = std::span<plannedToolCall>;

// Calls that name the same lane stay in their order; every other call has a lane of its own.
std::vector<std::vector<plannedToolCall*>> concurrencyLanes(group calls) {
    std::vector<std::vector<plannedToolCall*>> lanes;
    for (auto& call : calls) {
        const auto lane =
            std::ranges::find(lanes, call.Lane, [](const auto& each) { return each.front()->Lane; });
        (call.Lane.empty() || lane == lanes.end() ? lanes.emplace_back() : *lane).push_back(&call);
    }
    return lanes;
}

class batch {
public:
    explicit batch(RunState& run) : run(run) {}
    base::Result<ToolBatchResult> Run(const std::vector<sdk::ToolCall>& calls);

private:
    void plan(const std::vector<sdk::ToolCall>& calls);
    void judge(plannedToolCall& call);
    bool folderMayChangeBefore(const plannedToolCall& call) const;
    std::vector<ApprovalToolCall> changesBeforeCommands() const;
    base::Result<Approval> askPerson();
    base::Result<ToolBatchResult> skipAll();
    base::Result<ToolBatchResult> refuseAll(const Approval& approval);
    base::Result<ToolBatchResult> runAll();
    bool stillPermitted(const plannedToolCall& call) const;
    group groupFrom(std::size_t first);
    base::Result<> runGroup(group calls);
    base::Result<> stillWanted(const plannedToolCall& call, const Classification& now, const ToolContext& at);
    void execute(plannedToolCall& call, const ToolContext& at);
    base::Result<> answer(plannedToolCall& call);

    RunState& run;
    const std::shared_ptr<const Registry> tools = run.Offered().Tools;  // a call may replace the session's
    const ToolContext judgedAt = run.Place();
    base::Context ctx{run.Ctx};
    std::vector<plannedToolCall> planned;
    std::string approvalNote;   // for the calls that were asked about
    bool filesChanged = false;  // possibly, since the calls were judged
    ToolReplies replies{run};
};

base::Result<ToolBatchResult> batch::Run(const std::vector<sdk::ToolCall>& calls) {
    plan(calls);
    const auto approval = askPerson();
    if (!approval && ctx.Cancelled()) return skipAll();
    if (!approval) return approval.error();
    if (!approval->Allow) return refuseAll(*approval);
    approvalNote = approval->Reason;
    // "Always" was pressed, and it won't hold: the model alone would keep that to itself.
    if (!approvalNote.empty()) run.Tell({.Type = event::Continuing, .Content = approvalNote});
    return runAll();
}

void batch::plan(const std::vector<sdk::ToolCall>& calls) {
    const auto shared = std::make_shared<ToolBatch>(
        run.Offered().Names(), [this](const std::vector<std::string>& names) { run.RevealTools(names); });
    WithToolBatch(ctx, shared);
    ctx.Set(CallersTools{run.Offered().Tools});
    ctx.Set(Conversation{&run.Transcript.All()});

    for (const auto& call : calls) {
        auto& next =
            planned.emplace_back(call, ArgumentsOf(call), tools ? tools->Get(call.Function.Name) : nullptr);
        if (!next.Tool) {
            const auto known = tools ? tools->Names() : std::vector<std::string>();
            next.Outcome = base::Error(MissingTool(next.Name(), known, run.IsSubagent()));
            continue;
        }
        if (!shared->Offered(next.Name())) run.RevealTools({next.Name()});
        judge(next);
    }
}

void batch::judge(plannedToolCall& call) try {
    call.Fit();
    call.Concurrent = IsConcurrencySafe(call.Tool, judgedAt, call.Args);
    if (const auto* lane = dynamic_cast<const ConcurrencyLane*>(call.Tool)) call.Lane = lane->Lane(call.Args);
    call.Verdict = run.Gate().Resolve(ctx, *call.Tool, judgedAt, call.Args);
    if (call.Verdict.ProvedReadOnly) call.Args = InSandbox(std::move(call.Args));
    // Here too: an earlier call of this answer may read the file, but this one was written without that.
    if (const auto unchanged = run.Seen().CheckUnchanged(call.Verdict.Call, judgedAt.WorkingDir);
        !unchanged && call.Verdict.Outcome != Behavior::Deny) {
        call.Verdict.Outcome = Behavior::Allow;
        call.Outcome = unchanged.error();
        return;
    }
    const auto* checked = dynamic_cast<const Prechecked*>(call.Tool);
    if (!checked || call.Verdict.Outcome != Behavior::Ask) return;
    auto possible = checked->Precheck(judgedAt, call.Args);
    if (possible && !folderMayChangeBefore(call)) possible = checked->Foresee(judgedAt, call.Args);
    if (!possible) {
        call.Verdict.Outcome = Behavior::Allow;
        call.Outcome = possible.error();
    }
} catch (...) {
    call.Outcome = call.Panic();
}

bool batch::folderMayChangeBefore(const plannedToolCall& call) const {
    return std::ranges::any_of(planned, [&](const plannedToolCall& each) {
        const bool onlyReads =
            dynamic_cast<const Classifier*>(each.Tool) && each.Verdict.Call.Risk == Risk::ReadOnly;
        return &each != &call && !each.Outcome && !onlyReads;
    });
}

// Those that need no approval, and run before a command that does: once build.sh is another file, `sh build.sh`
// is another command.
std::vector<ApprovalToolCall> batch::changesBeforeCommands() const {
    std::vector<ApprovalToolCall> changes;
    std::size_t count = 0;
    for (const auto& call : planned) {
        const auto& verdict = call.Verdict;
        if (verdict.Outcome == Behavior::Ask && IsShellTool(call.Name())) count = changes.size();
        if (verdict.Outcome != Behavior::Allow || call.Outcome || verdict.Call.Risk == Risk::ReadOnly) continue;
        auto change = CallToApprove(call.Call, verdict);
        change.Summary = "before it: " + change.Summary;
        change.ApprovalScope.clear();  // "for this session" isn't said of it
        changes.push_back(std::move(change));
    }
    changes.resize(count);
    return changes;
}

base::Result<Approval> batch::askPerson() {
    TRY(ctx.Check());
    std::vector<ApprovalToolCall> asked;
    for (const auto& call : planned)
        if (call.Verdict.Outcome == Behavior::Ask) asked.push_back(CallToApprove(call.Call, call.Verdict));
    // Last: what may be remembered is offered for the first one.
    if (!run.Host.Unattended) std::ranges::move(changesBeforeCommands(), std::back_inserter(asked));
    return run.Gate().Authorize(ctx, judgedAt.WorkingDir, asked, [this] {
        return std::ranges::all_of(planned, [&](const plannedToolCall& call) {
            return call.Verdict.Outcome != Behavior::Ask || run.Gate().AllowsByNow(call.Verdict, *call.Tool);
        });
    });
}

base::Result<ToolBatchResult> batch::skipAll() {
    for (const auto& call : planned) TRY(replies.Skipped(call.Call, SkippedByCancel));
    return replies.Take(run_status::Canceled);
}

// Also the calls that needed no approval: they may rest on those that did.
base::Result<ToolBatchResult> batch::refuseAll(const Approval& approval) {
    const auto reason = approval.Reason.empty() ? "Tool execution denied." : approval.Reason;
    const auto* status = approval.Unanswered ? unansweredStatus : tool_status::Denied;
    for (const auto& call : planned) {
        const bool held = run.Host.Unattended && !call.Outcome && call.Verdict.Outcome == Behavior::Allow;
        TRY(replies.NotRun(call.Call, status, reason + std::string(held ? heldWithOthers : "")));
    }
    return replies.Take(run.Host.Unattended || approval.Unanswered ? "" : run_status::Denied);
}

base::Result<ToolBatchResult> batch::runAll() {
    base::Result<> resumed;
    for (std::size_t i = 0; i < planned.size(); i++) {
        if (const auto calls = groupFrom(i); !calls.empty()) {
            resumed = run.WaitIfPaused();
            if (resumed) TRY(runGroup(calls));
        }
        TRY(answer(planned[i]));
    }
    TRY(resumed);
    auto result = replies.Take(ctx.Cancelled() ? run_status::Canceled : "");
    if (ToolBatchFrom(ctx)->CommandFailed()) result.AnyFailed = true;
    return result;
}

// The gate has judged all calls where the batch began. Once one of them has changed the folder, `cat notes` may
// mean another file; so it may once an archive was unpacked, which can bring links and a repository's settings.
// The person is not asked twice in a round, so such a call goes back to the model.
bool batch::stillPermitted(const plannedToolCall& call) const try {
    const auto at = run.Place();
    const bool moved = at.WorkingDir != judgedAt.WorkingDir || at.Shell() != judgedAt.Shell();
    if (!moved && !(filesChanged && call.Verdict.Call.Risk == Risk::ReadOnly)) return true;
    return run.Gate().StillHolds(call.Verdict, *call.Tool, at, call.Args);
} catch (...) {
    return false;
}

// The calls that run next, together. None: the first one has run already, or never will.
group batch::groupFrom(std::size_t first) {
    const auto rest = group(planned).subspan(first);
    std::size_t count = 0;
    for (const auto& call : rest.first(std::min(rest.size(), largestGroup))) {
        const bool joins = count == 0 || (rest.front().Concurrent && call.Concurrent);
        if (!joins || ctx.Cancelled() || call.Outcome || call.Verdict.Outcome == Behavior::Deny) break;
        if (!stillPermitted(call)) break;
        count++;
    }
    return rest.first(count);
}

base::Result<> batch::runGroup(group calls) {
    const auto at = run.Place();
    for (const auto& call : calls) {
        if (call.Verdict.Call.Risk != Risk::ReadOnly) filesChanged = true;
        auto started = ToolEvent(event::ToolStarted, tool_status::Running, call.Call);
        started.WorkingDir = at.WorkingDir;
        if (const auto step = run.Host.CurrentStep ? run.Host.CurrentStep() : PlanStep(); !step.Name.empty()) {
            started.Step = step.Name;
            started.StepIndex = step.Index;
            started.StepTotal = step.Total;
        }
        TRY(run.Emit(std::move(started)));
    }

    const auto lanes = concurrencyLanes(calls);
    base::Threads workers;
    for (const auto& lane : lanes) {
        const auto work = [&] {
            for (auto* call : lane) execute(*call, at);
        };
        // The last lane is this thread's, as is one for which no thread can be had.
        if (&lane == &lanes.back() || !workers.Start(work)) work();
    }
    return {};
}

// The person may have been at work while the card waited: "create plan.md" would now replace theirs.
base::Result<> batch::stillWanted(const plannedToolCall& call, const Classification& now,
                                  const ToolContext& at) {
    TRY(run.Seen().CheckUnchanged(now, at.WorkingDir));
    const auto& verdict = call.Verdict;
    if (now.Risk <= verdict.Call.Risk || run.Seen().KnowsAll(now, at.WorkingDir)) return {};
    if (verdict.Outcome != Behavior::Ask && run.Gate().StillHolds(verdict, *call.Tool, at, call.Args))
        return {};
    return base::Error(
        fmt::format("Not run: it would now {}, which is more than was allowed. See what is there, and "
                    "send the call again if it is still right.",
                    now.Summary));
}

void batch::execute(plannedToolCall& call, const ToolContext& at) try {
    if (ctx.Cancelled()) return;
    const auto checkpoints = run.Host.Checkpoints;
    Classification change;
    // Anew: the calls before it may have changed what its paths mean.
    if (const auto* classifier = dynamic_cast<const Classifier*>(call.Tool))
        change = classifier->Classify(at, call.Args);
    if (const auto wanted = stillWanted(call, change, at); !wanted) {
        call.Outcome = wanted.error();
        return;
    }
    const auto& folder = change.PathsOnlyTighten ? at.Shell() : at.WorkingDir;
    if (checkpoints) checkpoints->Record(change, folder);
    base::Context own(ctx);
    own.Set(Judged{&call.Verdict.Call});
    const auto began = base::Time::Now();
    try {
        call.Outcome = call.Tool->Execute(own, at, call.Args);
    } catch (...) {
        call.Outcome = call.Panic();
    }
    call.Stopped = own.Cancelled();
    if (run.Host.Work) run.Host.Work->Note(change, at.WorkingDir, began, call.Outcome->has_value());
    if (checkpoints) checkpoints->NoteResult(change, folder, call.Outcome->has_value());
    if (*call.Outcome) run.Seen().Note(change, at.WorkingDir);
    call.Paths = std::move(change.Paths);
} catch (...) {
    call.Outcome = call.Panic();
}

// What has run tells its outcome also after a cancel: the model has to know what was changed.
base::Result<> batch::answer(plannedToolCall& call) {
    const bool changes = !call.Tool || call.Verdict.Call.Risk != Risk::ReadOnly;
    if (changes && (!call.Outcome || !*call.Outcome)) ToolBatchFrom(ctx)->NoteUndone();
    if (!call.Outcome) {
        if (ctx.Cancelled()) return replies.Skipped(call.Call, SkippedByCancel);
        if (call.Verdict.Outcome == Behavior::Deny) return replies.Refused(call.Call, Refusal(call.Verdict));
        return replies.Skipped(call.Call, judgedElsewhere);
    }
    auto& outcome = *call.Outcome;
    const auto note = JoinSections({call.Ignored, call.Verdict.Outcome == Behavior::Ask ? approvalNote : ""});
    if (const auto typed = ToolBatchFrom(ctx)->Secrets(); !typed.empty()) run.HideTyped(call.Call, typed);
    const auto* ended = call.Stopped ? run_status::Canceled : "";
    if (!outcome) return replies.Failed(call.Call, outcome.error(), note, ended);
    run.MoveTo(*outcome);
    run.NestedRules().ObservePaths(call.Paths);
    return replies.Done(call.Call, run.Place(), *std::move(outcome), note, ended);
}

}  // namespace

base::Result<ToolBatchResult> ExecuteToolCalls(RunState& run, const std::vector<sdk::ToolCall>& calls) {
    return batch(run).Run(calls);
}

base::Result<ToolBatchResult> DisabledToolCalls(RunState& run, const std::vector<sdk::ToolCall>& calls) {
    ToolReplies replies(run);
    for (const auto& call : calls) TRY(replies.NotRun(call, tool_status::Disabled, "Tool execution disabled."));
    return replies.Take();
}

base::Result<> SkipToolCalls(RunState& run, const std::vector<sdk::ToolCall>& calls, std::string_view reason) {
    if (calls.empty()) return {};
    ToolReplies replies(run);
    for (const auto& call : calls) TRY(replies.Skipped(call, reason));
    run.Transcript.Append(replies.Take().Messages);
    return {};
}

}  // namespace assistant
