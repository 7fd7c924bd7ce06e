// monitor: a background task that ends when files change.
#include <fmt/format.h>

#include <algorithm>

#include "assistant/run/tasks.h"
#include "assistant/tools/args/arguments.h"
#include "assistant/tools/code/code.h"
#include "assistant/tools/code/monitor.h"

namespace tools {
namespace {

constexpr std::int64_t defaultSeconds = 5, leastSeconds = 2, mostSeconds = 1'000'000'000;
constexpr std::int64_t defaultMinutes = 30, mostMinutes = 240;

class monitorTool : public Described, public Classifier, public AlwaysConcurrent {
public:
    explicit monitorTool(assistant::TaskManager* tasks)
        : Described(
              "monitor",
              "Watch files in the background and get notified when they change. Give a path or glob "
              "(relative to the working directory); the monitor completes with a <task_notification> "
              "describing what was created, modified or deleted — or reports no change when its timeout "
              "passes. Use this instead of polling with sleep: it runs no commands and costs nothing "
              "while it waits. Manage it like any task: task_list, task_stop.",
              {"pattern"},
              {{"pattern", schema::String("A file path or glob to watch, relative to the working "
                                          "directory. Examples: \"build/output.log\", \"dist/**\", "
                                          "\"*.go\".")},
               {"interval_seconds", schema::Integer("How often to check, in seconds. Default 5, minimum 2.")},
               {"timeout_minutes", schema::Integer("Give up after this long with a no-change report. "
                                                   "Default 30, maximum 240.")}}),
          tasks(tasks) {}

    Classification Classify(const ToolContext&, const Arguments& arguments) const override {
        const auto pattern = OptionalString(arguments, "pattern");
        return {.Summary = "watch " + pattern + " for changes", .Scope = pattern};
    }

    base::Result<ToolResult> Execute(base::Context& ctx, const ToolContext& at,
                                     const Arguments& arguments) override {
        if (!tasks) return assistant::ErrNoTasks;
        const auto pattern = TRY(RequiredString(arguments, "pattern"));
        const auto seconds = OptionalInt(arguments, "interval_seconds", defaultSeconds);
        const auto minutes = OptionalInt(arguments, "timeout_minutes");
        auto start = TRY(SnapshotPattern(ctx, at.WorkingDir, pattern));
        const Watch watch{
            .WorkingDir = at.WorkingDir,
            .Pattern = pattern,
            .Start = std::move(start),
            .Interval = std::chrono::seconds(std::clamp(seconds, leastSeconds, mostSeconds)),
            .Limit = std::chrono::minutes(minutes > 0 ? std::min(minutes, mostMinutes) : defaultMinutes)};

        const auto task = TRY(tasks->BeginMonitor("watch " + pattern));
        tasks->Start(task, [tasks = tasks, id = task.ID, watch](base::Context& watching) {
            if (const auto report = WaitForChange(watching, watch))
                tasks->Complete(id, 0, *report);
            else if (!watching.Cancelled())
                tasks->Fail(id, report.error().Text());
        });
        return ToolResult{.Content = fmt::format("Watching {} as task {} (every {}, up to {}). {}", pattern,
                                                 task.ID, base::DurationText(watch.Interval),
                                                 base::DurationText(watch.Limit), assistant::HowTasksReport)};
    }

private:
    assistant::TaskManager* const tasks;
};

}  // namespace

base::Result<std::string> WaitForChange(base::Context& ctx, const Watch& watch) {
    const auto now = base::Context::Clock::now;
    const auto deadline = now() + watch.Limit;
    // The last look is at the deadline itself, or a change in the last interval would be told as none.
    do {
        TRY(ctx.Sleep(std::min(watch.Interval, deadline - now())));
        const auto found = TRY(SnapshotPattern(ctx, watch.WorkingDir, watch.Pattern));
        if (const auto changes = DescribeSnapshotDiff(watch.Start, found); !changes.empty())
            return fmt::format("Change detected in {}: {}", watch.Pattern, changes);
    } while (now() < deadline);
    return fmt::format("No changes to {} within {}.", watch.Pattern, base::DurationText(watch.Limit));
}

std::shared_ptr<Tool> NewMonitorTool(assistant::TaskManager* tasks) {
    return std::make_shared<monitorTool>(tasks);
}

}  // namespace tools
