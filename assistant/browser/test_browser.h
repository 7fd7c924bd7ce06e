// For tests with the real browser: a Host with folders of its own, and a site on this machine.
#pragma once
#include <gmock/gmock.h>
#include <signal.h>
#include <unistd.h>

#include "assistant/browser/host.h"
#include "base/files/files.h"
#include "base/text.h"
#include "testing/home.h"
#include "testing/outcome.h"
#include "testing/peers.h"
#include "testing/server.h"

namespace test {

class BrowserTest : public testing::Test {
protected:
    // Names under .test are other sites on this machine; no other name is known.
    browser::HostOptions Options() const {
        return {.Folder = Home.File("browser"),
                .DownloadsFolder = Home.File("Downloads"),
                .Flags = {"--host-resolver-rules=MAP *.test 127.0.0.1, MAP * ~NOTFOUND, EXCLUDE 127.0.0.1, "
                          "EXCLUDE localhost",
                          "--no-proxy-server"}};
    }

    std::string Address(const std::string& path, const std::string& site = "127.0.0.1") const {
        return text::ReplaceAll(Site.Url(), "127.0.0.1", site) + path;
    }

    // The page may call did("word"), which Did gives back.
    std::string Serve(const std::string& path, const std::string& html) {
        const std::string head = R"(<!doctype html><meta charset=utf-8><title>Test</title><script>
            const did = (word) => { const all = document.documentElement.dataset;
                                    all.did = all.did ? `${all.did} ${word}` : word; };</script><body>)";
        Site.Answer("GET", path, 200, head + html, {{"Content-Type", "text/html"}});
        return Address(path);
    }

    // The tag that loads a file of somebody else's widget.
    std::string Widget(const std::string& file) {
        const bool style = file.ends_with(".css");
        Site.Answer("GET", "/" + file, 200, files::Read(test::PeerFile("node_modules/" + file)).value(),
                    {{"Content-Type", style ? "text/css" : "text/javascript"}});
        return style ? "<link rel=stylesheet href=/" + file + ">" : "<script src=/" + file + "></script>";
    }

    browser::TabPtr Tab(const std::string& chat = "chat") {
        const auto view = Host.AgentTab(Ctx, chat);
        if (!view) throw std::runtime_error(view.error().Text());
        return view->Tab;
    }
    browser::Page& Page() { return Tab()->Page(); }

    browser::Page& Show(const std::string& html) {
        EXPECT_EQ(Failure(Page().Navigate(Ctx, Serve("/", html))), "");
        return Page();
    }

    std::string Read(const std::string& expression) {
        const auto value = Page().Evaluate(Ctx, expression);
        return value ? std::string(json::Text(&*value)) : value.error().Text();
    }
    std::string Did() { return Read("document.documentElement.dataset.did ?? ''"); }

    // The lock in the profile names the process that this Host has started.
    void KillBrowser() {
        char target[200] = {};
        ASSERT_GT(::readlink(Home.File("browser/profile/SingletonLock").c_str(), target, sizeof target - 1), 0);
        ::kill(*text::Parse<int>(text::CutLast(target, "-")->second), SIGKILL);
    }

    base::Context Ctx;
    TemporaryHome Home;
    ScriptedServer Site;
    browser::Host Host{Options()};
};

}  // namespace test
