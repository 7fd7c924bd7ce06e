/*
 * Runs the task and sleep tools against a real TaskManager and checks the texts they answer with.
 * The fixture starts one task for each test, and call swaps its generated id for "ID" in both
 * directions, so expected texts can be written out. Waits made after one beginRound share a time
 * limit until the next beginRound replaces the batch.
 */
#include <gmock/gmock.h>

#include <thread>

#include "assistant/run/tasks.h"
#include "assistant/tools/args/test_workspace.h"
#include "assistant/tools/team/team.h"
#include "assistant/tools/team/waiting.h"
#include "base/text.h"

namespace tools {
namespace {

using namespace std::chrono_literals;
using testing::EndsWith;
using testing::HasSubstr;
using testing::MatchesRegex;
using testing::StartsWith;

class Background : public testing::Test {
protected:
    // A round of tool calls whose first wait began so long ago.
    void beginRound(std::optional<std::chrono::seconds> waited = {}) {
        const auto batch = std::make_shared<assistant::ToolBatch>();
        // Sets the start of the wait back in time, so that a round with 200 seconds behind it
        // needs no real waiting.
        if (waited) batch->Wait(*waited, LongestWait, base::Context::Clock::now() - *waited);
        WithToolBatch(ctx, batch);
    }
    // In the arguments and in the answer, "ID" stands for the task's.
    std::string call(std::shared_ptr<assistant::Tool> tool, std::string_view arguments) {
        const auto result = tool->Execute(ctx, {}, test::Args(text::ReplaceAll(arguments, "ID", id)));
        return text::ReplaceAll(result ? result->Content : "error: " + result.error().Text(), id, "ID");
    }
    // Takes the number as JSON text, so that tests can also send a quoted one, a fraction or 1e30.
    std::string sleep(const std::string& seconds) {
        // Stands in for the real sleep: it notes the time it was given and returns at once.
        auto note = [this](base::Context&, auto time) {
            slept = time;
            return base::Result<>();
        };
        return call(NewSleepTool(note), R"({"seconds":)" + seconds + "}");
    }

    base::Context ctx;
    base::Context::Clock::duration slept{};
    assistant::TaskManager tasks;
    // Must stay below tasks, which it uses: members are initialised in the order of their
    // declaration.
    const std::string id = tasks.Begin("look around", "explore")->ID;
};

TEST_F(Background, TellsHowATaskStands) {
    tasks.RecordActivity(id, "search");
    tasks.RecordActivity(id, "read");
    EXPECT_THAT(
        call(NewTaskOutputTool(tasks), R"({"id":" ID ","wait":"true"})"),
        MatchesRegex(R"(Task ID \(explore agent, "look around"\): running for [0-9]+s, 2 tool call\(s\) so )"
                     "far; recent activity: search, read"));
    // May finish the task before or during the wait below; the answer is the same. The huge
    // timeout shows that such a number is cut down and doesn't overflow.
    const std::jthread worker([&] { tasks.Complete(id, 3, "Found."); });
    const auto done = call(NewTaskOutputTool(tasks), R"({"id":"ID","wait":true,"timeout_seconds":1e30})");
    EXPECT_THAT(done,
                AllOf(HasSubstr("completed after 3 tool call(s) in "), EndsWith("s.\n\nReport:\nFound.")));
    EXPECT_EQ(call(NewTaskStopTool(tasks), R"({"id":"ID"})"), done);
    EXPECT_EQ(call(NewSendMessageTool(tasks), R"({"id":"ID","message":"More."})"),
              "error: task ID already completed; its work cannot be redirected");
    EXPECT_EQ(call(NewTaskStopTool(tasks), R"({"id":"a1"})"), "error: no background task \"a1\"");
}

TEST_F(Background, ListsTheNewestFirst) {
    // Only the fixture's own id is replaced by "ID", so this one appears in the answer as it is.
    const auto later = tasks.BeginMonitor("the build")->ID;
    tasks.Fail(id, "no model");
    EXPECT_EQ(
        call(NewTaskListTool(tasks), "{}"),
        later +
            " — monitor agent, \"the build\": running\nID — explore agent, \"look around\": failed: no model");
    EXPECT_THAT(call(NewTaskOutputTool(tasks), R"({"id":"ID"})"), EndsWith("): failed: no model"));
    assistant::TaskManager none;
    EXPECT_EQ(call(NewTaskListTool(none), "{}"), "No background tasks have been started this session.");
}

TEST_F(Background, AllWaitsOfARoundEndInTime) {
    EXPECT_EQ(sleep("\"10\""), "error: seconds must be at least 1");
    beginRound();
    // The fraction is dropped, not rounded: 2.9 becomes 2.
    EXPECT_EQ(sleep("2.9"), "Waited 2 second(s).");
    EXPECT_EQ(slept, 2s);
    // Skipped although 278 of the 280 seconds are left, because this round has already had its
    // sleep.
    EXPECT_THAT(sleep("1"), StartsWith("Skipped: only one sleep runs per turn"));
    beginRound();
    EXPECT_THAT(sleep("1e30"), StartsWith("Waited 280 seconds, the maximum per call, so your next request"));
    beginRound(200s);
    EXPECT_THAT(sleep("100"), HasSubstr(" seconds: one turn waits at most 280 seconds in all, so your next"));
    // Not exactly 80, since the clock runs on between beginRound and the call.
    EXPECT_LE(slept, 80s);

    // Nothing is left of this round. The sleep is skipped, and task_output returns at once even
    // though its -5 was raised to 1 second.
    beginRound(280s);
    EXPECT_THAT(sleep("1"), StartsWith("Skipped:"));
    EXPECT_THAT(call(NewTaskOutputTool(tasks), R"({"id":"ID","wait":true,"timeout_seconds":-5})"),
                HasSubstr("\n\nStill running. One turn waits at most 280 seconds in all"));
}

TEST_F(Background, WaitingEndsWithTheRun) {
    // Whether the cancel comes before the sleep or during it, the sleep ends early. The context
    // stays cancelled, so the 600 seconds below aren't waited out either, and the advice to wait
    // again is missing.
    const std::jthread person([&] { ctx.Cancel(); });
    EXPECT_EQ(call(NewSleepTool(), R"({"seconds":280})"), "The wait was interrupted.");
    EXPECT_THAT(call(NewTaskOutputTool(tasks), R"({"id":"ID","wait":true,"timeout_seconds":600})"),
                AllOf(HasSubstr("running for"), Not(HasSubstr("Still running"))));
}

}  // namespace
}  // namespace tools
