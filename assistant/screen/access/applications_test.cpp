#include "assistant/screen/access/applications.h"

#include "assistant/screen/access/displays.h"
#include "assistant/screen/access/test_driver.h"

namespace screen {
namespace {

using Naming = OnNotes;

TEST_F(Naming, FindsARunningApplication) {
    desktop.Start("Sticky Notes").Path = "/Applications/Stickies.app";
    desktop.Start("Notes Helper").Regular = false;
    const std::pair<const char*, const char*> cases[] = {
        {"NOTES", "Notes"},
        {"stickies", "Sticky Notes"},
        {"Stickies.app", "Sticky Notes"},
        {" TEST.notes ", "Notes"},
        {"sticky", "Sticky Notes"},
        {"notes-helper", "Notes Helper"},
        {"helper",
         R"("helper" is not running; open it with open_app (list_apps running=true lists what is open))"},
        {"my notes",
         R"("my notes" is not running; open it with open_app, or name what is: "Notes", "Sticky Notes")"},
        {" ?! ", "name the application"},
    };
    for (const auto& [name, want] : cases) {
        const auto found = driver.Resolve(name);
        EXPECT_EQ(found ? found->Name : found.error().Text(), want);
    }
}

TEST_F(Naming, RaisesTheExactNameBeforeALongerOne) {
    const auto& note = desktop.Start("Note");
    desktop.PutInFront(notes);
    EXPECT_TRUE(RaiseApp(*desktop.Ports().Applications, "note"));
    EXPECT_EQ(desktop.FrontPID(), note.PID);
}

TEST_F(Naming, OpensByEverLooserWays) {
    desktop.Install("Chess Clock");
    desktop.Install("Big Chess Clock Pro");
    desktop.Install("ChessClock Pro", {}, "/System/Applications");
    desktop.Install("Maps");
    const auto open = [&](const std::string& name, base::Error catalogue = ErrNoApplications) {
        const auto path = OpenApplicationByName(ctx, *desktop.Ports().Applications, name, Opening::InBackground,
                                                [&](std::string_view) { return catalogue; });
        return path ? *path : path.error().Text();
    };
    EXPECT_EQ(open("notes"), "");
    EXPECT_EQ(open("chess-clock-pro"), "/System/Applications/ChessClock Pro.app");
    EXPECT_EQ(open("chess"), "/Applications/Chess Clock.app");
    EXPECT_EQ(open("big"), "/Applications/Big Chess Clock Pro.app");
    EXPECT_EQ(open("test.Maps"), "");
    EXPECT_EQ(open("?", base::Error("no application matches")), "no application matches");
    EXPECT_THAT(open("x y"), testing::StartsWith(R"(no application named "x y" could be found)"));
    EXPECT_EQ(desktop.FrontPID(), notes.PID);
    desktop.OpenError = base::ErrDeadline;
    EXPECT_EQ(open("maps"), R"(opening "maps" timed out)");
}

TEST_F(Naming, TheActiveDisplayIsUnderThePointer) {
    desktop.Displays.push_back({-800, 0, 800, 600});
    desktop.Pointer = {-1, 5};
    EXPECT_EQ(ActiveDisplay(*desktop.Ports().Display).Index, 2);
    desktop.Pointer = {-1, 700};
    EXPECT_EQ(ActiveDisplay(*desktop.Ports().Display).Width, 1440);
}

}  // namespace
}  // namespace screen
