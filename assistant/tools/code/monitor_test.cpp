#include "assistant/tools/code/monitor.h"

#include <gmock/gmock.h>
#include <unistd.h>

#include "assistant/run/tasks.h"
#include "assistant/tools/args/test_workspace.h"
#include "assistant/tools/code/code.h"

namespace tools {
namespace {

using namespace std::chrono_literals;
using testing::HasSubstr;

TEST(Monitor, FindsTheFilesOfAPattern) {
    const test::Workspace around;
    for (const auto* name : {"a.go", "src/b.go", "src/deep/c.go", "src/notes"})
        around.Write(std::string("odd [1]*/") + name, "x");
    const auto folder = around.File("odd [1]*");
    ASSERT_EQ(::symlink("..", (folder + "/src/loop").c_str()), 0);
    const std::pair<std::string_view, std::string_view> cases[] = {
        {"*.go", "created: a.go"},
        {"s?c/[a-c].go", "created: src/b.go"},
        {"**/*.go", "created: a.go, src/b.go, src/deep/c.go"},
        {"src/**", "created: src/b.go, src/deep/c.go, src/loop, src/notes"},
        {"src/**.go", "created: src/b.go"},
        {"**/**/deep/**/*.go", "created: src/deep/c.go"},
        {"build/output.log", ""},
        {"[a", "invalid pattern \"[a\": syntax error in pattern"},
        {"../x", "path escapes working directory"},
    };
    for (const auto& [pattern, want] : cases) {
        base::Context ctx;
        const auto found = SnapshotPattern(ctx, folder, pattern);
        EXPECT_EQ(found ? DescribeSnapshotDiff({}, *found) : found.error().Text(), want) << pattern;
    }
}

TEST(Monitor, NamesTenFilesOfEachKind) {
    Snapshot after{{"changed", {.Size = 2}}};
    for (char name = 'a'; name < 'm'; name++) after[{name}] = {};
    EXPECT_EQ(DescribeSnapshotDiff({{"changed", {.Size = 1}}, {"gone", {}}}, after),
              "created: a, b, c, d, e, f, g, h, i, j, and 2 more; deleted: gone; modified: changed");
}

TEST(Monitor, LooksOnceMoreAtTheDeadline) {
    const test::Workspace work;
    const Watch watch{.WorkingDir = work.Path(), .Pattern = "*.log", .Interval = 1h, .Limit = 10ms};
    base::Context ctx;
    EXPECT_EQ(WaitForChange(ctx, watch).value(), "No changes to *.log within 10ms.");
    work.Write("a.log", "");
    EXPECT_EQ(WaitForChange(ctx, watch).value(), "Change detected in *.log: created: a.log");
}

TEST(Monitor, IsATaskThatEndsWithTheChangeOrWhenStopped) {
    const test::Workspace work;
    assistant::TaskManager tasks;
    const auto tool = NewMonitorTool(&tasks);
    EXPECT_THAT(work.Call(*tool, R"({"pattern":"never","interval_seconds":"10","timeout_minutes":500})"),
                HasSubstr("(every 10s, up to 4h0m0s)"));
    EXPECT_THAT(work.Call(*tool, R"({"pattern":"done","interval_seconds":1})"),
                HasSubstr("(every 2s, up to 30m0s)"));
    work.Write("done", "");
    base::Context ctx;
    EXPECT_EQ(tasks.Wait(ctx, tasks.List()[0].ID)->Report, "Change detected in done: created: done");
    EXPECT_EQ(tasks.Kill(tasks.List()[1].ID)->Status, assistant::AgentTaskStatus::Killed);
}

}  // namespace
}  // namespace tools
