// task_output, task_stop and task_list: the session's background tasks, whatever their kind.
#include <fmt/format.h>

#include "assistant/run/tasks.h"
#include "assistant/tools/args/arguments.h"
#include "assistant/tools/args/scoped.h"
#include "assistant/tools/team/team.h"
#include "assistant/tools/team/waiting.h"
#include "base/text.h"

namespace tools {
namespace {

using assistant::AgentTaskSnapshot;
using assistant::AgentTaskStatus;
using assistant::TaskManager;

// Serves both as the default that the model is told and as the one that Execute applies, so the
// two can't drift apart.
constexpr std::int64_t defaultWaitSeconds = 60;

// Rounds to the nearest second instead of cutting off: 1.6 seconds count as 2.
std::string timeBetween(const base::Time& from, const base::Time& to) {
    return base::DurationText(std::chrono::round<std::chrono::seconds>(to - from));
}

// Measured up to now, so it suits only a task that still runs; a finished one has its own end
// time. Counts and activities are left out while there are none.
std::string progressOf(const AgentTaskSnapshot& task) {
    auto said = " for " + timeBetween(task.Started, base::Time::Now());
    if (task.ToolCalls > 0) said += fmt::format(", {} tool call(s) so far", task.ToolCalls);
    if (!task.RecentActivities.empty()) said += "; recent activity: " + text::Join(task.RecentActivities, ", ");
    return said;
}

// The common text of task_output and task_stop. Running, failed and completed tasks each get their
// own ending; with another status the text stops after its name. Only a completed task shows its
// report.
std::string describeTask(const AgentTaskSnapshot& task) {
    auto said = fmt::format("Task {} ({} agent, {}): {}", task.ID, task.AgentType,
                            text::Quote(task.Description), String(task.Status));
    if (task.Status == AgentTaskStatus::Running) said += progressOf(task);
    if (task.Status == AgentTaskStatus::Failed) said += ": " + task.Err;
    if (task.Status == AgentTaskStatus::Completed)
        said += fmt::format(" after {} tool call(s) in {}.\n\nReport:\n{}", task.ToolCalls,
                            timeBetween(task.Started, task.Ended), task.Report);
    return said;
}

std::vector<Property> outputParameters() {
    return {
        {"id", schema::String("The background task id returned when the task was started.")},
        {"wait",
         schema::Boolean(
             "Block until the task finishes or timeout_seconds passes. False checks and returns immediately.")},
        {"timeout_seconds",
         schema::Integer(fmt::format("How long to wait when wait is true. Default {}, maximum {}.",
                                     defaultWaitSeconds, LongestWait.count()))},
    };
}

// May run beside other tools, since it only looks at a task or waits for it. The manager is held
// by reference and must outlive the tool.
class outputTool : public Described, public ScopedClassifier, public AlwaysConcurrent {
public:
    explicit outputTool(TaskManager& tasks)
        : Described(
              "task_output",
              fmt::format("Check on a background task started with the task tool, and optionally wait for it "
                          "to finish. Returns its status, and its report once it is done. Waiting blocks up to "
                          "timeout_seconds (at most {}); a task still running after that is returned as "
                          "running with its recent activity, and you choose what to do next: wait again, keep "
                          "working, or stop it.",
                          LongestWait.count()),
              {"id"}, outputParameters()),
          tasks(tasks) {}

    // Runs on arguments that nobody has checked yet, so a missing id is no error here; Execute
    // refuses it.
    Classification Classify(const ToolContext&, const Arguments& arguments) const override {
        const auto id = OptionalString(arguments, "id");
        return {.Summary = "check background task " + id, .Scope = id};
    }

    base::Result<ToolResult> Execute(base::Context& ctx, const ToolContext&,
                                     const Arguments& arguments) override {
        const auto id = TRY(RequiredTrimmed(arguments, "id"));
        // Zero and negative times become 1 second, and a missing one becomes the default of 60.
        const auto seconds =
            std::max<std::int64_t>(OptionalInt(arguments, "timeout_seconds", defaultWaitSeconds), 1);
        // GrantWait can give less than was asked, because the waits of one turn share a single
        // limit. With 200 of 280 seconds used up, a request for 100 gets at most 80. Without wait
        // nothing is asked for, so a mere check uses up none of the turn's time.
        const auto granted = OptionalBool(arguments, "wait") ? GrantWait(ctx, seconds) : GrantedWait{};
        // To the manager, no time means no limit.
        const auto task = TRY(granted.Time.count() > 0 ? tasks.Wait(ctx, id, granted.Time) : tasks.Get(id));
        auto said = describeTask(task);
        // All three conditions are needed. A wait that ran its full requested time needs no
        // explanation, a task that has ended has nothing left to wait for, and after a cancelled
        // run the advice to call again would be wrong.
        if (granted.Cut && task.Status == AgentTaskStatus::Running && !ctx.Cancelled())
            said += fmt::format(
                "\n\nStill running. One turn waits at most {} seconds in all, so your next request stays in "
                "the prompt cache; call task_output with wait again if there is nothing else to do.",
                LongestWait.count());
        return ToolResult{.Content = said};
    }

private:
    TaskManager& tasks;
};

// Changes a task's state, so unlike the other two tools here it doesn't run beside others.
class stopTool : public Described, public ScopedClassifier, public NeverConcurrent {
public:
    explicit stopTool(TaskManager& tasks)
        : Described(
              "task_stop",
              "Stop a background task started with the task tool. Use it when the task has served its purpose "
              "or is no longer needed. Stopping an already-finished task is harmless.",
              {"id"}, {{"id", schema::String("The background task id to stop.")}}),
          tasks(tasks) {}

    Classification Classify(const ToolContext&, const Arguments& arguments) const override {
        const auto id = OptionalString(arguments, "id");
        return {.Summary = "stop background task " + id, .Scope = id};
    }

    base::Result<ToolResult> Execute(base::Context&, const ToolContext&, const Arguments& arguments) override {
        const auto id = TRY(RequiredTrimmed(arguments, "id"));
        // An unknown id comes back as the manager's error. For a task that had already finished,
        // the snapshot still holds its outcome, so the answer reads just as task_output's would,
        // report included.
        const auto task = TRY(tasks.Kill(id));
        return ToolResult{.Content = describeTask(task)};
    }

private:
    TaskManager& tasks;
};

// Takes no arguments and concerns no single task, so its classification has no scope.
class listTool : public Described, public Classifier, public AlwaysConcurrent {
public:
    explicit listTool(TaskManager& tasks)
        : Described(
              "task_list",
              "List every background task this session has started, newest first, with each one's status."),
          tasks(tasks) {}

    Classification Classify(const ToolContext&, const Arguments&) const override {
        return {.Summary = "list background tasks"};
    }

    base::Result<ToolResult> Execute(base::Context&, const ToolContext&, const Arguments&) override {
        std::vector<std::string> lines;
        // Keeps the order in which the manager lists them. Each task gets one line without
        // progress or report, which keeps a long list short; task_output has the details.
        for (const auto& task : tasks.List()) {
            // A failure without a text would otherwise end in a bare colon.
            const bool explained = task.Status == AgentTaskStatus::Failed && !task.Err.empty();
            lines.push_back(fmt::format("{} — {} agent, {}: {}{}", task.ID, task.AgentType,
                                        text::Quote(task.Description), String(task.Status),
                                        explained ? ": " + task.Err : ""));
        }
        // Says so in words, since an empty answer could be taken for a failed call.
        if (lines.empty()) return ToolResult{.Content = "No background tasks have been started this session."};
        return ToolResult{.Content = text::Join(lines, "\n")};
    }

private:
    TaskManager& tasks;
};

}  // namespace

// Tools from several calls share the manager they are given, so a task stopped through one shows
// as stopped in the others.
std::shared_ptr<Tool> NewTaskOutputTool(TaskManager& tasks) { return std::make_shared<outputTool>(tasks); }
std::shared_ptr<Tool> NewTaskStopTool(TaskManager& tasks) { return std::make_shared<stopTool>(tasks); }
std::shared_ptr<Tool> NewTaskListTool(TaskManager& tasks) { return std::make_shared<listTool>(tasks); }

}  // namespace tools
