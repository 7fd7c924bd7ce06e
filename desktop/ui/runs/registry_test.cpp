/*
 * Tests what a run takes hold of for its length: its place in RunRegistry, its entry in RunStops
 * and its sleep inhibitor. Most of it turns on when a hold is released: twice, in the middle of a
 * stop, or while another thread waits for it. Threads that should get a chance to go wrong are
 * given time by loops of yields rather than by sleeping.
 */
#include "desktop/ui/runs/registry.h"

#include <gmock/gmock.h>
#include <signal.h>

#include <thread>

#include "base/files/files.h"
#include "base/text.h"
#include "config/environment.h"
#include "desktop/ui/runs/sleep.h"
#include "desktop/ui/runs/stops.h"
#include "platform/awake.h"
#include "testing/home.h"
#include "testing/server.h"

namespace ui {
namespace {

using testing::ElementsAre;

TEST(RunRegistry, TheMarkerListsEachRunningChatOnce) {
    const test::TemporaryHome home;
    const auto marker = home.File("tasks-running");
    ASSERT_TRUE(files::Write(marker, "d\nc\n"));
    RunRegistry runs;
    EXPECT_THAT(runs.Track(marker), ElementsAre("d", "c"));
    // "b" has two runs but one line in the marker, and the empty id has none.
    auto first = runs.Begin("b"), second = runs.Begin("b"), other = runs.Begin("a"), nameless = runs.Begin("");
    EXPECT_EQ(files::Read(marker).value(), "a\nb\n");

    first.Release();
    // A second release must not count again: "b" would drop from 2 to 0 and vanish while `second`
    // still holds it.
    first.Release();
    other.Release();
    EXPECT_THAT(runs.IDs(), ElementsAre("b"));
    EXPECT_EQ(files::Read(marker).value(), "b\n");
    second.Release();
    EXPECT_FALSE(runs.Running("b"));
    EXPECT_FALSE(files::Exists(marker));
}

TEST(RunRegistry, NoRunBeginsWhileItsChatIsChanged) {
    RunRegistry runs;
    base::Hold run;
    // Declared after `run`, so that the thread is joined before the hold it writes to is
    // destroyed.
    std::jthread starter;
    EXPECT_TRUE(runs.WhileIdle("a", [&] {
        starter = std::jthread([&] { run = runs.Begin("a"); });
        for (int i = 0; i < 10'000; i++) {
            // Begins and ends runs of another chat, which would hang if WhileIdle kept the lock
            // during the change.
            runs.Begin("another").Release();
            std::this_thread::yield();
        }
        EXPECT_FALSE(runs.Running("a"));
        return base::Result<>();
    }));
    // Once the change is over, the waiting Begin gets through. After the join `run` holds the
    // chat, so the next change is refused.
    starter.join();
    EXPECT_TRUE(runs.WhileIdle("a", [] { return base::Result<>(); }).error().Is(ErrChatRunning));
}

TEST(RunStops, StopsTheRunsOfAChatAndEndsItsScope) {
    std::vector<std::string> ended;
    RunStops stops({.Interrupt = [&](auto& id) { ended.push_back("interrupted " + id); },
                    .EndScope = [&](auto& id) { ended.push_back(id); }});
    base::Context first, second, over, other, nameless;
    // Ids are trimmed: " a " and "a" are one chat, and an id of blanks registers nothing, so
    // `nameless` is never cancelled.
    auto one = stops.Register(" a ", first);
    const auto two = stops.Register("a", second), three = stops.Register("b", other),
               none = stops.Register("  ", nameless);
    stops.Register("a", over).Release();
    // The first run lets go of its entry while it is being cancelled, so stopping must cope with a
    // list that changes under it.
    const auto leavesAtOnce = first.OnCancel([&] { one.Release(); });

    const auto ask = [&](std::string body) {
        base::Context ctx;
        net::Request request{.Ctx = ctx, .Body = std::move(body)};
        test::RecordingWriter writer;
        Call call{ctx, request, writer};
        EXPECT_TRUE(stops.StopRun(call));
        return writer.Body();
    };
    const auto tooLong = R"({"chatId":"a","more":")" + std::string(4096, 'x') + "\"}";
    // No body, broken JSON, a chat without runs, and a body that is too long although it names
    // "a": none of them may stop anything.
    for (const auto& body : std::vector<std::string>{"", R"({"chatId":"a")", R"({"chatId":"c"})", tooLong})
        EXPECT_EQ(ask(body), "{\"stopped\":false}\n");
    EXPECT_EQ(ask(R"({"chatId":"a"})"), "{\"stopped\":true}\n");
    EXPECT_TRUE(first.Cancelled() && second.Cancelled());
    EXPECT_FALSE(over.Cancelled() || other.Cancelled());

    // "a" is still listed, because `two` has not been released, cancelled or not.
    EXPECT_THAT(stops.StopAll(ErrStopped), ElementsAre("a", "b"));
    EXPECT_THAT(ended, ElementsAre("interrupted a", "a", "b"));
    EXPECT_FALSE(nameless.Cancelled());
}

TEST(RunStops, TheNextRunWaitsForThoseThatWereStopped) {
    RunStops stops;
    base::Context ctx, going, stopped;
    // This run is never cancelled and stays registered throughout, so AwaitStopped would not
    // return if it waited for it as well.
    const auto other = stops.Register("a", going);
    auto ending = stops.Register("a", stopped);
    stopped.Cancel();
    std::atomic<bool> ended = false;
    const std::jthread end([&] {
        for (int i = 0; i < 10'000; i++) std::this_thread::yield();
        // Set before the release: if AwaitStopped came back too early, the check below would find
        // false.
        ended = true;
        ending.Release();
    });
    stops.AwaitStopped(ctx, "a");
    EXPECT_TRUE(ended);
}

// A script takes the place of the system's program. It notes its process id and then turns into
// the command given as its last argument; exec keeps the id, so the noted one is that of the
// process to be ended.
TEST(SleepInhibitor, EachRunHasItsOwnProgram) {
    const test::TemporaryHome home;
    const auto pids = home.File("pids");
    // The system's own needs a session with a seat.
    ASSERT_TRUE(files::Write(home.File(platform::KeepAwakeCommand("")[0]),
                             "#!/bin/sh\necho $$ >>\"$HOME/pids\"\nfor last; do :; done\nexec \"$last\"\n",
                             0755));
    const test::Variable path("PATH", home.Path() + ":" + config::Var("PATH"));
    const auto started = [&](std::size_t count) {
        std::string lines;
        EXPECT_TRUE(test::Eventually([&] {
            lines = files::Read(pids).value_or("");
            return text::Words(lines).size() == count;
        }));
        return text::Parse<pid_t>(text::Words(lines).at(count - 1)).value();
    };
    auto first = AcquireSleepInhibitor("one");
    const auto firstPid = started(1);
    const auto second = AcquireSleepInhibitor("two");
    const auto secondPid = started(2);

    first.Release();
    // Signal 0 sends nothing and only asks whether the process exists. One that has ended but was
    // not waited for still counts as existing, so Release has to do both.
    EXPECT_NE(::kill(firstPid, 0), 0);
    EXPECT_EQ(::kill(secondPid, 0), 0);
}

}  // namespace
}  // namespace ui
