#include "assistant/screen/apps/catalogue.h"

#include <gmock/gmock.h>

#include "testing/outcome.h"
#include "testing/screen/screen.h"

namespace screen {
namespace {

TEST(Catalogue, ListsWhatAPersonWouldOpenWithThoseThatRunFirst) {
    test::Screen desktop;
    const auto port = desktop.Ports().Applications;
    EXPECT_EQ(test::Failure(Applications(*port)), "no applications could be listed");

    for (const auto* name :
         {"Xcode", "", "iconservicesagent", "Safari Web Content Helper", "my-tool", "Notes", "Books"})
        desktop.Install(name);
    desktop.Install("Books", {}, "/System/Applications");
    desktop.Start("Notes");
    desktop.Start("Zed").Path = "/opt/Zed.app";
    desktop.Start("xterm").Path = "/usr/share/applications/xterm.desktop";
    desktop.Start("DockAgent");
    desktop.Start("Jar").Path = "";

    const auto all = Applications(*port).value();
    std::vector<std::string> listed;
    for (const auto& app : all)
        listed.push_back((app.Running ? "*" : "") + (app.Path.empty() ? app.Name : app.Path));
    EXPECT_THAT(listed, testing::ElementsAre("*Jar", "*/Applications/Notes.app",
                                             "*/usr/share/applications/xterm.desktop", "*/opt/Zed.app",
                                             "/Applications/Books.app", "/System/Applications/Books.app",
                                             "/Applications/my-tool.app", "/Applications/Xcode.app"));
}

TEST(Catalogue, ScoresALooseName) {
    const std::pair<std::string, int> cases[] = {
        {"visual-studio CODE", 1000},
        {"visual", 790},
        {"code", 588},
        {"vsc", 500},
        {"vscode", 450},
        {"vs", 400},
        {"vscx", 0},
        {"…", 0},
    };
    for (const auto& [typed, want] : cases) EXPECT_EQ(MatchScore(typed, "Visual Studio Code"), want) << typed;
}

TEST(Catalogue, OfEqualMatchesTheOneThatRunsIsMeant) {
    test::Screen desktop;
    const auto port = desktop.Ports().Applications;
    for (const auto* name : {"Photo Lab", "Photo Fix", "My Photos"}) desktop.Install(name);
    EXPECT_EQ(test::Failure(FindApplication(*port, "photo")),
              "\"photo\" matches 2 applications equally well: Photo Fix, Photo Lab — name one exactly");
    EXPECT_EQ(test::Failure(FindApplication(*port, "zebra")),
              "no application matches \"zebra\". Use list_apps to see what is installed");
    desktop.Start("Photo Lab");
    EXPECT_EQ(FindApplication(*port, "photo").value().Name, "Photo Lab");
    EXPECT_EQ(FindApplication(*port, "pf").value().Name, "Photo Fix");
    desktop.Start("Photo").Path = "";  // it cannot be opened
    EXPECT_EQ(FindApplication(*port, "photo").value().Name, "Photo Lab");
}

}  // namespace
}  // namespace screen
