#include <future>

#include "assistant/screen/apps/ready.h"
#include "assistant/screen/apps/test_desk.h"
#include "testing/outcome.h"
#include "testing/server.h"

namespace screen {
namespace {

using namespace std::chrono_literals;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::StartsWith;

class OpeningApps : public test::Desk {
protected:
    OpeningApps() {
        Desktop.Install("Visual Studio Code",
                        [](test::Control& app) { app.AddWindow("Welcome").AddButton("New"); });
    }

    std::string Open(std::string_view name, Opening how, base::Context::Clock::duration limit = 1min) {
        base::Context ctx(Ctx, limit);
        auto opened = OpenApp(ctx, Chat, name, how);
        return Read(opened ? base::Result<std::string>(opened->Listing) : opened.error());
    }

    std::string Browse(const std::string& address) {
        const auto opened =
            OpenURL(Ctx, Chat, address, [](base::Context&, const std::string& url) -> base::Result<> {
                if (url.contains("intranet")) return base::Error("not admitted");
                return {};
            });
        if (!opened) return opened.error().Text();
        return *opened == OpenedIn::BuiltInBrowser ? "built-in" : "system";
    }
};

TEST_F(OpeningApps, ByALooseNameAndKeysThenGoThere) {
    EXPECT_EQ(Open(" vscode ", Opening::InFront), R"(Visual Studio Code (in front).
Window [N] "Welcome" (focused):
[N] button "New"
Act with app_act element=<number>.)");
    EXPECT_EQ(Chat.Target().Name, "Visual Studio Code");
    EXPECT_THAT(Told, ElementsAre("open: opened vscode"));
}

TEST_F(OpeningApps, InTheBackground) {
    EXPECT_THAT(Open("Visual Studio Code", Opening::InBackground), HasSubstr("(behind other apps"));
    EXPECT_EQ(Desktop.FrontPID(), Mail.PID);
    EXPECT_EQ(Chat.Target().Name, "");
    EXPECT_FALSE(Chat.ActedAt());
    EXPECT_THAT(Told, ElementsAre("open: opened Visual Studio Code in the background"));
}

TEST_F(OpeningApps, WhatCannotBeListedIsOpenAllTheSame) {
    Notes.Frozen = true;
    EXPECT_THAT(Open("Notes", Opening::InFront, 200ms), StartsWith("It is not answering yet ("));
    Desktop.HasTrees = false;
    EXPECT_EQ(Open("Mail", Opening::InFront), "");
    Desktop.Denied = {Ability::ReadControls};
    EXPECT_THAT(
        Open("Mail", Opening::InFront),
        StartsWith("Its controls cannot be listed: Kovo Wenlo does not have the Accessibility permission"));

    EXPECT_EQ(Open(" ", Opening::InFront), "error: no application named");
    EXPECT_THAT(Open("Zebra", Opening::InFront), StartsWith("error: no application matches"));
}

TEST_F(OpeningApps, TheWaitForOneHasLimits) {
    const ReadyLimits limits{.Answer = 100ms, .Window = 0ms};
    EXPECT_EQ(test::Failure(WaitReady(Ctx, Computer.Driver, "zebra", limits)),
              "zebra did not start within 100ms");
    Draft.Minimized = true;
    EXPECT_FALSE(WaitReady(Ctx, Computer.Driver, "notes", {.Window = 10ms}).value().HasWindow);
    Notes.Frozen = true;
    EXPECT_EQ(test::Failure(WaitReady(Ctx, Computer.Driver, "notes", limits)),
              "Notes started but did not answer Accessibility within 100ms");
}

TEST_F(OpeningApps, RaisingOneIsChecked) {
    EXPECT_EQ(test::Failure(Raise(Ctx, Chat, " Notes ")), "");
    EXPECT_EQ(Desktop.FrontPID(), Notes.PID);
    EXPECT_EQ(Chat.Target().Name, "Notes");
    EXPECT_THAT(test::Failure(Raise(Ctx, Chat, "Zebra")), StartsWith("\"Zebra\" is not running; open it"));
    Desktop.KeepFront();
    EXPECT_EQ(test::Failure(Raise(Ctx, Chat, "Mail")),
              "Mail did not come to the front (Notes is still in front)");
    EXPECT_THAT(Told, ElementsAre("raise: brought Notes to the front"));
}

TEST_F(OpeningApps, AnAddressGoesToTheBestBrowserAtHand) {
    bool tabWorks = true, panelTakesIt = false;
    Chat.SetEmbeddedBrowsing({
        .Navigate = [&](base::Context&, const std::string&) -> base::Result<> {
            if (!tabWorks) return base::Error("no browser");
            return {};
        },
        .ShowURL = [&](const std::string&) { return panelTakesIt; },
    });
    EXPECT_EQ(Browse(" HTTPS://a.example/1 "), "built-in");
    tabWorks = false;
    panelTakesIt = true;
    EXPECT_EQ(Browse("https://a.example/2"), "built-in");
    panelTakesIt = false;
    Desktop.Start("Archive Utility");
    EXPECT_EQ(Browse("https://a.example/3"), "system");
    EXPECT_THAT(Done(), ElementsAre("browse https://a.example/3"));
    EXPECT_THAT(
        Told, ElementsAre("browse: opened https://a.example/1 in the app's browser",
                          "browse: using the system browser: no browser",
                          "browse: opened https://a.example/2 in the app",
                          "browse: using the system browser: no browser", "open: opened https://a.example/3"));
}

TEST_F(OpeningApps, AnAddressIsCheckedAndWaitsForThePerson) {
    const std::pair<std::string, std::string> cases[] = {
        {"mailto:ada@a.example", "only http and https addresses can be opened, not \"mailto\""},
        {"file:///etc/passwd", "only http and https addresses can be opened, not \"file\""},
        {"a.example", "only http and https addresses can be opened, not \"\""},
        {"https:///x", "\"https:///x\" has no host"},
        {"http://a b/", "\"http://a b/\" is not a usable address"},
        {"http://intranet/", "not admitted"},
    };
    for (const auto& [address, want] : cases) EXPECT_EQ(Browse(address), want);

    Chat.TakeByPerson();
    auto waiting = std::async(std::launch::async, [&] { return Browse("https://a.example/"); });
    EXPECT_TRUE(test::Eventually([&] { return Chat.PersonWaitedOn(); }));
    Chat.HandBack();
    EXPECT_THAT(waiting.get(), HasSubstr("this action was not done"));
    EXPECT_THAT(Done(), IsEmpty());
}

}  // namespace
}  // namespace screen
