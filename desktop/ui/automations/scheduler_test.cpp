#include "base/files/files.h"
#include "desktop/ui/automations/test_scheduler.h"
#include "testing/full_disk.h"

namespace ui {
namespace {

using namespace std::chrono_literals;

TEST_F(SchedulerTest, RunsOnceAfterASleepAndPlansFromTheEnd) {
    const auto id = Add("@every 1h");
    Pass(59min);
    Schedules->FireDue();
    EXPECT_FALSE(State(id).Running);
    Pass(48h);
    Schedules->FireDue();
    Schedules->FireDue();
    Pass(10min);
    EXPECT_EQ(Finish(id).NextRun, Now() + 1h);
    Schedules->FireDue();
    EXPECT_FALSE(State(id).Running);
    ASSERT_EQ(State(id).Runs.size(), 1u);
    EXPECT_EQ(State(id).Runs[0].Note, "Done.");

    const auto planned = State(id).NextRun;
    Pass(5min);
    ASSERT_TRUE(Schedules->RunNow(id));
    EXPECT_TRUE(Schedules->RunNow(id).error().Is(ErrAlreadyRunning));
    EXPECT_EQ(Finish(id).NextRun, planned);
}

TEST_F(SchedulerTest, FollowsAClockThatIsPutBackAndATravellingComputer) {
    Pass(24h * 300);
    const auto hourly = Add("@every 1h");
    Pass(-24h * 300);
    Schedules->FireDue();
    EXPECT_EQ(State(hourly).NextRun, Now() + 1h);
    Pass(30min);
    Schedules->FireDue();
    EXPECT_EQ(State(hourly).NextRun, Now() + 30min);

    std::string daily;
    for (const auto* zone : {"Europe/Berlin", "America/New_York"}) {
        const test::Variable here("TZ", zone);
        if (daily.empty()) daily = Add("@daily 09:00");
        Schedules->FireDue();
        EXPECT_EQ(State(daily).NextRun.Local().Format("%H:%M"), "09:00") << zone;
    }
    ::tzset();
}

TEST_F(SchedulerTest, AdmitsThreeTheEarliestFirst) {
    const auto last = Add("+4m"), first = Add("+1m");
    Add("+2m");
    Add("+3m");
    Pass(5min);
    Schedules->FireDue();
    EXPECT_FALSE(State(last).Running);
    EXPECT_TRUE(Schedules->RunNow(last).error().Is(ErrScheduleLimit));
    EXPECT_TRUE(Schedules->StopRun(last).error().Is(ErrNotRunning));
    Schedules->Start();
    ASSERT_TRUE(Schedules->StopRun(first));
    ASSERT_TRUE(test::Eventually([&] { return State(last).Running; }));
    EXPECT_EQ(State(first).LastNote, "stopped by you");
    EXPECT_TRUE(State(first).Done);
}

TEST_F(SchedulerTest, NeverHasTwoRunsInOneChat) {
    const auto one = Add("+1m", {.ChatID = "chat"}), other = Add("+2m", {.ChatID = "chat"});
    Pass(5min);
    Schedules->FireDue();
    EXPECT_TRUE(State(one).Running && State(other).TaskBusy);
    Finish(one);

    ChatsBusy = true;
    ASSERT_TRUE(Schedules->Update(other, {.Paused = true}));
    EXPECT_TRUE(Schedules->RunNow(other)->Queued);
    EXPECT_TRUE(Schedules->RunNow(other).error().Is(ErrQueueFull));
    EXPECT_TRUE(Schedules->Trigger(other, {}).error().Is(ErrPaused));
    ChatsBusy = false;
    Schedules->FireDue();
    EXPECT_TRUE(State(other).Running);
}

TEST_F(SchedulerTest, LosesNoCauseThatWaitsToALaterOne) {
    const auto id = Add("@webhook", {.ChatID = "chat"});
    ChatsBusy = true;
    ASSERT_TRUE(Schedules->Trigger(id, {.Data = "first"}));
    ChatsBusy = false;
    ASSERT_TRUE(Schedules->Trigger(id, {.Data = "second"}));
    EXPECT_EQ(NextBegun().Cause.Data, "first");
    Finish(id);
    Schedules->FireDue();
    EXPECT_EQ(NextBegun().Cause.Data, "second");
}

TEST_F(SchedulerTest, WaitsUntilThePersonIsIdle) {
    const auto id = Add("@idle 2h");
    Pass(1h);
    Activity = Clock.load();
    Pass(119min);
    Schedules->FireDue();
    EXPECT_EQ(State(id).NextRun, Now() + 1min);
    Pass(1min);
    Schedules->FireDue();
    EXPECT_TRUE(State(id).Running);
}

TEST_F(SchedulerTest, KeepsAScheduleThatChangedInMidRun) {
    const auto id = Add("+1m");
    ASSERT_TRUE(Schedules->RunNow(id));
    ASSERT_TRUE(Schedules->Update(id, {.Schedule = "+1h"}));
    EXPECT_FALSE(Schedules->Update(id, {.Name = "lost", .Schedule = "soon"}));
    const auto state = Finish(id);
    EXPECT_TRUE(!state.Done && state.NextRun == Now() + 1h && state.Name.empty());
}

TEST_F(SchedulerTest, RepeatsNoRunThatAKillOrAQuitCutShort) {
    const auto once = Add("+1m"), hourly = Add("@every 1h");
    Pass(1h);
    Schedules->FireDue();
    const auto atTheKill = files::Read(File).value();
    Schedules->Quit();
    EXPECT_TRUE(Schedules->RunNow(once).error().Is(ErrQuitting));
    Schedules.reset();
    for (const auto& saved : {files::Read(File).value(), atTheKill}) {
        ASSERT_TRUE(files::Write(File, saved));
        Schedules = std::make_unique<Scheduler>(Options());
        Schedules->FireDue();
        for (const auto& id : {once, hourly}) {
            EXPECT_FALSE(State(id).Running);
            EXPECT_EQ(State(id).Runs.at(0).Note, "Stopped: Kovo Wenlo quit while this ran.");
        }
        EXPECT_TRUE(State(once).Done);
        EXPECT_EQ(State(hourly).NextRun, Now() + 1h);
    }
}

TEST_F(SchedulerTest, KeepsItsLimits) {
    for (int i = 0; i < 21; i++) {
        const auto id = Add("+1m");
        Pass(1min);
        Schedules->FireDue();
        Finish(id);
    }
    EXPECT_EQ(Schedules->States().size(), 20u);
    const auto paused = Add("@manual");
    ASSERT_TRUE(Schedules->Update(paused, {.Paused = true}));
    for (int i = 0; i < 50; i++) Add("@manual");
    EXPECT_TRUE(Schedules->Add({.Prompt = "a", .Schedule = "@manual"}).error().Is(ErrScheduleLimit));
    EXPECT_TRUE(Schedules->Update(paused, {.Paused = false}).error().Is(ErrScheduleLimit));
    EXPECT_EQ(Schedules->States()[50].ID, paused);
}

TEST_F(SchedulerTest, ReadsADamagedFileWithoutAllowingMore) {
    ASSERT_TRUE(files::Write(
        File, R"([null, {"id":"a","mode":"wild","schedule":"@webhook","connectors":[""],"skills":[]},
                                       {"id":"b"}])"));
    Schedules = std::make_unique<Scheduler>(Options());
    EXPECT_EQ(State("a").Mode, "acceptEdits");
    EXPECT_EQ(State("a").Secret.size(), 43u);
    ASSERT_TRUE(Schedules->Update("b", {}));
    Schedules = std::make_unique<Scheduler>(Options());
    EXPECT_TRUE(!Allows(State("a").Connectors, "x") && !Allows(State("a").Skills, "x") &&
                Allows(State("b").Skills, "x"));

    ASSERT_TRUE(files::Write(File, "[{"));
    EXPECT_THAT(Scheduler(Options()).States(), testing::IsEmpty());
    EXPECT_EQ(files::Read(File + ".corrupt").value(), "[{");
}

TEST_F(SchedulerTest, TellsOfAFullDiskAndSavesLater) {
    const auto paused = Add("@manual"), deleted = Add("@manual");
    {
        const test::FullDisk full;
        EXPECT_TRUE(Schedules->Add({.Prompt = "a", .Schedule = "@manual"}).error().Is(ErrNotSaved));
        EXPECT_TRUE(Schedules->Update(paused, {.Paused = true}).error().Is(ErrNotSaved));
        EXPECT_TRUE(Schedules->Delete(deleted).error().Is(ErrNotSaved));
    }
    Schedules->FireDue();
    ASSERT_EQ(LoadScheduledTasks(File).size(), 1u);
    EXPECT_TRUE(LoadScheduledTasks(File)[0].Paused);
}

TEST_F(SchedulerTest, BeginsNoDueRunWhoseStartCannotBeSaved) {
    const auto id = Add("+1m");
    Pass(1min);
    {
        const test::FullDisk full;
        Schedules->FireDue();
    }
    ASSERT_FALSE(State(id).Running);
    Schedules->Quit();
    EXPECT_THAT(LoadScheduledTasks(File).at(0).LastNote, testing::StartsWith("failed: it was not started: "));
}

}  // namespace
}  // namespace ui
