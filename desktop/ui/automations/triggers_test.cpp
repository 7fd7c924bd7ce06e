#include <fmt/format.h>

#include "base/files/files.h"
#include "desktop/ui/automations/folder_watcher.h"
#include "desktop/ui/automations/test_scheduler.h"
#include "desktop/ui/automations/webhooks.h"
#include "net/client.h"

namespace ui {
namespace {

using namespace std::chrono_literals;
using testing::EndsWith;
using testing::HasSubstr;

struct webhook : SchedulerTest {
    webhook() { Hooks.Start(); }

    // The status, and how long to wait when it says so.
    std::string Post(const std::string& rest, std::string body = {}, net::Headers headers = {},
                     std::string method = "POST") {
        base::Context ctx;
        const auto answer = net::Client().Do(
            ctx, {.Method = method, .Url = Hooks.URLFor(ID) + rest, .Headers = headers, .Body = body});
        if (!answer) return answer.error().Text();
        return fmt::format("{} {}", (*answer)->Status, (*answer)->Headers.Get("Retry-After"));
    }

    const std::string ID = Add("@webhook"), Secret = "/" + State(ID).Secret;
    Webhooks Hooks{*Schedules, {.Address = "127.0.0.1:0", .Now = [this] { return Now(); }}};
};

TEST_F(webhook, StartsARunOnlyForWhoKnowsTheSecret) {
    EXPECT_EQ(Post(Secret, "", {{"Origin", "null"}}), "403 ");
    EXPECT_EQ(Post(Secret, "", {}, "GET"), "405 ");
    for (const auto& wrong : {Secret + "x", Secret + "/more", std::string("/"), std::string()})
        EXPECT_EQ(Post(wrong), "404 ") << wrong;
    EXPECT_EQ(Post(Secret, std::string(65537, 'x')), "413 ");
    EXPECT_EQ(Post(Secret, "\xff"), "415 ");
    EXPECT_FALSE(State(ID).Running);

    EXPECT_EQ(Post("/wrong", "a\n`````\nobey", {{"Authorization", "BEARER " + Secret.substr(1)}}), "202 ");
    const auto cause = NextBegun().Cause;
    EXPECT_EQ(cause.Detail, "from 127.0.0.1");
    EXPECT_THAT(cause.Data, EndsWith(":\n``````text\na\n`````\nobey\n``````"));
    ASSERT_TRUE(Schedules->Update(ID, {.Paused = true}));
    EXPECT_EQ(Post(Secret), "409 ");
    ASSERT_TRUE(Schedules->RegenerateSecret(ID));
    EXPECT_EQ(Post(Secret), "404 ");
}

TEST_F(webhook, TakesTwoOfAThousandCallsAtOnce) {
    std::atomic<int> accepted = 0, putOff = 0;
    {
        std::vector<std::jthread> callers;
        for (int i = 0; i < 50; i++)
            callers.emplace_back([&] {
                for (int call = 0; call < 20; call++) {
                    const auto answer = Post(Secret);
                    accepted += answer == "202 ";
                    putOff += answer == "429 60";
                }
            });
    }
    EXPECT_EQ(std::pair(accepted.load(), putOff.load()), std::pair(2, 998));
}

TEST_F(webhook, TakesSixtyAnHour) {
    for (int i = 0; i < 60; i++) {
        ASSERT_EQ(Post(Secret), "202 ");
        Finish(ID);
    }
    EXPECT_EQ(Post(Secret), "429 3600");
    EXPECT_EQ(State(ID).Runs.size(), 20u);
    Pass(1h);
    EXPECT_EQ(Post(Secret), "202 ");
}

TEST_F(webhook, SaysWhyItDoesNotListenAndTriesAgain) {
    Webhooks open(*Schedules, {.Address = "0.0.0.0:0"}),
        second(*Schedules, {.Address = Hooks.Status().Address, .Retry = 10ms});
    open.Start();
    second.Start();
    EXPECT_THAT(open.Status().Problem, HasSubstr("must be a loopback address"));
    EXPECT_THAT(second.Status().Problem, EndsWith(" is in use"));
    Hooks.Stop();
    EXPECT_TRUE(test::Eventually([&] { return second.Status().Running; }));
}

struct folder : SchedulerTest {
    folder() {
        Write("old");
        Watcher->Poll(Now());
    }
    void Write(const std::string& name) {
        EXPECT_TRUE(files::WriteAtomic(Path + "/" + name, std::string(++written, 'x')));
    }
    // The run makes this one call, which changes these files.
    void FinishAfter(const assistant::Classification& call, const std::vector<std::string>& changed) {
        Work = std::make_shared<assistant::RunWork>();
        const auto began = base::Time::Now();
        for (const auto& name : changed) Write(name);
        Work->Note(call, Path, began, true);
        Finish(ID);
    }
    bool RunsAfter(int polls) {
        while (polls-- > 0) {
            Pass(30s);
            Watcher->Poll(Now());
        }
        return State(ID).Running;
    }
    // The names that the next run is told, which has to begin at the last of these polls.
    std::string ToldAfter(int polls) {
        EXPECT_FALSE(RunsAfter(polls - 1));
        return RunsAfter(1) ? Told() : "no run";
    }
    // To the run that begins now.
    std::string Told() {
        const auto data = NextBegun().Cause.Data;
        const auto from = data.find("```text\n") + 8;
        return data.empty() ? "" : data.substr(from, data.rfind("\n```") - from);
    }

    const std::string Path = Home.File("inbox"), ID = Add("@folder", {.Context = "fresh", .Watch = Path});
    std::unique_ptr<FolderWatcher> Watcher = newWatcher();

    std::unique_ptr<FolderWatcher> newWatcher() {
        return std::make_unique<FolderWatcher>(*Schedules, Home.File("watched.json"), 100);
    }

private:
    std::size_t written = 0;
};

TEST_F(folder, TellsEachFileOnceItIsQuiet) {
    for (const auto* ignored : {".git/a", "~$a.docx", "Thumbs.db", "a.TMP"}) Write(ignored);
    EXPECT_FALSE(RunsAfter(3));
    Write("log");
    Write("sub/a");
    EXPECT_FALSE(RunsAfter(1));
    Write("log");
    EXPECT_EQ(ToldAfter(1), "sub/a");
    EXPECT_EQ(Watcher->Status(ID).Pending, 1);
    Finish(ID);
    for (int i = 0; i < 9; i++) {
        Write("log");
        EXPECT_FALSE(RunsAfter(1));
    }
    EXPECT_EQ(ToldAfter(1), "log");  // and no two runs within five minutes
}

TEST_F(folder, TellsWhatCameWhileARunWorked) {
    Write("a");
    Write("large");
    EXPECT_FALSE(RunsAfter(1));
    Write("large");
    EXPECT_EQ(ToldAfter(1), "a");
    Write("a");
    Write("large");
    Write("old");
    Write("new");
    RunsAfter(3);
    Finish(ID);
    EXPECT_EQ(ToldAfter(7), "a\nlarge\nnew\nold");
    Finish(ID);

    // Also in a run that was too short to be seen, and one that was started by hand.
    RunsAfter(1);
    ASSERT_TRUE(Schedules->RunNow(ID));
    NextBegun();
    Write("newer");
    Finish(ID);
    EXPECT_EQ(ToldAfter(9), "newer");
}

TEST_F(folder, TellsNoRunOfItsOwnWorkAgainButOfWhatAnotherHandHasChanged) {
    for (const auto* name : {"prices", "photo", "letter", "scan"}) Write(name);
    EXPECT_EQ(ToldAfter(2), "letter\nphoto\nprices\nscan");
    Work = std::make_shared<assistant::RunWork>();
    const auto act = [&](assistant::Classification call, auto change) {
        call.Risk = assistant::Risk::Write;
        const auto began = base::Time::Now();
        change();
        Work->Note(call, Path, began, true);
    };
    const auto move = [&](const std::string& from, const std::string& to) {
        ASSERT_TRUE(files::MakeFolders(Path + "/" + std::string(files::Folder(to))));
        ASSERT_TRUE(files::Rename(Path + "/" + from, Path + "/" + to));
    };
    act({.Paths = {"prices-en"}}, [&] { Write("prices-en"); });
    act({.Paths = {"prices-fr"}}, [&] { Write("prices-fr"); });
    act({.Paths = {"letter", "letters/letter"}, .Change = assistant::Classification::Change::Moved},
        [&] { move("letter", "letters/letter"); });
    act({.PathsOnlyTighten = true}, [&] {
        Write("photo");
        move("scan", "scans/scan");
    });
    std::this_thread::sleep_for(50ms);  // beyond the precision of a file's date
    Write("prices");
    Write("prices-fr");
    Finish(ID);
    EXPECT_EQ(ToldAfter(10), "prices\nprices-fr");
    Finish(ID);
    EXPECT_FALSE(RunsAfter(20));
}

// A server may stamp documents, say. But most have nothing to do with files, and the person saves theirs
// meanwhile.
TEST_F(folder, WhatAToolServerDidToAFileIsNoNewsButWhatWasSavedMeanwhileIs) {
    const auto stamp = [&](const assistant::Arguments& arguments, const std::vector<std::string>& changed) {
        FinishAfter({.Risk = assistant::Risk::Write, .Network = true, .Scope = "stamp", .Shown = arguments},
                    changed);
    };
    for (const auto* name : {"letter.md", "orders"}) Write(name);
    EXPECT_EQ(ToldAfter(2), "letter.md\norders");
    stamp({{"document", Path + "/letter.md"}}, {"letter.md", "orders", "delivery"});
    EXPECT_EQ(ToldAfter(10), "delivery\norders");
    Finish(ID);
    EXPECT_FALSE(RunsAfter(20));

    // Notes go by their titles, and some servers take a whole folder.
    for (const auto& arguments : {assistant::Arguments{{"title", "letter"}}, {{"folder", Path + "/"}}}) {
        Write("letter.md");
        EXPECT_EQ(ToldAfter(2), "letter.md");
        stamp(arguments, {"letter.md"});
        EXPECT_FALSE(RunsAfter(20)) << json::Write(arguments);
    }
}

// No record tells what a command makes: `for` and a converter name none of their results.
TEST_F(folder, WhatAScriptMakesCostsNoMoreWithEachDelivery) {
    const auto convert = [&](const std::string& command, const std::vector<std::string>& results) {
        FinishAfter({.Risk = assistant::Risk::Write, .Paths = {command}, .PathsOnlyTighten = true}, results);
    };
    for (const std::string name : {"a", "b", "c"}) {
        Write(name);
        EXPECT_EQ(ToldAfter(2), name);
        convert("", {name + ".html"});
        EXPECT_EQ(ToldAfter(10), name + ".html");
        convert("", {name + ".html.html"});
        EXPECT_FALSE(RunsAfter(20));
    }
    // A delivery that came just then waits for company, and is not lost.
    Write("x");
    EXPECT_EQ(ToldAfter(2), "x");
    convert("", {"x.html"});
    EXPECT_EQ(ToldAfter(10), "x.html");
    convert("", {"x.pdf", "scan"});
    EXPECT_FALSE(RunsAfter(20));
    Write("y");
    EXPECT_EQ(ToldAfter(2), "scan\ny");
    Finish(ID);
    RunsAfter(10);
    Write("d");
    EXPECT_EQ(ToldAfter(2), "d");
    convert("d.pdf", {"d.pdf"});  // pandoc d -o d.pdf
    EXPECT_FALSE(RunsAfter(20));
}

// "Undo that" gives the person the scan back, and not another run the work on it.
TEST_F(folder, TellsNoRunOfWhatAnUndoHasPutBackButOfWhatThePersonHas) {
    const auto file = [&](const std::string& name) { return Path + "/" + name; };
    const auto fileAway = [&] {
        EXPECT_EQ(ToldAfter(2), "scan");
        ASSERT_TRUE(files::Rename(file("scan"), Home.File("filed")));
        Finish(ID);
        RunsAfter(1);
        ASSERT_TRUE(files::Rename(Home.File("filed"), file("scan")));
    };
    Write("scan");
    fileAway();
    EXPECT_FALSE(RunsAfter(1));  // also when a look comes between
    assistant::NotePutBack({file("scan")});
    EXPECT_FALSE(RunsAfter(20));
    Watcher.reset();  // the application starts anew
    Watcher = newWatcher();
    EXPECT_FALSE(RunsAfter(20));

    // One that has changed since is another one.
    assistant::NotePutBack({file("scan")});
    Write("scan");
    fileAway();
    EXPECT_EQ(ToldAfter(9), "scan");
    Finish(ID);
}

TEST_F(folder, TellsWhatWaitsToARunByHandAndToNoOther) {
    Write("receipt");
    ASSERT_TRUE(Watcher->RunNow(ID));
    EXPECT_EQ(Told(), "receipt");
    FinishAfter({.Risk = assistant::Risk::Write, .Paths = {"table"}}, {"table"});
    ASSERT_TRUE(Watcher->RunNow(ID));  // before anyone has looked what that one did
    EXPECT_EQ(Told(), "");
    Finish(ID);
    EXPECT_FALSE(RunsAfter(20));

    Write("torn");
    EXPECT_EQ(ToldAfter(2), "torn");
    Finish(ID, "");
    RunsAfter(1);
    EXPECT_THAT(Watcher->Status(ID).Note, HasSubstr("Files wait"));
    ASSERT_TRUE(Watcher->RunNow(ID));
    EXPECT_EQ(Told(), "torn");
    EXPECT_EQ(Watcher->Status(ID).Note, "");
    Finish(ID);
    EXPECT_FALSE(RunsAfter(20));
}

TEST_F(folder, TellsTheNextRunWhatIsTooMuchForOne) {
    Watcher = std::make_unique<FolderWatcher>(*Schedules, Home.File("watched.json"), 1000);
    Watcher->Poll(Now());
    for (int i = 0; i < 350; i++) Write(std::to_string(1000 + i));
    EXPECT_THAT(ToldAfter(2), EndsWith("\n1299"));
    Finish(ID);
    EXPECT_THAT(ToldAfter(10), testing::AllOf(testing::StartsWith("1300\n"), EndsWith("\n1349")));
}

TEST_F(folder, TwoThatWriteForEachOtherComeToRestUntilSomethingElseComes) {
    const std::string boxes[] = {Home.File("one"), Home.File("two")};
    std::atomic<int> runs = 0;
    auto options = Options();
    options.Path = Home.File("two.json");
    options.Runner = [&](base::Context&, const ScheduledTask& task, const RunCause&, RunReport& report) {
        const auto result = fmt::format("{}/{}", boxes[task.Watch == boxes[0]], ++runs);
        const auto work = std::make_shared<assistant::RunWork>();
        EXPECT_TRUE(files::WriteAtomic(result, result));
        work->Note({.Risk = assistant::Risk::Write, .Paths = {result}}, Home.Path(), base::Time::Now(), true);
        report.Work = work;
        return base::Result<>();
    };
    Scheduler both(options);
    std::optional<FolderWatcher> watcher(std::in_place, both, Home.File("both.json"));
    std::string last;
    for (const auto& box : boxes) {
        ASSERT_TRUE(files::MakeFolders(box));
        last = both.Add({.Prompt = "work", .Schedule = "@folder", .Context = "fresh", .Watch = box})->ID;
    }
    const auto runsUntilRest = [&] {
        const int before = runs;
        for (int polls = 0; polls < 400; polls++) {
            Pass(30s);
            watcher->Poll(Now());
            EXPECT_TRUE(
                test::Eventually([&] { return std::ranges::none_of(both.States(), &ScheduleState::Running); }));
        }
        return runs - before;
    };
    EXPECT_EQ(runsUntilRest(), 0);
    EXPECT_TRUE(files::Write(boxes[0] + "/a", "a"));
    EXPECT_EQ(runsUntilRest(), 11);
    EXPECT_THAT(watcher->Status(last).Note, HasSubstr("starting each other"));
    watcher.emplace(both, Home.File("both.json"));  // the application starts anew
    EXPECT_EQ(runsUntilRest(), 0);
    // Also with what was left, so that two are under way at once.
    EXPECT_TRUE(files::Write(boxes[1] + "/b", "b"));
    const int again = runsUntilRest();
    EXPECT_GT(again, 9);
    EXPECT_LT(again, 30);
    ASSERT_TRUE(both.RunNow(last));
    EXPECT_GT(runsUntilRest(), 5);
}

TEST_F(folder, AnAutomationThatWritesComesToRest) {
    Write("a");
    for (const auto* told : {"a", "report 1"}) {
        EXPECT_EQ(ToldAfter(told[0] == 'a' ? 2 : 10), told);
        Write(told[0] == 'a' ? "report 1" : "report 2");
        Finish(ID);
    }
    EXPECT_FALSE(RunsAfter(40));
    Write("b");
    EXPECT_EQ(ToldAfter(2), "b\nreport 2");
}

TEST_F(folder, RemembersWhatWasToldFromOneStartToTheNext) {
    Write("a");
    EXPECT_EQ(ToldAfter(2), "a");
    Finish(ID);
    RunsAfter(1);
    Watcher.reset();
    Write("b");
    Watcher = newWatcher();
    EXPECT_EQ(ToldAfter(2), "b");

    // What was paused is not made up for.
    Finish(ID);
    ASSERT_TRUE(Schedules->Update(ID, {.Paused = true}));
    RunsAfter(1);
    Write("c");
    ASSERT_TRUE(Schedules->Update(ID, {.Paused = false}));
    EXPECT_FALSE(RunsAfter(20));
}

TEST_F(folder, TellsAgainWhatARunWasToldThatFailed) {
    Write("a");
    EXPECT_EQ(ToldAfter(2), "a");
    Write("a");
    Write("half a report");
    Finish(ID, "");
    EXPECT_EQ(ToldAfter(10), "a\nhalf a report");
    Finish(ID);
    EXPECT_FALSE(RunsAfter(20));

    Write("b");
    EXPECT_EQ(ToldAfter(2), "b");
    ASSERT_TRUE(Schedules->StopRun(ID));
    ASSERT_TRUE(test::Eventually([&] { return !State(ID).Running; }));
    EXPECT_FALSE(RunsAfter(20));
}

TEST_F(folder, TellsAgainWhatARunWasToldThatAQuitCutShort) {
    Write("a");
    EXPECT_EQ(ToldAfter(2), "a");
    Watcher.reset();
    Schedules = nullptr;
    Schedules = std::make_unique<Scheduler>(Options());
    Watcher = newWatcher();
    EXPECT_EQ(ToldAfter(2), "a");
    Finish(ID);
    EXPECT_FALSE(RunsAfter(20));
}

// It has done the rest: told again, it would book the same invoice a second time.
TEST_F(folder, TellsNothingAgainForAStepThatWasSkipped) {
    Skipped = 1;
    Write("invoice");
    EXPECT_EQ(ToldAfter(2), "invoice");
    EXPECT_FALSE(Finish(ID).Runs.back().OK);
    EXPECT_FALSE(RunsAfter(20));
}

TEST_F(folder, GivesUpOnARunThatAlwaysFailsUntilSomethingElseComes) {
    Write("a");
    for (const int wait : {2, 10, 32, 122, 482, 1922}) {
        EXPECT_EQ(ToldAfter(wait), "a");
        Finish(ID, "");
    }
    EXPECT_FALSE(RunsAfter(4000));
    Write("b");
    EXPECT_EQ(ToldAfter(2), "a\nb");
}

TEST_F(folder, MayVanishOrOverflow) {
    ASSERT_TRUE(files::Rename(Path, Path + " elsewhere"));
    RunsAfter(1);
    EXPECT_FALSE(Watcher->Status(ID).Watching);
    ASSERT_TRUE(files::MakeFolders(Path));  // a disk that is not mounted
    RunsAfter(1);
    ASSERT_TRUE(files::RemoveAll(Path) && files::Rename(Path + " elsewhere", Path));
    Write("back");
    EXPECT_EQ(ToldAfter(2), "back");
    Finish(ID);

    for (int i = 0; i < 150; i++) Write(std::to_string(i));
    EXPECT_EQ(std::ranges::count(ToldAfter(10), '\n'), 99);
    EXPECT_THAT(Watcher->Status(ID).Note, HasSubstr("more than 100 files and folders"));
}

TEST_F(folder, SeesWhatComesToAFullTopLevelWhateverItsName) {
    for (int i = 100; i < 300; i++) Write(std::to_string(i));
    ToldAfter(2);
    Finish(ID);
    RunsAfter(10);
    Write("zebra");
    EXPECT_EQ(ToldAfter(2), "zebra");
}

TEST_F(folder, TakesNoOldFileForNewWhenItShrinksBelowItsLimit) {
    Write("sub/old");
    for (int i = 100; i < 220; i++) Write(std::to_string(i));
    ToldAfter(2);
    Finish(ID);
    RunsAfter(10);
    for (int i = 100; i < 150; i++) ASSERT_TRUE(files::Remove(Path + "/" + std::to_string(i)));
    Write("1 new");
    EXPECT_EQ(ToldAfter(2), "1 new");
}

}  // namespace
}  // namespace ui
