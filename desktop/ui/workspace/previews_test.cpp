/*
 * Checks the preview of a workspace folder from both ends: the window's API, which opens a preview
 * and asks for its stamp, and the preview site, which a browser visits. The fixture opens a
 * preview of the test folder before each test body runs, so tests write their files afterwards and
 * read them through Visit. Open goes through the desktop's API, while Visit is a plain HTTP
 * request to the site, with headers chosen by the test. The last test leaves servers' answers
 * aside and drives PreviewRegistry directly with made-up times.
 */
#include "desktop/ui/workspace/previews.h"

#include "base/text.h"
#include "desktop/ui/workspace/test_folder.h"
#include "net/client.h"
#include "testing/opener.h"

namespace ui {
namespace {

using namespace std::chrono_literals;

class Preview : public WithFolder {
protected:
    test::Reply Open(const std::string& workspace, const std::string& path = {}) const {
        return desktop.Post("/api/v1/agent/preview", json::Write(PreviewRequest{workspace, path}));
    }
    // As a browser does that has nothing of the window's.
    test::Reply Visit(const std::string& path, const std::string& host = "localhost",
                      const std::string& method = "GET", net::Headers headers = {},
                      const std::string& body = "") const {
        base::Context ctx;
        headers.Set("Host", text::ReplaceAll(site.substr(7, site.size() - 8), "localhost", host));
        const net::Client client{.Timeout = test::Limit, .Redirects = net::Redirects::Refuse};
        const auto answer = client.Do(ctx, {.Method = method,
                                            .Url = text::ReplaceAll(site, "localhost", "127.0.0.1") + path,
                                            .Headers = headers,
                                            .Body = body});
        // A request that fails gives a reply with the error's text as its body, so the comparison
        // in the test fails and shows the reason.
        if (!answer) return {.Body = answer.error().Text()};
        return {(*answer)->Status, (*answer)->Headers, net::ReadAll(ctx, **answer).value()};
    }

    // Declared before id and site, whose initializers read it; members are initialized in this
    // order. The base class comes first of all, so desktop and folder are ready for Open.
    const PreviewResponse shown = Open(folder).As<PreviewResponse>();
    const std::string id = shown.ID, site = shown.URL;
};

// A trailing slash and space still lead to the site that the fixture opened. Space, # and % in a
// file name must be escaped in the URL, or the path would end at the # and the percent sign be
// misread; Entry keeps the plain name.
TEST_F(Preview, HasOneAddressForAFolder) {
    Write("index.htm");
    EXPECT_EQ(Open(folder + "/ ").As<PreviewResponse>().URL, site + "index.htm");
    const auto odd = Open(folder, Write("a b/#1 100%.html", "odd")).As<PreviewResponse>();
    EXPECT_EQ(odd.Entry, "a b/#1 100%.html");
    EXPECT_EQ(Visit(odd.URL.substr(site.size())).Text(), "200 odd");

    // The message quotes the path as it was given, with its trailing space, hence the two spaces.
    EXPECT_EQ(Open("/none ").Text(), "400 /none  is not a directory");
    EXPECT_EQ(Open(" ").Text(), "400 workspace is not a usable path");
    EXPECT_EQ(Open(folder, std::string(8192, 'x')).Text(), "400 invalid request body");
    EXPECT_EQ(desktop.AskWith({}, "POST", "/api/v1/agent/preview", "{}").Status, 403);
}

TEST_F(Preview, ServesTheFolderAndNothingElse) {
    // Each file holds its own path, so a reply's body tells which file was served. In bare,
    // index.html is a folder, which does not count as a page.
    for (const auto* name : {"index.html", "docs/index.html", "bare/index.html/x", ".env", "a/.git/config"})
        Write(name, name);
    // Both links have harmless names; what counts is where they lead, out of the folder or to a
    // hidden file. Opening a pipe that nobody writes to would normally block, so it has to be
    // answered as not found.
    Link("leak.txt", "../outside/secret.txt");
    Link("plain.txt", ".env");
    Pipe("pipe");
    // The cast comes before the shift because 5 << 30 does not fit a 32-bit int.
    WriteEmpty("huge.mp4", off_t(5) << 30);
    const std::pair<std::string, std::string> cases[] = {
        {"", "200 index.html"},
        {"docs", "200 docs/index.html"},
        {"bare/", "404 no index.html in bare"},
        {"..%2Foutside%2Fsecret.txt", "404 outside/secret.txt was not found in this workspace"},
        {"leak.txt", "404 leak.txt was not found in this workspace"},
        {".env", "404 .env was not found in this workspace"},
        {"plain.txt", "404 plain.txt was not found in this workspace"},
        {"a/.git/config", "404 a/.git/config was not found in this workspace"},
        {"pipe", "404 pipe was not found in this workspace"},
        {"huge.mp4", "413 file is too large to preview"},
    };
    for (const auto& [path, want] : cases) EXPECT_EQ(Visit(path).Text(), want) << path;
    // These requests reach the right port and differ only in the Host header. A site whose name is
    // made to point to this machine would send its own name there, so a name other than localhost
    // gets 403.
    for (const auto* host : {"site.example", "127.0.0.1", "[::1]"})
        EXPECT_EQ(Visit("", host).Status, 403) << host;
}

// A built page asks for its assets from the root of the site, though they lie beside it in dist.
// Once dist/index.html has been opened, a path not found at the root is looked for in dist too.
// The root goes first: app.js exists in both places and the outer one is served.
TEST_F(Preview, FindsTheFilesOfABuiltSiteBesideItsPage) {
    for (const auto* name : {"index.html", "app.js", "dist/index.html", "dist/app.js", "dist/assets/a.js"})
        Write(name, name);
    EXPECT_EQ(Visit("assets/a.js").Status, 404);
    Open(folder, "dist/index.html");
    EXPECT_EQ(Visit("assets/a.js").Text(), "200 dist/assets/a.js");
    EXPECT_EQ(Visit("app.js").Text(), "200 app.js");
    EXPECT_EQ(Visit("none.js").Text(), "404 none.js was not found in this workspace");
}

// The charset is named only if the bytes are valid UTF-8. C3 A9 is a whole sequence, while a lone
// E9 at the end is not, so there the header leaves the charset to the page's meta tag.
TEST_F(Preview, OnlyWhatIsUnicodeIsCalledSo) {
    const auto type = [&](const std::string& text) {
        Write("page.html", text);
        return std::string(Visit("page.html").Headers.Get("Content-Type"));
    };
    EXPECT_EQ(type("caf\xC3\xA9"), "text/html; charset=utf-8");
    EXPECT_EQ(type("<meta charset=iso-8859-1>caf\xE9"), "text/html");
}

TEST_F(Preview, ItsPagesReachNothingButTheirFolder) {
    Write("a.MJS");
    // The upper-case extension must still give the script type, as browsers refuse module scripts
    // of another type. X-Frame-Options has to be absent because the preview is shown in a frame.
    const auto headers = Visit("a.MJS").Headers;
    EXPECT_EQ(headers.Get("Content-Type"), "text/javascript; charset=utf-8");
    EXPECT_THAT(headers.Get("Content-Security-Policy"), testing::StartsWith("default-src 'self' data: blob: "));
    EXPECT_EQ(headers.Get("Cross-Origin-Resource-Policy"), "same-origin");
    EXPECT_FALSE(headers.Has("X-Frame-Options"));
    EXPECT_FALSE(headers.Has("Access-Control-Allow-Origin"));
}

// Whoever has the tab can go to any address, and take along what it has read.
TEST_F(Preview, APageInATabOfItsOwnGetsAFrameFromUs) {
    // Browsers send Sec-Fetch-Dest: document when a page is loaded into a tab rather than a frame.
    // The redirect comes though a b.html was never written.
    const auto moved = Visit("a%20b.html", "localhost", "GET", {{"Sec-Fetch-Dest", "document"}});
    EXPECT_EQ(moved.Status, 302);
    const auto around = net::Url::Parse(moved.Headers.Get("Location")).value();
    EXPECT_EQ(around.HostName(), "localhost") << "another site could keep nothing in the person's browser";
    EXPECT_EQ(around.Path, "/a%20b.html");
    EXPECT_FALSE(site.contains(around.Host)) << "of one origin, the page could take the frame away";

    // Visit is bound to the preview's own site, so this request is built by hand in the same way:
    // the address is numeric and the name goes into Host.
    base::Context ctx;
    const auto answer = net::Client{.Timeout = test::Limit}.Do(
        ctx,
        {.Url = text::ReplaceAll(around.Text(), "localhost", "127.0.0.1"), .Headers = {{"Host", around.Host}}});
    ASSERT_TRUE(answer);
    EXPECT_THAT((*answer)->Headers.Get("Content-Security-Policy"), testing::StartsWith("default-src 'none'; "));
    const auto frame = net::ReadAll(ctx, **answer).value();
    EXPECT_THAT(frame, testing::HasSubstr("src=\"" + site + "a%20b.html\""));
    EXPECT_THAT(frame, testing::HasSubstr("src=\"" + site + ".print\""));
    EXPECT_THAT(frame, testing::Not(testing::HasSubstr("allow-popups")));
    EXPECT_THAT(Visit(".print").Body, testing::HasSubstr("print()"));
}

TEST_F(Preview, APdfThatItsFrameCannotShowIsSavedWhenClicked) {
    Write("report.pdf");
    // Takes the headers by value, since it adds two of its own, and gives an empty string when
    // Content-Disposition is absent.
    const auto answered = [&](const std::string& browser, net::Headers asked) {
        asked.Set("User-Agent", browser);
        asked.Set("Sec-Fetch-Dest", "iframe");
        return std::string(Visit("report.pdf", "localhost", "GET", asked).Headers.Get("Content-Disposition"));
    };
    const std::string chromium = "Mozilla/5.0 AppleWebKit/537.36 Chrome/156.0.0.0 Safari/537.36";
    const std::string window = "Mozilla/5.0 AppleWebKit/605.1.15 Version/26.0 Safari/605.1.15";
    // Browsers send Sec-Fetch-User: ?1 only for a navigation that the user set off. Three cases
    // follow: a click in Chromium saves the PDF, a PDF loaded without a click is left alone, and
    // so is a click in WebKit. Both browser names contain Safari, so only the Chrome part tells
    // them apart.
    EXPECT_EQ(answered(chromium, {{"Sec-Fetch-User", "?1"}}), "attachment");
    EXPECT_EQ(answered(chromium, {}), "") << "a part of the page";
    EXPECT_EQ(answered(window, {{"Sec-Fetch-User", "?1"}}), "");
}

TEST_F(Preview, KnowsWhichPageAskedForSomethingFromTheWeb) {
    Write("a b.html", "page");
    const auto lacksWeb = [&] {
        return desktop.Get("/api/v1/agent/preview-stat?id=" + id + "&path=a%20b.html")
            .As<PreviewStamp>()
            .LacksWeb;
    };
    // Sends what a browser posts when the policy blocks something. The document-uri names the
    // page, which has to match the path that lacksWeb asks about.
    const auto report = [&](const std::string& refused) {
        Visit(
            ".refused", "localhost", "POST", {},
            R"({"csp-report":{"document-uri":")" + site + R"(a%20b.html","blocked-uri":")" + refused + "\"}}");
    };
    // The word inline is no web address, so a blocked inline script does not count as something
    // missing from the web.
    report("inline");
    EXPECT_FALSE(lacksWeb());
    report("https://cdn.example/chart.js");
    EXPECT_TRUE(lacksWeb());
    Visit("a%20b.html");
    EXPECT_FALSE(lacksWeb()) << "it has been loaded anew";
}

// A page can put any of these into a frame of its own, and would act from there without a policy.
TEST_F(Preview, NoAnswerIsWithoutItsPolicy) {
    Write("worker.js");
    // Browsers send Service-Worker: script when they fetch a worker's code. The file worker.js
    // exists, so its 403 comes from that header and not from a missing file.
    const std::pair<test::Reply, int> answers[] = {
        {Visit("none"), 404},
        {Visit("", "localhost", "POST"), 405},
        {Visit("worker.js", "localhost", "GET", {{"Service-Worker", "script"}}), 403},
        {Visit(std::string(66'000, 'x')), 431},
    };
    for (const auto& [answer, status] : answers) {
        EXPECT_EQ(answer.Status, status);
        EXPECT_THAT(answer.Headers.Get("Content-Security-Policy"), testing::StartsWith("default-src "))
            << status;
    }
}

TEST_F(Preview, TheStampFollowsThePagesFolder) {
    const auto stamp = [&](const std::string& path) {
        return desktop.Get("/api/v1/agent/preview-stat?id=" + id + "&path=" + path).Text();
    };
    // The zero time with no files is the stamp of a folder where nothing was counted.
    const std::string none = R"(200 {"modified":"0001-01-01T00:00:00Z","files":0})";
    EXPECT_EQ(stamp(""), none);
    WriteAt("site/index.html", 1);
    WriteAt("site/.hidden", 2);
    WriteAt("other.txt", 3);
    WriteAt("site/node_modules/x", 4);
    WriteAt("site/2/3/4/5/too-deep", 5);
    // The newest time and the number of files in site: index.html (1) and .hidden (2) count, while
    // node_modules and the file five folders down do not. The next path loses its .. and has no
    // such folder, so the whole workspace is counted, which adds other.txt (3).
    EXPECT_EQ(stamp("site/index.html"), R"(200 {"modified":"1970-01-01T00:00:02Z","files":2})");
    EXPECT_EQ(stamp("../outside/x"), R"(200 {"modified":"1970-01-01T00:00:03Z","files":3})");
    Link("out", "../outside");
    EXPECT_EQ(stamp("out/x"), none);
    EXPECT_EQ(desktop.Get("/api/v1/agent/preview-stat?id=0").Text(), "404 this preview has expired");
}

TEST_F(Preview, OnlyWhatIsOnThisMachineGoesToTheBrowser) {
    const test::Opener opener(desktop.Home);
    const auto open = [&](const std::string& url) {
        return desktop.Post("/api/v1/agent/preview-external", json::Write(PreviewExternalRequest{url})).Text();
    };
    // The second address has localhost as its user name and example.com as its host; the third
    // only begins like a local one. A check by prefix would let both through.
    for (const auto* url : {"http://example.com/", "http://localhost@example.com/",
                            "http://127.0.0.1.example.com", "file:///etc/passwd", "/api/v1/settings", ""})
        EXPECT_EQ(open(url), "400 only preview URLs can be opened") << url;
    EXPECT_EQ(open(site), R"(200 {"opened":")" + site + "\"}");
    // The opened addresses are expected one to a line, in the order they were asked for.
    EXPECT_TRUE(opener.WaitFor(site + '\n'));
    EXPECT_EQ(open("http://[::1]:5173/"), R"(200 {"opened":"http://[::1]:5173/"})");
    EXPECT_TRUE(opener.WaitFor(site + "\nhttp://[::1]:5173/\n"));
}

TEST(PreviewRegistry, DropsTheLeastUsedAndTheLongUnusedButKeepsTheirAddresses) {
    PreviewRegistry registry;
    const auto start = base::Time::Unix(0);
    std::vector<std::string> ids;
    // Thirty-two previews fill the registry, number i last used at second i. Finding one counts as
    // a use, so looking up number 0 after an hour leaves number 1, last used at second 1, as the
    // one to go when the next is opened.
    for (int i = 0; i < 32; i++) ids.push_back(registry.Open(std::to_string(i), start + i * 1s).value()->ID);
    const auto port = registry.Find(ids[1], start + 1s)->Port();
    EXPECT_EQ(registry.Find(ids[0], start + 1h)->Workspace, "0");
    registry.Open("one more", start + 1h).value();
    EXPECT_FALSE(registry.Find(ids[1], start + 1h));
    EXPECT_TRUE(registry.Find(ids[2], start + 1h));
    // Exactly 12 hours after its last use a preview is still there; number 2, last used at 1h, is
    // gone at 13h and one second. Number 1 was dropped long before, yet opening its workspace
    // again gives the same port.
    EXPECT_TRUE(registry.Find(ids[0], start + 13h));
    EXPECT_FALSE(registry.Find(ids[2], start + 13h + 1s));
    EXPECT_EQ(registry.Open("1", start + 13h).value()->Port(), port);
}

}  // namespace
}  // namespace ui
