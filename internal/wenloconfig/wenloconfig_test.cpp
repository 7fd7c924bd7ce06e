/*
 * Tests the remote document on its way from the server to the file, the Cache and the Watcher's
 * callback. The first test checks Config::Required on documents built in place; the others share a
 * fixture with a temporary home folder and a scripted server, whose answer for /config they
 * replace as they go. The Watcher tests run its real thread, so they wait on queues with a time
 * limit for what it reports.
 */
#include "internal/wenloconfig/wenloconfig.h"

#include <fmt/format.h>
#include <gtest/gtest.h>

#include <filesystem>

#include "base/files/files.h"
#include "testing/home.h"
#include "testing/server.h"

namespace wenloconfig {
namespace {

TEST(RemoteConfig, RequiresAnUpdateOfOldAndRetiredVersions) {
    // The entries keep their "v" because this Config has not passed through clean; Required has to
    // normalise them.
    const Config config{.MinimumVersion = "v2.0.0", .RetiredVersions = {"v2.5.0"}};
    const struct {
        const char* version;
        bool required;
    } cases[] = {
        {"1.9.9", true},  {"v1.9.9", true}, {"2.0.0-beta", true},   {"2.0.0", false}, {"2.5.0", true},
        {"2.5.1", false}, {"0.0.0", false}, {"1.0.0-dirty", false}, {"", false},
    };
    // 2.5.0 lies above the minimum but is retired, while its neighbour 2.5.1 is not. A pre-release
    // of the minimum is still too old.
    for (const auto& c : cases) EXPECT_EQ(config.Required(c.version).has_value(), c.required) << c.version;
    EXPECT_EQ(config.Required("1.9.9")->MinimumVersion, "2.0.0");

    // "soon" is no version, so the demand names no minimum, and the blank message gives way to the
    // built-in one.
    const Config retired{.MinimumVersion = "soon", .RetiredVersions = {"1.5.0"}, .UpdateMessage = " "};
    EXPECT_EQ(retired.Required("1.5.0"),
              (Requirement{"", "This version of Kovo Wenlo is no longer supported. Update to keep using it."}));
    EXPECT_FALSE(retired.Required("1.4.0"));
}

class RemoteDocument : public testing::Test {
protected:
    test::TemporaryHome home;
    base::Queue<int> arrived{10}, answer{10};  // for handlers: they end with the server
    test::ScriptedServer server;
    base::Context ctx;
    // The same place that CachePath gives inside the temporary home; the Watchers and Caches below
    // rely on that, as they are given no Path.
    const std::string path = home.File(".kovowenlo/wenlo-config.json");

    void Publishes(std::string body) { server.Answer("GET", "/config", 200, std::move(body)); }
    base::Result<Config> Fetches() { return Fetch(ctx, {}, server.Url() + "/config", "1.2.3", "test/1"); }
};

TEST_F(RemoteDocument, EveryFieldIsBounded) {
    std::string retired;
    // Each round adds a version and a blank entry. Of these 500 entries the first 200 real
    // versions have to remain, 1.0.0 to 1.0.199.
    for (int i = 0; i < 250; i++) retired += fmt::format(R"(" v1.0.{} ", " ", )", i);
    Publishes(
        fmt::format(R"({{"minimumVersion": " v2.0.0 ", "retiredVersions": [{}""], "updateMessage": " {}é ",
            "defaultModel": "{}", "defaultChannel": "BETA", "download": {{"channel": "nightly", "version": "v3"}},
            "updatedAt": " today "}})",
                    retired, std::string(999, 'm'), std::string(201, 'd')));
    auto config = Fetches();
    ASSERT_TRUE(config) << config.error().Text();
    EXPECT_EQ(config->MinimumVersion, "2.0.0");
    ASSERT_EQ(config->RetiredVersions.size(), 200u);
    EXPECT_EQ(config->RetiredVersions[199], "1.0.199");
    // 999 letters and a two-byte "é" make 1,001 bytes, one too many. The character goes as a whole
    // instead of being split.
    EXPECT_EQ(config->UpdateMessage, std::string(999, 'm'));
    // 201 letters are one more than a model name may have.
    EXPECT_EQ(config->DefaultModel, "");
    EXPECT_EQ(config->DefaultChannel, "beta");
    EXPECT_EQ(config->Download, (Download{"stable", "3"}));
    EXPECT_EQ(config->UpdatedAt, "today");

    auto asked = server.WaitFor("/config");
    EXPECT_EQ(asked.Headers.Get("X-KovoWenlo-Client-Version"), "1.2.3");
    EXPECT_EQ(asked.Headers.Get("User-Agent"), "test/1");

    ASSERT_TRUE(Save(path, *config));
    // Load cleans the document a second time, so equality also shows that cleaning a clean
    // document changes nothing.
    EXPECT_EQ(Load(path), *config);
}

TEST_F(RemoteDocument, FailuresSayWhatWentWrong) {
    // A failing case is fetched twice, first to see that it fails and then for the text, so the
    // scripted answer has to hold for both.
    auto failure = [&] { return Fetches() ? "no failure" : Fetches().error().Text(); };
    // Blanks before the value are valid JSON, so they can fill the body to exactly 65,536 bytes.
    // The next case is one byte longer.
    Publishes(std::string((64 << 10) - 2, ' ') + "{}");
    EXPECT_EQ(failure(), "no failure");
    Publishes(std::string((64 << 10) - 1, ' ') + "{}");
    EXPECT_EQ(failure(), "the config is too large");
    Publishes("[1]");
    EXPECT_TRUE(failure().starts_with("the config is not valid: ")) << failure();
    // The body alone would be a valid document; the status has to decide.
    server.Answer("GET", "/config", 500, "{}");
    EXPECT_EQ(failure(), "the config endpoint answered 500");
    server.Answer("GET", "/config", 404, "nothing here");
    EXPECT_EQ(Fetches().value(), Config{});
    EXPECT_EQ(Fetch(ctx, {}, "http://a.example/config", "", "").error().Text(),
              "the config address must use https (\"http://a.example/config\")");
    EXPECT_TRUE(
        Fetch(ctx, {}, "http://127.0.0.1:1/", "", "").error().Text().starts_with("couldn't reach Orvanta: "));
}

TEST_F(RemoteDocument, TheFileIsWrittenWhole) {
    ASSERT_TRUE(Save(path, {.UpdateMessage = "<b>"}));
    // The comparison is exact: "<b>" stays unescaped, an empty list is written as null, and a
    // newline ends the file.
    EXPECT_EQ(*files::Read(path), R"({
  "minimumVersion": "",
  "retiredVersions": null,
  "updateMessage": "<b>",
  "defaultModel": "",
  "defaultChannel": "",
  "download": {
    "channel": "",
    "version": ""
  },
  "updatedAt": ""
}
)");
    // Others may read the file itself, but only the owner can enter its folder.
    EXPECT_EQ(files::Stat(path)->Mode, 0644u);
    EXPECT_EQ(files::Stat(home.File(".kovowenlo"))->Mode, 0700u);
    EXPECT_EQ(Save("", {}).error().Text(), "no place to keep the config");
}

TEST_F(RemoteDocument, ACacheFollowsTheFile) {
    // With a LookAgain of zero, cache examines the file at each call. The other keeps the default
    // of five seconds and so still holds its first, empty answer below.
    Cache cache({.LookAgain = {}}), patient;
    EXPECT_EQ(cache.Get(), Config{});
    EXPECT_EQ(patient.Get(), Config{});
    ASSERT_TRUE(Save(path, {.DefaultModel = "one"}));
    EXPECT_EQ(cache.Get().DefaultModel, "one");
    EXPECT_EQ(patient.Get(), Config{}) << "looked again too soon";
    // "three" is longer than "one", so the size differs even if both writes get the same
    // modification time.
    ASSERT_TRUE(Save(path, {.DefaultModel = "three"}));
    EXPECT_EQ(cache.Get().DefaultModel, "three");
    ASSERT_TRUE(files::Write(path, "{\"defaultModel\": \"half"));
    EXPECT_EQ(cache.Get(), Config{});
    ASSERT_TRUE(files::Remove(path));
    EXPECT_EQ(cache.Get(), Config{});
}

TEST_F(RemoteDocument, AWatcherTellsWhatChanged) {
    ASSERT_TRUE(Save(path, {.DefaultModel = "saved"}));
    Publishes(R"({"defaultModel": "new", "minimumVersion": "2.0.0"})");
    base::Queue<std::string> heard(10);
    Watcher watcher({.URL = server.Url() + "/config",
                     .Version = "1.0.0",
                     .OnChange = [&](const Config& config) { (void)heard.TryPush(config.DefaultModel); }});
    watcher.Refresh();  // not started: no effect
    watcher.Start();
    // A second start that had any effect would announce "saved" twice, and the queue below would
    // show it.
    watcher.Start();
    base::Context limit(ctx, test::Limit);
    EXPECT_EQ(heard.Pop(limit).value(), "saved");
    EXPECT_EQ(heard.Pop(limit).value(), "new");
    EXPECT_EQ(watcher.Current().DefaultModel, "new");
    EXPECT_EQ(watcher.Required()->MinimumVersion, "2.0.0");
    // No waiting is needed, since the file is written before OnChange is called.
    EXPECT_EQ(Load(path)->DefaultModel, "new");

    server.Answer("GET", "/config", 500, "");  // what is known stays
    watcher.Refresh();
    // Without this wait the 404 could replace the 500 before the watcher had asked for it.
    server.WaitFor("/config", 2);
    server.Answer("GET", "/config", 404, "");  // nothing published any more
    watcher.Refresh();
    // The empty model follows "new" directly, so the failed fetch in between announced nothing.
    EXPECT_EQ(heard.Pop(limit).value(), "");
    EXPECT_EQ(Load(path), Config{});
    EXPECT_FALSE(watcher.Required());
}

TEST_F(RemoteDocument, ARefreshWhileAFetchRunsIsNotLost) {
    server.On("GET", "/config", [&](net::Request& request, net::ResponseWriter& writer) {
        (void)arrived.TryPush(0);
        // The handler holds its request open until the test allows an answer or the request ends,
        // which keeps the watcher inside a fetch.
        if (answer.Pop(request.Ctx)) writer.Write("{}");
    });
    base::Context limit(ctx, test::Limit);
    Watcher watcher({.URL = server.Url() + "/config"});
    watcher.Start();
    ASSERT_TRUE(arrived.Pop(limit));
    // The first fetch is still running, so this has to wait in the queue. Once the answer is
    // allowed, the second request comes at once and not after 15 minutes.
    watcher.Refresh();
    ASSERT_TRUE(answer.TryPush(0));
    EXPECT_TRUE(arrived.Pop(limit));
}  // the watcher ends while that fetch still waits

TEST_F(RemoteDocument, SavingIsTriedAgainWhenItFailed) {
    ASSERT_TRUE(files::Write(home.File(".kovowenlo"), ""));  // in the folder's place
    Publishes(R"({"defaultModel": "new"})");
    base::Queue<int> heard(10);
    Watcher watcher(
        {.URL = server.Url() + "/config", .OnChange = [&](const Config&) { (void)heard.TryPush(0); }});
    watcher.Start();
    base::Context limit(ctx, test::Limit);
    // The change is announced although it could not be saved. As OnChange follows the attempt, the
    // obstacle is removed only after that has failed.
    ASSERT_TRUE(heard.Pop(limit));
    ASSERT_TRUE(files::Remove(home.File(".kovowenlo")));
    watcher.Refresh();
    // The second fetch brings the same document, so only the remembered failure can cause this
    // write.
    EXPECT_TRUE(test::Eventually([&] { return files::Exists(path); }));
    EXPECT_FALSE(heard.TryPop()) << "the document itself has not changed";
}

}  // namespace
}  // namespace wenloconfig
