/*
 * Covers the update check in two halves. The first works on plain values: feed addresses, and
 * manifests built by hand and passed to ForKeys or ForPlatform. The second, the Feed fixture,
 * sends a real Client to a scripted local server and checks the request, the result and the
 * wording of failures. Error texts are compared literally, so rewording a message means changing
 * it here too.
 */
#include "internal/updatecheck/updatecheck.h"

#include <fmt/format.h>
#include <gtest/gtest.h>

#include "base/text.h"
#include "testing/home.h"
#include "testing/server.h"

namespace updatecheck {
namespace {

// 64 hexadecimal digits, the length that ForKeys demands.
const std::string digest(64, 'a');

TEST(ReleaseFeed, HasOneDocumentForEachChannel) {
    // A closing slash goes and the query stays. The last two rows come back unchanged: one file is
    // not called latest.json, the other address cannot be parsed.
    const struct {
        const char *feed, *channel, *want;
    } cases[] = {
        {"https://a.example/r/latest.json", " Beta ", "https://a.example/r/beta.json"},
        {"https://a.example/r/latest.json/?x=1", "beta", "https://a.example/r/beta.json?x=1"},
        {"https://a.example/latest.json", "beta", "https://a.example/beta.json"},
        {"https://a.example/r/latest.json", "stable", "https://a.example/r/latest.json"},
        {"https://a.example/r/latest.json", "nightly", "https://a.example/r/latest.json"},
        {"https://a.example/r/feed.json", "beta", "https://a.example/r/feed.json"},
        {"no address", "beta", "no address"},
    };
    for (const auto& c : cases) EXPECT_EQ(FeedURL(c.feed, c.channel), c.want);
}

TEST(Manifest, OnlyASafeDownloadIsARelease) {
    const std::string good = "https://a.example/x.zip";
    // An empty `error` marks a row that must give a release. Those rows also carry blanks, a
    // leading "v" or upper-case digits, which have to be gone from the result.
    const struct {
        std::string version, url, sha256, error;
    } cases[] = {
        {"v1.4.0", " " + good + "\n", " " + digest + " ", ""},
        {"1.4.0", "http://127.0.0.1:8/x.zip", digest, ""},
        {"1.4.0", "http://[::1]:8/x.zip", std::string(64, 'F'), ""},
        {"v0.0.0", good, digest, "the update information names no release version (\"v0.0.0\")"},
        {"1.4", good, digest, "the update information names no release version (\"1.4\")"},
        {"1.4.0", "http://a.example/x.zip", digest,
         "the download address must use https (\"http://a.example/x.zip\")"},
        {"1.4.0", "file:///x.zip", digest,
         "the update information has no valid download address (\"file:///x.zip\")"},
        {"1.4.0", "", digest, "the update information has no valid download address (\"\")"},
        {"1.4.0", good, digest.substr(1), "the update information has no valid SHA-256 for the download"},
        {"1.4.0", good, digest.substr(1) + "g", "the update information has no valid SHA-256 for the download"},
    };
    for (const auto& c : cases) {
        // Without Files the manifest's own URL and SHA256 are used, so no keys are needed.
        auto release = Manifest{.Version = c.version, .URL = c.url, .SHA256 = c.sha256}.ForKeys({});
        EXPECT_EQ(release ? "" : release.error().Text(), c.error);
        if (!release) continue;
        EXPECT_EQ(release->Version, "1.4.0");
        EXPECT_EQ(release->URL, text::Trim(c.url));
        EXPECT_EQ(release->SHA256, text::Lower(text::Trim(c.sha256)));
    }
}

TEST(Manifest, PicksTheDownloadForThisComputer) {
    // "unused" is no valid address, so the test would fail with another error if it were taken in
    // place of a missing file.
    Manifest manifest{.Version = "1.4.0", .ReleaseURL = "http://a.example/notes", .URL = "unused"};
    manifest.Files["windows"] = {"https://a.example/windows", digest};
    EXPECT_EQ(manifest.ForPlatform("darwin", "amd64").error().Text(),
              "this release has no download for this computer");

    // Found by the second key, "darwin", as there is no "darwin-amd64" yet.
    manifest.Files["darwin"] = {"https://a.example/any", digest};
    auto release = manifest.ForPlatform("darwin", "amd64");
    ASSERT_TRUE(release);
    EXPECT_EQ(release->URL, "https://a.example/any");
    EXPECT_EQ(release->ReleaseURL, "") << "an unsafe page is left out, the release stays";

    // The general entry is still there, but the specific key is tried first.
    manifest.Files["darwin-amd64"] = {"https://a.example/this", digest};
    EXPECT_EQ(manifest.ForPlatform("darwin", "amd64")->URL, "https://a.example/this");
}

TEST(Manifest, LongNotesEndAtALine) {
    auto notes = [](std::string text) {
        Manifest manifest{.Version = "1.4.0", .Notes = text, .URL = "https://a.example/x", .SHA256 = digest};
        return manifest.ForKeys({})->Notes;
    };
    std::string text(5000, 'x');
    // Exactly at the limit, so nothing is cut and no ellipsis is added.
    EXPECT_EQ(notes(text.substr(0, 4000)), text.substr(0, 4000));
    EXPECT_EQ(notes("a\r\nb\n"), "a\nb");
    // This break lies in the first half of the 4000 bytes, so ending there would lose too much and
    // the cut stays at 4000.
    text[1500] = '\n';
    EXPECT_EQ(notes(text), text.substr(0, 4000) + "\n…");
    // Past the half, so the notes end at this line.
    text[3000] = '\n';
    EXPECT_EQ(notes(text), text.substr(0, 3000) + "\n…");
    // Each "é" takes two bytes in UTF-8, which makes 4003. A cut at 4000 would split the first
    // one, so it is dropped whole.
    EXPECT_EQ(notes(std::string(3999, 'x') + "éé"), std::string(3999, 'x') + "\n…");
}

class Feed : public testing::Test {
protected:
    // Declared before `client`, whose address is built from server.Url(): members are initialised
    // in the order of their declaration.
    test::ScriptedServer server;
    base::Context ctx;
    // The address brings its own "channel" and "os" to show which parameters survive the request.
    Client client{.URL = server.Url() + "/latest.json?channel=a%20b&os=x", .UserAgent = "test/1"};

    void Answers(int status, std::string body) {
        server.Answer("GET", "/latest.json", status, std::move(body));
    }
    // An unexpected success comes back as text too, so the comparison fails with a readable
    // message instead of reading an error that isn't there.
    std::string Failure() {
        auto found = client.Latest(ctx, "1.3.0", "darwin", "amd64");
        return found ? "no failure" : found.error().Text();
    }
};

TEST_F(Feed, OffersANewerRelease) {
    // Doubled braces are single ones to fmt. The "unknown" member shows that a feed may send
    // fields Manifest does not have.
    Answers(200, fmt::format(R"({{"version": "v1.4.0", "unknown": [], "files": {{"darwin":
            {{"url": "https://a.example/x.zip", "sha256": "{}"}}}}}})",
                             digest));
    auto newest = client.Latest(ctx, "1.3.0", "darwin", "amd64");
    ASSERT_TRUE(newest) << newest.error().Text();
    EXPECT_TRUE(newest->IsNewer);
    EXPECT_EQ(newest->Release.URL, "https://a.example/x.zip");
    // The same version is no update, yet the request still succeeds.
    EXPECT_FALSE(client.Latest(ctx, "1.4.0", "darwin", "amd64")->IsNewer);

    auto asked = server.WaitFor("/latest.json");
    // The parameters come out sorted, "os=x" is replaced and "a%20b" is written as "a+b". Of the
    // two requests made, version 1.3.0 belongs to the first.
    EXPECT_EQ(asked.Query, "arch=amd64&channel=a+b&os=darwin&version=1.3.0");
    EXPECT_EQ(asked.Headers.Get("Accept"), "application/json");
    EXPECT_EQ(asked.Headers.Get("Cache-Control"), "no-cache");
    EXPECT_EQ(asked.Headers.Get("User-Agent"), "test/1");
}

TEST_F(Feed, MayHaveNothingToOffer) {
    Answers(204, "");
    auto newest = client.Latest(ctx, "1.3.0", "darwin", "amd64");
    // Having nothing to offer is a success with an empty release, so callers must look at IsNewer
    // or the version.
    ASSERT_TRUE(newest) << newest.error().Text();
    EXPECT_FALSE(newest->IsNewer);
    EXPECT_EQ(newest->Release.Version, "");
}

TEST_F(Feed, FailuresSayWhatWentWrong) {
    Answers(404, "");
    EXPECT_EQ(Failure(), "no update information is published yet");
    Answers(503, "{}");
    EXPECT_EQ(Failure(), "the update server answered 503");
    // A network's sign-in page can answer 200 as well, so it is the JSON reader that has to refuse
    // it.
    Answers(200, "<html>Sign in to the hotel's network</html>");
    EXPECT_TRUE(Failure().starts_with("the update information is not valid: ")) << Failure();
    // Blanks and "{}" make exactly 1 << 20 bytes: the document is read and fails later, for want
    // of a version. One more blank below makes it too large.
    Answers(200, std::string((1 << 20) - 2, ' ') + "{}");
    EXPECT_EQ(Failure(), "the update information names no release version (\"\")");
    Answers(200, std::string((1 << 20) - 1, ' ') + "{}");
    EXPECT_EQ(Failure(), "the update information is too large");
    client.URL = "http://127.0.0.1:1/";  // nobody listens there
    EXPECT_TRUE(Failure().starts_with("couldn't reach the update server: ")) << Failure();
    // Fails while the address is parsed, before a request is sent.
    client.URL = "no address";
    EXPECT_TRUE(Failure().starts_with("update address: ")) << Failure();
}

}  // namespace
}  // namespace updatecheck
