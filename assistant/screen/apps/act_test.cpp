#include <future>

#include "assistant/screen/apps/test_desk.h"
#include "testing/server.h"

namespace screen {
namespace {

using testing::ElementsAre;
using testing::EndsWith;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::StartsWith;

using Steps = test::Desk;

TEST_F(Steps, FillAFormBehindThePersonsWindows) {
    Draft.AddField("Title");
    Draft.Add({.Role = "AXTextField", .Title = "Password", .Value = "", .Subrole = "AXSecureTextField"});
    Draft.Add({.Role = "AXCheckBox", .Title = "Pinned", .Value = 1.0});
    Draft.Add({.Role = "AXCheckBox", .Title = "Shared", .Value = 1.0});
    Draft.AddPopup("Size", {"Small", "Large"});
    Draft.Add({.Role = "AXButton", .Title = "End", .Actions = std::set{AXAction::ScrollToVisible}});

    EXPECT_EQ(Act({{.Name = "title", .Action = "set", .Value = "Café ☕"},
                   {.Name = "password", .Action = "set", .Value = "hunter2"},
                   {.Name = "pinned", .Action = "check"},
                   {.Name = "shared", .Action = "uncheck"},
                   {.Name = "size", .Action = "pick", .Value = "large"},
                   {.Name = "end", .Action = "scroll_to"},
                   {.Element = NumberOf("End"), .Action = "focus"}}),
              R"(1. Set [N] text field "Title" to "Café ☕".
2. Set [N] password field "Password" to the given text (hidden).
3. Checked [N] checkbox "Pinned" (it was already on).
4. Unchecked [N] checkbox "Shared".
5. Chose "large" in [N] pop-up "Size".
6. Scrolled to [N] button "End".
7. Focused [N] button "End".
Now: [N] text field "Title" = "Café ☕"
Now: [N] checkbox "Shared" = off
Now: [N] pop-up "Size" = "Large")");
    EXPECT_THAT(
        Told, ElementsAre(R"(set: set "Title" in Notes)", R"(set: set "Password" in Notes)",
                          R"(check: checked "Pinned" in Notes)", R"(uncheck: unchecked "Shared" in Notes)",
                          R"(pick: chose "large" in "Size" in Notes)", R"(scroll: scrolled to "End" in Notes)",
                          R"(focus: focused "End" in Notes)"));
    EXPECT_EQ(Desktop.FrontPID(), Mail.PID);
    EXPECT_FALSE(Chat.ActedAt()) << "the person's next click is no take-over";
}

TEST_F(Steps, ANameIsLookedUpInWhatTheStepBeforeOpened) {
    Draft.AddButton("Export settings");
    Notes.AddMenuItem({"File", "Export…"}, [&] {
        auto& sheet = Draft.Add({.Role = "AXSheet", .Title = "Export as"});
        sheet.AddButton("Export", [&] {
            sheet.Remove();
            Draft.AddText("Exported");
        });
    });
    EXPECT_EQ(Act({{.Menu = "file/export"}, {.Name = "Export"}}),
              "1. Chose File > Export… in Notes.\n2. Pressed [N] button \"Export\".\nNew text: \"Exported\"");
}

TEST_F(Steps, TheFirstFailureEndsThemAndTellsWhatWasDone) {
    Draft.AddButton("Save");
    const std::string unknown = R"(Notes has no control called "Send". What it has:
Notes (behind other apps: acting here does not disturb the person).
Window [N] "Draft" (focused):
[N] button "Save"
Act with app_act element=<number>.)";
    EXPECT_EQ(Act({{.Name = "Send"}}), "error: " + unknown);
    EXPECT_EQ(
        Act({{.Name = "Save"}, {.Name = "Send", .Action = "tap"}, {.Name = "Save"}}),
        "error: step 2 (press) failed: " + unknown + "\n\nDone before that:\n1. Pressed [N] button \"Save\".");
    EXPECT_THAT(Act({{.Element = 999}, {.Name = "Save"}}),
                EndsWith("app_snapshot\n\nDone before that:\nnothing"));
    EXPECT_THAT(Done(), ElementsAre("press Save"));
}

TEST_F(Steps, TheReportSaysWhenNothingCanBeSeenOrRead) {
    Draft.AddButton("Idle");
    Draft.AddButton("Hang", [&] { Notes.Frozen = true; });
    Draft.AddButton("Leave", [&] { Notes.Remove(); });
    EXPECT_THAT(Act({{.Name = "Idle"}}), HasSubstr("\nNothing changed that Accessibility can see."));
    EXPECT_THAT(Act({{.Name = "Hang"}}),
                HasSubstr("\"Hang\".\nWhat it changed could not be read: Notes does not"));
    Notes.Frozen = false;
    EXPECT_EQ(Act({{.Name = "Leave"}}), "Pressed [N] button \"Leave\".\nNotes has quit.");
}

TEST_F(Steps, TheFrontGoesBackWhenAPressTookIt) {
    Draft.AddButton("Grab", [&] { Desktop.PutInFront(Notes); });
    EXPECT_THAT(Act({{.Name = "Grab"}}), testing::Not(HasSubstr("brought to the front")));
    EXPECT_EQ(Desktop.FrontPID(), Mail.PID);
}

TEST_F(Steps, Windows) {
    Notes.AddWindow("Plan");
    Notes.AddWindow("Old");
    EXPECT_EQ(Act({{.Action = "close"}}),
              "Closed window [N] \"Old\".\nWindow [N] \"Draft\" is now the app's front window.");
    EXPECT_EQ(Act({{.Name = "plan", .Action = "focus"}}),
              "Made window [N] \"Plan\" the window Notes works in (it stays behind other apps).");
    EXPECT_EQ(Act({{.Element = NumberOf("Draft"), .Action = "minimize"}}), "Minimized window [N] \"Draft\".");
    EXPECT_EQ(Desktop.FrontPID(), Mail.PID);

    EXPECT_EQ(Act({{.Action = "raise"}}),
              "Brought window [N] \"Plan\" of Notes to the front.\n(Notes was brought to the front for this.)");
    EXPECT_EQ(Desktop.FrontPID(), Notes.PID);
    EXPECT_EQ(Chat.Target().Name, "Notes");
}

TEST_F(Steps, KeysBringTheApplicationForward) {
    auto& title = Draft.AddField("Title", "A");
    EXPECT_EQ(Act({{.Name = "Title", .Action = "type", .Value = "é😀", .Submit = true},
                   {.Action = "key", .Value = "cmd+s", .Submit = true}}),
              R"(1. Typed 2 characters into [N] text field "Title". Pressed Return.
2. Pressed cmd+s in Notes.
Now: [N] text field "Title" = "Aé😀" (focused)
(Notes was brought to the front for this.))");
    EXPECT_THAT(Done(), ElementsAre("raise Draft", "main Draft", "front Notes", "focus Title", "type é😀",
                                    "key return", "key cmd+s"));
    EXPECT_THAT(
        Told, ElementsAre(R"(type: typed 2 characters into "Title" in Notes)", "key: pressed cmd+s in Notes"));

    EXPECT_EQ(Act({{.Action = "type", .Value = std::string(4001, 'a')}}),
              "error: that is 4001 characters; type at most 4000 at once, or use set");
    EXPECT_EQ(title.Text(), "Aé😀");
    EXPECT_THAT(Act({{.Action = "type", .Value = "b"}}), StartsWith("Typed 1 characters into Notes."));
}

TEST_F(Steps, KeysGoToTheWindowThatTheirElementIsIn) {
    Draft.AddField("Title");
    Notes.AddWindow("Plan").AddField("Step");
    std::vector<std::string> reached;
    Desktop.OnInput = [&](const std::string&) {
        reached.push_back(Notes.MainWindow->Title + ": " + Notes.Focus->Title);
    };
    const AXStep save{.Name = "Title", .Action = "key", .Value = "cmd+s"};
    Desktop.PutInFront(Notes);
    Act({save, {.Name = "Step", .Action = "type", .Value = "a", .Submit = true}, save});
    EXPECT_THAT(reached, ElementsAre("Draft: Title", "Plan: Step", "Plan: Step", "Draft: Title"));
}

TEST_F(Steps, NoKeyIsSentWhereItsElementDidNotTakeTheFocus) {
    Draft.AddField("Title");
    Draft.Add({.Role = "AXTextField", .Title = "Stubborn", .Value = "", .Answer = AXCode::NotImplemented});
    Notes.Focus = Draft.Children.front();
    for (const std::string action : {"key", "type"})
        EXPECT_THAT(Act({{.Name = "Stubborn", .Action = action, .Value = "a"}}),
                    StartsWith("error: [N] text field \"Stubborn\" did not take the keyboard"));
    EXPECT_EQ(Desktop.Typed(), "");
}

TEST_F(Steps, ASearchFieldMayLeaveTheFocusToItsEntryButToNoOtherField) {
    auto& search = Draft.AddField("Search");
    search.Focused = &Draft.Add({.Role = "AXList"}).AddRow({"First hit"});
    const AXStep type{.Name = "Search", .Action = "type", .Value = "a"};
    EXPECT_THAT(Act({type}), StartsWith("Typed 1 characters into [N] text field \"Search\""));

    search.Focused = &Draft.AddField("Replace");
    EXPECT_THAT(Act({type}), StartsWith("error: [N] text field \"Search\" did not take the keyboard"));
    EXPECT_EQ(Desktop.Typed(), "a");
}

TEST_F(Steps, NoKeyGoesToAnApplicationThatStaysBehind) {
    Desktop.KeepFront();
    EXPECT_EQ(
        Act({{.Action = "type", .Value = "secret"}}),
        "error: Notes did not come to the front (Mail is), so the keys would go to the wrong application; "
        "nothing was typed");
    EXPECT_EQ(Desktop.Typed(), "");
    EXPECT_EQ(Act({{.Action = "raise"}}), "error: Notes did not come to the front (Mail is still in front)");
    EXPECT_THAT(Told, IsEmpty());
}

TEST_F(Steps, TypingThatIsInterruptedRecordsItsPart) {
    Draft.AddField("Title");
    Desktop.OnInput = [&](const std::string&) { Desktop.PutInFront(Mail); };
    EXPECT_THAT(
        Act({{.Name = "Title", .Action = "type", .Value = std::string(60, 'a'), .Submit = true}}),
        StartsWith("error: Typed 24 of 60 characters into [N] text field \"Title\" in Notes, then stopped"));
    EXPECT_THAT(Told, ElementsAre(R"(type: typed 24 of 60 characters into "Title" in Notes, then stopped)"));
    EXPECT_THAT(Done().back(), StartsWith("type "));
}

TEST_F(Steps, ACalendarThatShowsNoTextIsNotToldAsSet) {
    Draft.Add({.Role = "AXDateTimeArea", .Title = "Day", .Settable = false});
    EXPECT_THAT(Act({{.Element = NumberOf("Day"), .Action = "set", .Value = "2027-02-03"}}),
                HasSubstr("nothing was set"));
    EXPECT_EQ(Desktop.Typed(), "");
}

TEST_F(Steps, AFieldThatTakesNoValueIsTypedOver) {
    Draft.Add({.Role = "AXTextField", .Title = "Title", .Value = "old", .Settable = false});
    EXPECT_EQ(Act({{.Name = "Title", .Action = "set", .Value = "new"}}),
              R"(Set [N] text field "Title" by typing 3 characters (it takes no value through Accessibility).
Now: [N] text field "Title" = "new" (focused)
(Notes was brought to the front for this.))");
    Act({{.Name = "Title", .Action = "set"}});
    EXPECT_THAT(Done(), ElementsAre("raise Draft", "main Draft", "front Notes", "focus Title", "key cmd+a",
                                    "type new", "key cmd+a", "key backspace"));
}

// Many programs store what a field shows only when it is left.
TEST_F(Steps, AFieldIsEnteredAndLeftAsWithTheMouse) {
    Draft.AddField("Date");
    Draft.AddButton("Add");
    const std::vector<AXStep> steps{{.Name = "Date", .Action = "set", .Value = "12/20/26"}, {.Name = "Add"}};
    Desktop.PutInFront(Notes);
    Act(steps);
    EXPECT_THAT(Done(), ElementsAre("focus Date", "set Date", "focus Add", "press Add"));
}

TEST_F(Steps, SubmitConfirmsOrPressesReturnInThatField) {
    auto& search = Draft.AddField("Search");
    search.Actions = std::set{AXAction::Confirm};
    search.OnPress = [&] { Draft.Title = "Found"; };
    Draft.AddField("Title");
    const AXStep submitTitle{.Name = "Title", .Action = "set", .Value = "b", .Submit = true};
    EXPECT_THAT(Act({{.Name = "Search", .Action = "set", .Value = "a", .Submit = true}}),
                HasSubstr(" to \"a\". Submitted.\n"));
    EXPECT_THAT(Act({submitTitle}),
                testing::AllOf(HasSubstr(" to \"b\". Pressed Return.\n"), EndsWith("for this.)")));
    EXPECT_THAT(Done(), ElementsAre("focus Search", "set Search", "confirm Search", "focus Title", "set Title",
                                    "raise Found", "main Found", "front Notes", "key return"));

    search.OnPress = nullptr;
    EXPECT_THAT(Act({{.Name = "Search", .Action = "set", .Value = "c", .Submit = true}}),
                HasSubstr(" to \"c\". It took the confirmation, but nothing has changed"));

    Desktop.Denied = {Ability::PostInput};
    EXPECT_THAT(Act({submitTitle}),
                HasSubstr(" to \"b\", but it could not be submitted: Kovo Wenlo does not have"));
}

TEST_F(Steps, TheyWaitUntilTheApplicationHasSettledButNotForEver) {
    Draft.AddButton("Count");
    std::jthread restless([&](std::stop_token stop) {
        for (int count = 0; !stop.stop_requested(); count++) {
            Desktop.Change([&] { Draft.Title = std::to_string(count); });
            std::this_thread::sleep_for(std::chrono::milliseconds(5));
        }
    });
    base::Context limited(Ctx, test::Limit);
    EXPECT_THAT(Read(AppAct(limited, Chat, "Notes", {{.Name = "Count"}})), StartsWith("Pressed"));
    EXPECT_FALSE(limited.Cancelled());
}

TEST_F(Steps, AStopOrTheTasksEndLeavesTheRestUndone) {
    Draft.AddButton("Stop", [&] { Chat.Stop(); });
    Draft.AddButton("Cancel", [&] { Ctx.Cancel(); });
    Draft.AddButton("Delete");
    const AXStep remove{.Element = NumberOf("Delete")};
    EXPECT_THAT(Act({{.Name = "Stop"}, remove}),
                HasSubstr("step 2 (press) failed: computer control was stopped"));
    Chat.SetScope(ScopeScreen);
    EXPECT_THAT(Act({remove}), StartsWith("error: this session may look at the screen but not control it"));
    Chat.SetScope(ScopeFull);
    EXPECT_THAT(Act({{.Name = "Cancel"}, remove}), HasSubstr("step 2 (press) failed: cancelled"));
    EXPECT_THAT(Done(), ElementsAre("press Stop", "press Cancel"));
}

TEST_F(Steps, TheyWaitForThePersonAndOthersForThemUntilTheirCallEnds) {
    Draft.AddButton("Save");
    Chat.TakeByPerson();
    EXPECT_THAT(Read(AppSnapshot(Ctx, Chat, "Notes", {}, {})), HasSubstr("button \"Save\""));
    auto waiting = std::async(std::launch::async, [&] { return Act({{.Name = "Save"}}); });
    EXPECT_TRUE(test::Eventually([&] { return Chat.PersonWaitedOn(); }));

    base::Context brief(Ctx, std::chrono::milliseconds(50));
    EXPECT_EQ(Read(AppSnapshot(brief, Chat, "Notes", {}, {})), "error: deadline exceeded");
    EXPECT_THAT(Read(AppSnapshot(Ctx, Chat, "Mail", {}, {})), StartsWith("Mail (in front)."));

    Chat.HandBack();
    EXPECT_THAT(waiting.get(), HasSubstr("this action was not done"));
    EXPECT_THAT(Done(), IsEmpty());
    EXPECT_THAT(Told, ElementsAre("inspect: read Notes's controls", "inspect: read Mail's controls"));
}

TEST_F(Steps, KovoWenloItselfIsNeverWorked) {
    Desktop.Start("KOVO wenlo").AddWindow("Chat").AddButton("Allow");
    Desktop.Start("Copy").Bundle = OwnBundle;
    for (const auto* name : {"kovowenlo", "Copy"})
        for (const auto& answer : {AppAct(Ctx, Chat, name, {{.Name = "Allow"}}),
                                   AppSnapshot(Ctx, Chat, name, {}, {}), QuitApp(Ctx, Chat, name)})
            EXPECT_THAT(Read(answer), StartsWith("error: Kovo Wenlo is where the person talks to you"));
    EXPECT_THAT(Done(), IsEmpty());
}

TEST_F(Steps, NoKeyFollowsAStopWhileTheApplicationComesForward) {
    Desktop.KeepFront();
    auto keys = std::async(std::launch::async, [&] { return Act({{.Action = "key", .Value = "return"}}); });
    EXPECT_TRUE(test::Eventually([&] { return !Done().empty(); }));
    Chat.Stop();
    Desktop.PutInFront(Notes);
    EXPECT_THAT(keys.get(), StartsWith("error: "));
    EXPECT_THAT(Done(), testing::Not(testing::Contains("key return")));
}

}  // namespace
}  // namespace screen
