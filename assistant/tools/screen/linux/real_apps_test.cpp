// A real GTK program on a real display, worked through the tools.
#include <fmt/format.h>
#include <gmock/gmock.h>
#include <re2/re2.h>
#include <signal.h>

#include "assistant/screen/system/system.h"
#include "assistant/tools/screen/test_chat.h"
#include "base/hold.h"
#include "testing/display/display.h"
#include "testing/server.h"

namespace tools {
namespace {

using testing::HasSubstr;
using testing::Not;
using testing::StartsWith;

class RealApps : public testing::Test {
protected:
    // The desktop entry makes the form an installed application called Order Desk in this
    // display's own home. Its window is titled "Order form", so the two names show which of them
    // an answer uses. Nothing is started here.
    RealApps() {
        const auto folder = display.Home.File(".local/share/applications");
        EXPECT_TRUE(files::MakeFolders(folder));
        // FORM_PROGRAM is a string literal joined in by the compiler. The quotes around it keep a
        // path with spaces in one piece.
        EXPECT_TRUE(files::Write(folder + "/form.desktop",
                                 "[Desktop Entry]\nType=Application\nName=Order Desk\n"
                                 "Exec=\"" FORM_PROGRAM "\"\n"));
    }

    // Further arguments come without braces, and the comma is written only when there are some:
    // call("open_app") sends {"app": "order desk"}. The small letters are on purpose, as the tools
    // must find the name regardless of case.
    std::string call(std::string_view tool, std::string_view more = "") {
        return chat.Call(tool, fmt::format(R"({{"app": "order desk"{}{}}})", more.empty() ? "" : ", ", more));
    }

    // On a busy machine a program may take longer than a step waits for it. Looking again changes nothing.
    testing::AssertionResult comesToShow(const std::string& words) {
        const auto shows = [&] {
            // Each snapshot stays in shown, where act() finds its numbers and a failed check its
            // text. One that was read only in part is not accepted, since what it lacks may just
            // not have been reached.
            shown = call("app_snapshot", R"("text": true, "limit": 200)");
            return shown.contains(words) && !shown.contains("Read in part");
        };
        // The shift binds tighter than the conditional, so only the failure carries the text.
        return test::Eventually(shows) ? testing::AssertionSuccess() : testing::AssertionFailure() << shown;
    }

    // Acts on the control that the last snapshot showed with these words after its number.
    std::string act(const std::string& control, std::string_view action, std::string_view value = "") {
        int number = 0;
        // With [7] button "Save" in the snapshot, the control button "Save" gives 7. The first
        // match wins. Numbers belong to the last snapshot, so comesToShow() has to run before this
        // whenever the window has changed.
        EXPECT_TRUE(RE2::PartialMatch(shown, R"(\[(\d+)\] )" + RE2::QuoteMeta(control), &number)) << shown;
        // The value goes into the JSON as it stands, so it must hold no quotes or backslashes.
        return call("app_act",
                    fmt::format(R"("element": {}, "action": "{}", "value": "{}")", number, action, value));
    }

    test::Display display;
    test::ScreenChat chat{screen::SystemPorts()};
    std::string shown;
};

TEST_F(RealApps, OneIsOpenedReadFilledAnsweredAndQuit) {
    EXPECT_THAT(chat.Call("list_apps", R"({"filter": "order"})"), HasSubstr("- Order Desk\n"));
    ASSERT_THAT(call("open_app"), StartsWith("Opened order desk. It is in front.\n"));
    ASSERT_TRUE(comesToShow(R"(text field "Name" = "" (focused))"));
    // The password's field has to be listed, but what stands in it must not be.
    EXPECT_THAT(shown, testing::AllOf(HasSubstr("password field \"Password\""), Not(HasSubstr("hunter2"))));
    EXPECT_THAT(chat.Call("list_apps", R"({"running": true})"), HasSubstr("- Order Desk (running)\n"));

    EXPECT_THAT(act("text field \"Name\"", "set", "Zoë Ångström 🧀"),
                HasSubstr(" to \"Zoë Ångström 🧀\"."));
    // Characters are counted, not bytes: the accented letters and the emoji are one each, which
    // makes 20.
    EXPECT_THAT(act("text area \"Notes\"", "type", "Crème brûlée 😀 für 2"), StartsWith("Typed 20 characters"));
    EXPECT_TRUE(comesToShow(R"(text area "Notes" = "Crème brûlée 😀 für 2")"));
    EXPECT_THAT(shown, HasSubstr(R"(text field "Name" = "Zoë Ångström 🧀")"));

    // The path is matched without regard to case or to the dots at the end of the item's name; the
    // answer gives the menu's own spelling.
    EXPECT_THAT(call("app_act", R"("menu": "order > send")"), StartsWith("Chose Order > Send… in Order Desk."));
    // The dialog has to be in the snapshot before act() can find the number of its button.
    ASSERT_TRUE(comesToShow("button \"Send\""));
    EXPECT_THAT(act("button \"Send\"", "press"), StartsWith("Pressed ["));
    EXPECT_TRUE(comesToShow("text = \"Sent\""));

    // Both answers are right, as the program may take longer to end than the tool waits. The next
    // line waits until it is gone.
    EXPECT_THAT(call("quit_app"), testing::AnyOf("Quit Order Desk.", HasSubstr("it may be busy")));
    EXPECT_TRUE(test::Eventually([&] { return call("app_snapshot").contains("is not running"); }));
}

TEST_F(RealApps, OneMadeWithGtk4IsReadAndWorked) {
    display.Start({.Arguments = {GTK4_PROGRAM}});
    const auto ask = [&](std::string_view tool, std::string_view more) {
        return chat.Call(tool, fmt::format(R"({{"app": "ticket", {}}})", more));
    };
    const auto comesToSay = [&](const std::string& words) {
        return test::Eventually([&] {
            shown = ask("app_snapshot", R"("text": true)");
            return shown.contains(words);
        });
    };
    ASSERT_TRUE(comesToSay("Nothing yet")) << shown;
    EXPECT_THAT(shown, Not(HasSubstr("Not open")));
    int field = 0;
    // The field is found by its kind alone, and its number is then used to fill it.
    ASSERT_TRUE(RE2::PartialMatch(shown, R"(\[(\d+)\] text field)", &field)) << shown;
    ask("app_act", fmt::format(R"("element": {}, "action": "set", "value": "Zoë")", field));
    // No action is given, and the button is pressed.
    ask("app_act", R"("name": "Reserve")");
    EXPECT_TRUE(comesToSay("Reserved for Zoë")) << shown;
    // It tells no place on the screen, and a wrong one must not be clicked.
    EXPECT_THAT(ask("app_click", R"("name": "Reserve")"), StartsWith("error: "));
}

TEST_F(RealApps, WhatIsToldOfACarelessOneIsTrue) {
    display.Start({.Arguments = {ODD_PROGRAM}});
    ASSERT_NE(display.WaitForWindow("Picture 1"), "");
    const auto ask = [&](std::string_view tool, std::string_view more) {
        // Every answer is kept in shown, so a failed check prints it and the checks after
        // comesToSay() read the very snapshot that satisfied it.
        return shown = chat.Call(tool, fmt::format(R"({{"app": "odd", {}}})", more));
    };
    const auto comesToSay = [&](const std::string& words) {
        return test::Eventually([&] { return ask("app_snapshot", R"("text": true)").contains(words); });
    };
    // Its labels belong to no field.
    ASSERT_TRUE(comesToSay("text field \"Town\"")) << shown;
    ask("app_act", R"("action": "set", "name": "First name", "value": "Zoë")");
    ask("app_act", R"("action": "set", "name": "Last name", "value": "Ångström")");
    EXPECT_TRUE(comesToSay("text field \"Last name\" = \"Ångström\"")) << shown;
    EXPECT_THAT(shown, HasSubstr("text field \"First name\" = \"Zoë\""));
    int popup = 0;
    // A pop-up and a text field are both called "Size", so the pop-up is addressed by its number.
    // The choice then shows in the text field.
    ASSERT_TRUE(RE2::PartialMatch(shown, R"(\[(\d+)\] pop-up "Size")", &popup)) << shown;
    ask("app_act", fmt::format(R"("element": {}, "action": "set", "value": "Huge")", popup));
    EXPECT_TRUE(comesToSay("text field \"Size\" = \"Huge\"")) << shown;

    ask("app_click", R"("name": "Town")");
    EXPECT_TRUE(comesToSay("text field \"Town\" = \"\" (focused)")) << shown;

    // What lies in these tells another place than it has, or calls itself a table.
    EXPECT_THAT(ask("app_click", R"("name": "Extra 9")"), HasSubstr("may be scrolled out of view"));
    ask("app_act", R"("name": "Extra 9", "action": "scroll_to")");
    ask("app_click", R"("name": "Extra 9")");
    EXPECT_TRUE(comesToSay("Pressed Extra 9")) << shown;
    ask("app_act", R"("name": "Tile")");
    EXPECT_TRUE(comesToSay("Pressed Tile")) << shown;

    // Only its title tells that a press has worked.
    EXPECT_THAT(ask("app_act", R"("name": "Forward")"), HasSubstr("is now called \"Picture 2\""));
    // Picking what is already chosen must answer the same and not take the choice back.
    for (int time = 1; time <= 2; time++)
        EXPECT_THAT(ask("app_act", R"("name": "Groceries", "action": "pick", "value": "Milk")"),
                    StartsWith("Chose \"Milk\""));
    // What stayed selected beside it would be deleted with it.
    ask("app_act", R"("name": "Groceries", "action": "pick", "value": "Bread")");
    EXPECT_TRUE(comesToSay("row \"Bread\" (selected)")) << shown;
    // The parenthesis opens the list of a row's states, so this says that Milk has none left,
    // selected or otherwise.
    EXPECT_THAT(shown, Not(HasSubstr("row \"Milk\" (")));
    EXPECT_THAT(ask("app_act", R"("name": "Town", "action": "key", "value": "x")"),
                StartsWith("Pressed x in ["));
    EXPECT_TRUE(comesToSay("text field \"Town\" = \"x\"")) << shown;

    // Its menu is filled anew each time it opens, and is closed again.
    EXPECT_THAT(ask("app_snapshot", R"("menu": "Late")"), HasSubstr("\"Opened 1\""));
    // The number in the item counts the openings, so each snapshot must open the menu exactly
    // once. The item chosen below, Opened 3, exists only from the third opening on.
    EXPECT_THAT(ask("app_snapshot", R"("menu": "Late")"), HasSubstr("\"Opened 2\""));
    ask("app_snapshot", R"("menu": "Empty")");
    EXPECT_THAT(ask("app_act", R"("menu": "Late > Opened 3")"), StartsWith("Chose Late > Opened 3"));
    EXPECT_TRUE(comesToSay("Chose Opened 3")) << shown;
    // These keys name no field. They reach Town, after the x from before, only if the menus have
    // closed and the focus is back where it was.
    chat.Call("computer_type", R"({"text": "yz"})");
    EXPECT_TRUE(comesToSay("text field \"Town\" = \"xyz\"")) << shown;
    EXPECT_THAT(shown, HasSubstr("text field \"Street\""));
    // Far beyond what a snapshot shows of it.
    ask("app_act", R"("name": "Notes", "action": "key", "value": "ctrl+end")");
    EXPECT_THAT(ask("app_act", R"("name": "Notes", "action": "type", "value": "!")"), HasSubstr("Now: ["));

    // The keys go by the row that has the focus, also where none can be selected.
    EXPECT_THAT(ask("app_act", R"("name": "Pepper", "action": "key", "value": "down")"),
                StartsWith("Pressed down in ["));
    EXPECT_TRUE(comesToSay("row \"Pepper\" (focused)")) << shown;
}

TEST_F(RealApps, TwoWindowsThatLookAlikeAreToldApart) {
    display.Start({.Arguments = {TWINS_PROGRAM}});
    display.Start({.Arguments = {FORM_PROGRAM}});
    const auto ask = [&](std::string_view tool, std::string_view more) {
        return shown = chat.Call(tool, fmt::format(R"({{"app": "twins", {}}})", more));
    };
    const auto comesToSay = [&](const std::string& words) {
        return test::Eventually([&] { return ask("app_snapshot", R"("all": true)").contains(words); });
    };
    // Each round adds the last letter of typed, so both pages grow from a to ab to abc. Taking
    // turns between the pages makes every step change windows, and a letter in the wrong one shows
    // at once.
    for (const std::string typed : {"a", "ab", "abc"})
        for (const std::string page : {"Left", "Right"}) {
            ASSERT_TRUE(comesToSay("text area \"" + page + "\"")) << shown;
            ASSERT_NE(display.WaitForWindow("Order form"), "");
            ask("app_act", fmt::format(R"("name": "{}", "action": "type", "value": "{}")", page, typed.back()));
            EXPECT_TRUE(comesToSay(fmt::format(R"(text area "{}" = "{}")", page, typed))) << shown;
        }

    // This only selects text, so Right must still read abc at the end.
    EXPECT_EQ(chat.Call("computer_key", R"({"key": "shift+home"})"),
              "Pressed shift+home in \"Untitled\" (Twins.py).");

    ASSERT_NE(display.WaitForWindow("Order form"), "");
    int window = 0;
    // Both windows have the same title, so the one to close is told by its content. A dot does not
    // match a line's end in RE2, so "Left" must stand on the line right after the window's own.
    ASSERT_TRUE(RE2::PartialMatch(shown, R"(Window \[(\d+)\] "Untitled".*\n.*"Left")", &window)) << shown;
    ask("app_act", fmt::format(R"("element": {}, "action": "close")", window));
    EXPECT_TRUE(test::Eventually([&] { return !ask("app_snapshot", R"("all": true)").contains("\"Left\""); }));
    EXPECT_THAT(shown, HasSubstr("text area \"Right\" = \"abc\""));
}

TEST_F(RealApps, AFrozenOneCostsATimeOutAndNotTheRun) {
    // Started directly and not through open_app, because the signals below need the process
    // number.
    const int pid = display.Start({.Arguments = {FORM_PROGRAM}}).Pid();
    ASSERT_TRUE(comesToShow("button \"Save\""));

    // A stopped process keeps its window but answers nothing, and no program can catch this
    // signal.
    kill(pid, SIGSTOP);
    base::Hold frozen([pid] { kill(pid, SIGCONT); });
    EXPECT_THAT(act("button \"Save\"", "press"), StartsWith("error: Order Desk does not answer"));
    // The list of windows comes from the display and not from the program, so it still works.
    EXPECT_THAT(chat.Call("list_windows"), HasSubstr("Order form"));

    // Release() sends the signal to go on. The snapshot after it must still show the old text, and
    // it also gives act() fresh numbers.
    frozen.Release();
    EXPECT_TRUE(comesToShow("text = \"Nothing yet\"")) << "a press that was refused must not happen later";
    EXPECT_THAT(act("button \"Save\"", "press"), StartsWith("Pressed ["));
    EXPECT_TRUE(comesToShow("text = \"Pressed Save\""));
}

}  // namespace
}  // namespace tools
