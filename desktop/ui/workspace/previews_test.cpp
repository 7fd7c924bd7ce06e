#include "desktop/ui/workspace/previews.h"

#include "desktop/ui/workspace/test_folder.h"
#include "testing/opener.h"

namespace ui {
namespace {

using namespace std::chrono_literals;

class Preview : public WithFolder {
protected:
    test::Reply Open(const std::string& workspace, const std::string& path = {}) const {
        return desktop.Post("/api/v1/agent/preview", json::Write(PreviewRequest{workspace, path}));
    }
    test::Reply Visit(const std::string& path) const { return desktop.AskWith({}, "GET", site + path); }

    const std::string id = Open(folder).As<PreviewResponse>().ID;
    const std::string site = "/api/v1/agent/preview/" + id + '/';
};

TEST_F(Preview, HasOneAddressForAFolder) {
    Write("index.htm");
    EXPECT_EQ(Open(folder + "/ ").As<PreviewResponse>().URL, site + "index.htm");
    const auto odd = Open(folder, Write("a b/#1 100%.html", "odd")).As<PreviewResponse>();
    EXPECT_EQ(odd.Entry, "a b/#1 100%.html");
    EXPECT_EQ(desktop.AskWith({}, "GET", odd.URL).Text(), "200 odd");

    EXPECT_EQ(Open("/none ").Text(), "400 /none  is not a directory");
    EXPECT_EQ(Open(" ").Text(), "400 workspace is not a usable path");
    EXPECT_EQ(Open(folder, std::string(8192, 'x')).Text(), "400 invalid request body");
    EXPECT_EQ(desktop.AskWith({}, "POST", "/api/v1/agent/preview", "{}").Status, 403);
}

TEST_F(Preview, ServesTheFolderAndNothingElse) {
    for (const auto* name : {"index.html", "docs/index.html", "bare/index.html/x"}) Write(name, name);
    Link("leak.txt", "../outside/secret.txt");
    Pipe("pipe");
    WriteEmpty("huge.mp4", off_t(5) << 30);
    const std::pair<std::string, std::string> cases[] = {
        {"", "200 index.html"},
        {"docs", "200 docs/index.html"},
        {"bare/", "404 no index.html in bare"},
        {"..%2Foutside%2Fsecret.txt", "404 outside/secret.txt was not found in this workspace"},
        {"leak.txt", "404 leak.txt was not found in this workspace"},
        {"pipe", "404 pipe was not found in this workspace"},
        {"huge.mp4", "413 file is too large to preview"},
    };
    for (const auto& [path, want] : cases) EXPECT_EQ(Visit(path).Text(), want) << path;
    desktop.Restart();
    EXPECT_EQ(Visit("").Text(), "404 this preview has expired; reopen it");
}

TEST_F(Preview, ASandboxedFrameMayLoadCodeButNoData) {
    const struct {
        std::string Name, Type, Origins;
    } cases[] = {
        {"a.MJS", "text/javascript; charset=utf-8", "*"},
        {"a.css", "text/css; charset=utf-8", "*"},
        {"a.woff2", "font/woff2", "*"},
        {"a.wasm", "application/wasm", "*"},
        {"a.json", "application/json; charset=utf-8", ""},
        {".env", "application/octet-stream", ""},
    };
    for (const auto& c : cases) {
        Write(c.Name);
        const auto headers = Visit(c.Name).Headers;
        EXPECT_EQ(headers.Get("Content-Type"), c.Type);
        EXPECT_EQ(headers.Get("Access-Control-Allow-Origin"), c.Origins) << c.Name;
        EXPECT_FALSE(headers.Has("X-Frame-Options"));
    }
}

TEST_F(Preview, TheStampFollowsThePagesFolder) {
    const auto stamp = [&](const std::string& path) {
        return desktop.Get("/api/v1/agent/preview-stat?id=" + id + "&path=" + path).Text();
    };
    const std::string none = R"(200 {"modified":"0001-01-01T00:00:00Z","files":0})";
    EXPECT_EQ(stamp(""), none);
    WriteAt("site/index.html", 1);
    WriteAt("site/.hidden", 2);
    WriteAt("other.txt", 3);
    WriteAt("site/node_modules/x", 4);
    WriteAt("site/2/3/4/5/too-deep", 5);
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
    for (const auto* url : {"http://example.com/", "http://localhost@example.com/",
                            "http://127.0.0.1.example.com", "file:///etc/passwd", "/api/v1/settings", ""})
        EXPECT_EQ(open(url), "400 only preview URLs can be opened") << url;
    EXPECT_EQ(open(site), R"(200 {"opened":")" + desktop.Url() + site + "\"}");
    EXPECT_TRUE(opener.WaitFor(desktop.Url() + site + '\n'));
    EXPECT_EQ(open("http://[::1]:5173/"), R"(200 {"opened":"http://[::1]:5173/"})");
    EXPECT_TRUE(opener.WaitFor(desktop.Url() + site + "\nhttp://[::1]:5173/\n"));
}

TEST(PreviewRegistry, DropsTheLeastUsedAndTheLongUnused) {
    PreviewRegistry registry;
    const auto start = base::Time::Unix(0);
    std::vector<std::string> ids;
    for (int i = 0; i < 32; i++) ids.push_back(registry.Open(std::to_string(i), start + i * 1s));
    EXPECT_EQ(registry.Workspace(ids[0], start + 1h), "0");
    registry.Open("one more", start + 1h);
    EXPECT_FALSE(registry.Workspace(ids[1], start + 1h));
    EXPECT_TRUE(registry.Workspace(ids[2], start + 1h));
    EXPECT_TRUE(registry.Workspace(ids[0], start + 13h));
    EXPECT_FALSE(registry.Workspace(ids[2], start + 13h + 1s));
}

}  // namespace
}  // namespace ui
