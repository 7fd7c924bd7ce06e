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
        Watcher.Poll(Now());
    }
    void Write(const std::string& name) { EXPECT_TRUE(files::WriteAtomic(Path + "/" + name, Now().Text())); }
    bool RunsAfter(int polls) {
        while (polls-- > 0) {
            Pass(30s);
            Watcher.Poll(Now());
        }
        return State(ID).Running;
    }

    const std::string Path = Home.File("inbox"), ID = Add("@folder", {.Context = "fresh", .Watch = Path});
    FolderWatcher Watcher{*Schedules, 100};
};

TEST_F(folder, RunsOnceItIsQuietAndNeverForItsOwnWrites) {
    for (const auto* ignored : {".git/a", "~$a.docx", "Thumbs.db", "a.TMP"}) Write(ignored);
    EXPECT_FALSE(RunsAfter(3));
    Write("sub/a");
    EXPECT_FALSE(RunsAfter(1));
    Write("b");
    EXPECT_FALSE(RunsAfter(1));
    ASSERT_TRUE(RunsAfter(1));
    EXPECT_THAT(NextBegun().Cause.Data, EndsWith("```text\nb\nsub/a\n```"));
    Write("by the run");
    Finish(ID);
    EXPECT_FALSE(RunsAfter(1));

    Write("c");
    EXPECT_FALSE(RunsAfter(8));
    ASSERT_TRUE(RunsAfter(1));
    EXPECT_EQ(NextBegun().Cause.Detail, "1 file changed");
    Finish(ID);
    RunsAfter(1);
    ASSERT_TRUE(Schedules->RunNow(ID));
    Write("by a short run");
    Finish(ID);
    EXPECT_FALSE(RunsAfter(20));
}

TEST_F(folder, MayVanishOrOverflow) {
    ASSERT_TRUE(files::RemoveAll(Path));
    RunsAfter(1);
    EXPECT_FALSE(Watcher.Status(ID).Watching);
    Write("back");
    EXPECT_FALSE(RunsAfter(3));

    for (int i = 0; i < 150; i++) Write(std::to_string(i));
    ASSERT_TRUE(RunsAfter(2));
    EXPECT_THAT(NextBegun().Cause.Data, EndsWith("\n…and 50 more\n```"));
    EXPECT_THAT(Watcher.Status(ID).Note, HasSubstr("more than 100 files and folders"));
}

TEST_F(folder, SeesWhatComesToAFullTopLevelWhateverItsName) {
    for (int i = 100; i < 300; i++) Write(std::to_string(i));
    ASSERT_TRUE(RunsAfter(2));
    NextBegun();
    Finish(ID);
    RunsAfter(10);
    Write("zebra");
    ASSERT_TRUE(RunsAfter(2));
    EXPECT_THAT(NextBegun().Cause.Data, EndsWith("```text\nzebra\n```"));
}

TEST_F(folder, TakesNoOldFileForNewWhenItShrinksBelowItsLimit) {
    ASSERT_TRUE(files::RemoveAll(Path));
    RunsAfter(1);
    Write("sub/old");
    for (int i = 100; i < 220; i++) Write(std::to_string(i));
    RunsAfter(1);
    for (int i = 100; i < 150; i++) ASSERT_TRUE(files::Remove(Path + "/" + std::to_string(i)));
    Write("1 new");
    ASSERT_TRUE(RunsAfter(2));
    EXPECT_EQ(NextBegun().Cause.Detail, "1 file changed");
}

}  // namespace
}  // namespace ui
