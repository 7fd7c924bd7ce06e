/*
 * Drives TaskManager through its public calls: each test builds its own manager, begins tasks,
 * ends some of them, and reads back snapshots, notifications, events or error texts. A begun task
 * is just an entry until someone reports its end, so most tests run no work at all; the one on the
 * manager's lifetime uses Start. The wording of errors and notifications is compared literally, so
 * a change of those texts has to be made here as well.
 */
#include "assistant/run/tasks.h"

#include <gmock/gmock.h>

#include <future>

#include "testing/server.h"

namespace assistant {
namespace {

using namespace testing;
using namespace std::chrono_literals;

TEST(Tasks, OfTurnsThatWereCutOffReportNoMore) {
    TaskManager tasks;
    const auto kept = tasks.Begin("before", "explore").value();
    // Has to be taken between the first Begin and the other two: the start of a task decides
    // whether it is forgotten, not its end. `kept` also ends after this moment and is still
    // reported.
    const auto cut = base::Time::Now();
    const auto gone = tasks.Begin("after", "explore").value(), ended = tasks.Begin("ended", "explore").value();
    tasks.Complete(kept.ID, 0, "I stay.");
    tasks.Complete(ended.ID, 0, "I go.");
    tasks.EnqueueNote("of a teammate");
    tasks.ForgetSince(cut);
    EXPECT_EQ(tasks.Get(gone.ID)->Status, AgentTaskStatus::Killed);
    // One element shows three omissions: the killed task, the task that had completed but was not
    // yet told, and the note.
    EXPECT_THAT(tasks.DrainNotifications(), testing::ElementsAre(testing::HasSubstr("I stay.")));
}

TEST(Tasks, TheFirstEndCountsAndIsToldOnce) {
    TaskManager tasks;
    std::vector<std::string> events;
    // The sink answers each event with an error, and the task must begin and end all the same.
    tasks.SetEvents(std::make_shared<EventSinkFunc>([&](const Event& event) {
        events.push_back(event.Type + " " + event.AgentDescription + " " + event.Content + " " + event.Error);
        return base::Error("nobody listens");
    }));
    const auto task = tasks.Begin("survey", "explore").value();
    EXPECT_THAT(task.ID, MatchesRegex("a[0-9a-z]{8}"));
    EXPECT_EQ(tasks.Kill(task.ID)->Status, AgentTaskStatus::Killed);
    EXPECT_TRUE(task.Ctx->Cancelled());
    // The Kill came first, so this end changes neither status nor report, and it adds no second
    // task_finished event below.
    tasks.Complete(task.ID, 3, "too late");
    EXPECT_EQ(tasks.Get(task.ID)->Report, "");
    // The two spaces at the end of the first text are the separators before an empty Content and
    // an empty Error.
    EXPECT_THAT(events, ElementsAre("task_started survey  ", "task_finished survey killed killed by request"));
    EXPECT_EQ(tasks.SendMessage(task.ID, "Go on.").error().Text(),
              "task " + task.ID + " already killed; its work cannot be redirected");
    // Real ids have a letter and eight more characters, so "a1" can't match one by chance.
    EXPECT_EQ(tasks.Kill("a1").error().Text(), R"(no background task "a1")");
}

TEST(Tasks, EndsAreNotifiedOnceBeforeTheNotes) {
    TaskManager tasks;
    const auto agent = tasks.Begin("survey", "explore")->ID, monitor = tasks.BeginMonitor("build")->ID;
    const auto running = tasks.Begin("other", "explore")->ID;
    tasks.EnqueueNote("a note");
    // Eight calls, one of them blank: the blank one is neither kept nor counted. That leaves seven
    // tool uses, of which the last five, "3" to "7", are remembered. The 0 given to Complete
    // doesn't lower that count.
    for (const auto* activity : {"1", "2", " ", "3", "4", "5", "6", "7"}) tasks.RecordActivity(agent, activity);
    tasks.Complete(agent, 0, "Three cats.");
    tasks.Fail(monitor, "");
    EXPECT_THAT(tasks.Get(agent)->RecentActivities, ElementsAre("3", "4", "5", "6", "7"));
    // The note was queued before either end and still comes last. The monitor has no report and no
    // tool calls, so its notification lacks the result and usage parts; its empty error is told as
    // "unknown error".
    EXPECT_THAT(
        tasks.DrainNotifications(),
        ElementsAre(MatchesRegex("<task_notification>\n<task_id>" + agent +
                                 "</task_id>\n<status>completed</status>\n"
                                 "<summary>Agent \"survey\" completed</summary>\n<result>Three cats.</result>\n"
                                 "<usage><tool_uses>7</tool_uses><duration_ms>[0-9]+</duration_ms></usage>\n"
                                 "</task_notification>"),
                    "<task_notification>\n<task_id>" + monitor +
                        "</task_id>\n<status>failed</status>\n"
                        "<summary>Agent \"build\" failed: unknown error</summary>\n</task_notification>",
                    "a note"));
    EXPECT_THAT(tasks.DrainNotifications(), IsEmpty());
    EXPECT_EQ(tasks.List().front().ID, running);
}

TEST(Tasks, ANameBelongsToOneLiveTeammate) {
    TaskManager tasks;
    // Names are compared without outer blanks and without regard to case, so " Ada ", "ADA" and "
    // ada" are one name.
    const auto ada = tasks.BeginTeammate(" Ada ", "explore")->ID;
    EXPECT_EQ(tasks.BeginTeammate("ADA", "explore").error().Text(), R"(a teammate named "ADA" already exists)");
    EXPECT_EQ(tasks.BeginTeammate(" ", "explore").error().Text(), "a teammate needs a name");
    EXPECT_EQ(tasks.Resolve(" ada").value(), ada);
    // An end frees the name for a new teammate, while the id goes on finding the old task.
    ASSERT_TRUE(tasks.Kill(ada));
    EXPECT_EQ(tasks.Resolve("ada").error().Text(), R"(no background task or teammate "ada")");
    EXPECT_EQ(tasks.Resolve(ada).value(), ada);
    EXPECT_TRUE(tasks.BeginTeammate("ada", "explore"));
}

TEST(Tasks, AWaitEndsWithTheTaskTheLimitOrTheContext) {
    TaskManager tasks;
    base::Context ctx, stopped;
    const auto id = tasks.Begin("survey", "explore")->ID;
    // A limit that passes is no error: the snapshot simply says Running.
    EXPECT_EQ(tasks.Wait(ctx, id, 5ms)->Status, AgentTaskStatus::Running);
    auto impatient = std::async(std::launch::async, [&] { return tasks.Wait(stopped, id)->Status; });
    auto patient = std::async(std::launch::async, [&] { return tasks.Wait(ctx, id)->Status; });
    stopped.Cancel();
    // Must be fetched before Complete below, or the cancelled wait could find the task already
    // completed.
    EXPECT_EQ(impatient.get(), AgentTaskStatus::Running);
    tasks.Complete(id, 0, "");
    EXPECT_EQ(patient.get(), AgentTaskStatus::Completed);
}

TEST(Tasks, NoWorkOutlivesTheManager) {
    // Lives outside the block because the work writes to it while the manager is being destroyed.
    bool ended = false;
    {
        TaskManager tasks;
        base::Context ctx;
        const auto crashing = tasks.Begin("survey", "explore").value();
        tasks.Start(crashing, [](base::Context&) { throw std::runtime_error("boom"); });
        EXPECT_EQ(tasks.Wait(ctx, crashing.ID, test::Limit)->Err, "panic: boom");
        // Only a cancel ends this sleep early. Without one the destructor would wait an hour, and
        // without waiting for its threads `ended` could be read too soon.
        tasks.Start(tasks.BeginMonitor("build").value(), [&](base::Context& own) { ended = !own.Sleep(1h); });
    }
    EXPECT_TRUE(ended);
}

TEST(Tasks, AClosedManagerStartsNothing) {
    TaskManager tasks;
    const auto task = tasks.Begin("survey", "explore").value();
    tasks.Close();
    EXPECT_TRUE(task.Ctx->Cancelled());
    // Close cancels but ends nothing itself. No worker reports for this task, so it still counts
    // as running.
    EXPECT_EQ(tasks.Running(), 1);
    EXPECT_EQ(tasks.BeginMonitor("build").error().Text(),
              "the session is closing; no new background tasks can start");
}

}  // namespace
}  // namespace assistant
