/*
 * Runs the screen tools by name against a simulated desktop and compares three things: what the
 * model reads, what the person is shown and what the desktop did. Apps and windows are set up on
 * the desktop, while calls go through a chat of full scope that is built on the desktop's ports.
 * The desktop's record of actions is the evidence: an approved action must be its last entry, and
 * the tests of refusals expect it to be empty.
 */
#include <fmt/format.h>
#include <gmock/gmock.h>
#include <re2/re2.h>

#include "assistant/secrets.h"
#include "assistant/tools/screen/test_chat.h"
#include "config/version.h"
#include "testing/screen/screen.h"

namespace tools {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::StartsWith;

class ComputerTools : public testing::Test {
protected:
    // Declared before chat, which is built from its ports: members are made in this order and
    // destroyed in reverse.
    test::Screen desktop;
    test::ScreenChat chat{desktop.Ports()};
};

TEST_F(ComputerTools, AreOfferedAsFarAsTheScopeAllows) {
    // Two tools for looking, eight that need full scope, the four of RegisterAppTools and
    // app_click make 15. Even those that only look must require approval when they get no
    // arguments.
    EXPECT_EQ(chat.Tools.Names().size(), 15u);
    for (const auto& name : chat.Tools.Names())
        EXPECT_TRUE(assistant::ToolRequiresApproval(*chat.Tools.Get(name), {})) << name;

    // The scope counts at registration, so new registries are filled here; the chat's own was
    // filled under full scope. The eight tools of full scope drop out and seven remain. Names come
    // in alphabetical order: screenshot is registered first but listed last.
    chat.Control->SetScope(screen::ScopeScreen);
    assistant::Registry looking, blind;
    RegisterScreenTools(looking, {.VisionModel = true, .Control = chat.Control});
    RegisterScreenTools(blind, {.Control = chat.Control});
    EXPECT_THAT(looking.Names(), ElementsAre("app_act", "app_click", "app_snapshot", "list_apps",
                                             "list_windows", "quit_app", "screenshot"));
    EXPECT_THAT(blind.Names(), IsEmpty());

    chat.Control->SetScope(screen::ScopeFull);
    // Four app tools and open_app remain. app_click is missing despite the full scope, because it
    // is registered only where captures work.
    assistant::Registry reading;  // under Wayland
    RegisterScreenTools(reading, {.VisionModel = true, .Captures = false, .Control = chat.Control});
    EXPECT_THAT(reading.Names(), ElementsAre("app_act", "app_snapshot", "list_apps", "open_app", "quit_app"));
}

TEST_F(ComputerTools, DoWhatThePersonApproved) {
    // Summary is what the person sees before the call, done what the desktop records and answer
    // what the model reads. The arguments are loose on purpose: 1.9 is cut to 1, the text "2"
    // counts as a number, and "Right" is shown as written but carried out as right. The typed text
    // has 7 characters, counting the leading space and the line break, though its é takes two
    // bytes.
    const struct {
        std::string_view tool, arguments, summary, done, answer;
    } cases[] = {
        {"computer_move", R"({"x": 1.9, "y": 2})", "move the pointer to 1,2", "move 1,2",
         "Pointer moved to 1,2."},
        {"computer_click", R"({"x": 5, "y": 6, "button": "Right", "count": 2})", "Right click at 5,6",
         "click right x2 5,6", "Clicked at 5,6. Take a screenshot to see the result."},
        {"computer_click", R"({"x": 0, "y": 0, "count": "2"})", "left click at 0,0", "click left x2 0,0",
         "Clicked at 0,0. Take a screenshot to see the result."},
        {"computer_drag", R"({"from_x": 1, "from_y": 2, "to_x": 3, "to_y": 4})", "drag 1,2 to 3,4",
         "drag left 1,2 3,4", "Dragged 1,2 to 3,4."},
        {"computer_scroll", R"({"dy": 3})", "scroll 0,3", "scroll 0,3", "Scrolled 0,3."},
        {"computer_type", R"({"text": " héllo\n"})", R"(type " héllo\n")", "type  héllo\n",
         "Typed 7 characters."},
        {"computer_key", R"({"key": "cmd+s"})", "press cmd+s", "key cmd+s", "Pressed cmd+s."},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(chat.Classify(c.tool, c.arguments).Summary, c.summary);
        EXPECT_EQ(chat.Call(c.tool, c.arguments), c.answer);
        EXPECT_EQ(desktop.Done().back(), c.done);
    }
    // The format pads an empty string with é to 61 characters; the summary keeps 60 and ends in an
    // ellipsis. As each é is two bytes, a cut that counted bytes would fail here.
    EXPECT_EQ(chat.Classify("computer_type", fmt::format(R"({{"text": "{:é<61}"}})", "")).Summary,
              fmt::format(R"(type "{:é<60}…")", ""));
}

TEST_F(ComputerTools, NoPasswordIsShownOrKept) {
    auto& notes = desktop.Start("Notes");
    notes.AddWindow("Draft").AddField("Subject");
    auto& bank = desktop.Start("Bank");
    auto& signIn = bank.AddWindow("Sign in");
    signIn.AddField("User");
    signIn.Add({.Role = "AXTextField", .Title = "Geheimzahl", .Value = "", .Subrole = "AXSecureTextField"});
    const auto listed = chat.Call("app_snapshot", R"({"app": "Bank"})");
    // The snapshot gives elements their numbers, so the password field's number is read from the
    // listing and not assumed.
    int number = 0;
    ASSERT_TRUE(RE2::PartialMatch(listed, R"(\[(\d+)\] password field)", &number)) << listed;

    // True when the password is in neither the summary nor the arguments that are kept. It also
    // expects the arguments on the card to equal the kept ones, so that what the person sees and
    // what is stored cannot drift apart.
    const auto isHidden = [&](const std::string& tool, const std::string& arguments) {
        const auto card = chat.Classify(tool, arguments);
        const auto& holder = dynamic_cast<const assistant::HoldsSecrets&>(*chat.Tools.Get(tool));
        const auto kept = holder.WithoutSecrets(test::Args(arguments));
        EXPECT_EQ(card.Shown, kept);
        return !(card.Summary + json::Write(kept)).contains("hunter2");
    };
    // Text typed into Bank without naming a field is hidden, since its window has a password
    // field; naming User is enough to show it. A key press is not treated as text. The last case
    // hides by the field's name alone, as Notes has no field called Password.
    const struct {
        std::string App, Step;
        bool Hidden;
    } cases[] = {
        {"Bank", fmt::format(R"("element": {}, "action": "set", "value": "hunter2")", number), true},
        {"Bank", R"("name": "Geheimzahl", "action": "fill", "text": "hunter2")", true},
        {"Bank", R"("action": "type", "value": "hunter2")", true},
        {"Bank", R"("name": "User", "action": "set", "value": "hunter2")", false},
        {"Bank", R"("action": "key", "value": "hunter2")", false},
        {"Notes", R"("name": "Subject", "action": "type", "value": "hunter2")", false},
        {"Notes", R"("action": "type", "value": "hunter2")", false},
        {"Notes", R"("name": "Password", "action": "set", "value": "hunter2")", true},  // yet to open
    };
    for (const auto& c : cases) {
        EXPECT_EQ(isHidden("app_act", fmt::format(R"({{"app": "{}", {}}})", c.App, c.Step)), c.Hidden)
            << c.Step;
        // The same step comes second here, after a harmless one, so a search that stopped at the
        // first step would let the password through. The tripled braces yield one literal pair
        // around the step.
        const auto steps =
            fmt::format(R"({{"app": "{}", "steps": [{{"name": "OK"}}, {{{}}}]}})", c.App, c.Step);
        EXPECT_EQ(isHidden("app_act", steps), c.Hidden) << steps;
    }
    // computer_type names no app, so the control's current target decides. The title in the text
    // makes the arguments of the two calls differ, so neither can be answered with what was found
    // for the other.
    for (const auto& [app, hidden] : {std::pair(&bank, true), std::pair(&notes, false)}) {
        chat.Control->SetTarget(app->Title, app->PID);
        EXPECT_EQ(isHidden("computer_type", fmt::format(R"({{"text": "hunter2 {}"}})", app->Title)), hidden);
    }
    // Judging a call must not carry it out: nothing was typed or set, and the record holds only
    // entries that begin with "switch on".
    EXPECT_THAT(desktop.Done(), testing::Each(StartsWith("switch on")));
}

TEST_F(ComputerTools, LookForPasswordsOnceForACall) {
    auto& bank = desktop.Start("Bank");
    auto& window = bank.AddWindow("Accounts");
    window.AddField("Search");
    chat.Control->SetTarget(bank.Title, bank.PID);
    // The password field appears after the card was first shown. Until the call has run, the card
    // must stay as the person saw it; once it has run, the same arguments are judged afresh and
    // the text is hidden.
    for (const auto& [tool, arguments] :
         {std::pair("app_act", R"({"app": "Bank", "action": "type", "value": "4711"})"),
          std::pair("computer_type", R"({"text": "4711"})")}) {
        const auto shown = [&] { return json::Write(chat.Classify(tool, arguments).Shown); };
        EXPECT_THAT(shown(), HasSubstr("4711"));
        auto& pin = window.Add({.Role = "AXTextField", .Title = "PIN", .Subrole = "AXSecureTextField"});
        EXPECT_THAT(shown(), HasSubstr("4711"));
        chat.Call(tool, arguments);
        EXPECT_THAT(shown(), testing::Not(HasSubstr("4711"))) << "the next call alike";
        // Makes the field an ordinary one again, so that the second tool also starts with no
        // password field in the window.
        pin.Subrole = "";
    }
}

TEST_F(ComputerTools, RefuseWithoutTouchingAnything) {
    // A missing coordinate that was replaced by -1 would pass the check of the screen's bounds
    // here, so it must be refused as missing.
    desktop.Displays.push_back({-800, -600, 800, 600});  // -1,-1 is a place here
    // 4294967301 is 2^32 + 5 and would wrap to 5, a valid place, in 32 bits; ScreenInt clamps it
    // to 1000000000, which is outside. A y of "five" counts as missing. The empty error in the
    // last case accepts any wording after "error: ".
    const struct {
        std::string_view tool, arguments, error;
    } cases[] = {
        {"computer_click", "{}", "x parameter is required"},
        {"computer_move", R"({"x": -1, "y": "five"})", "y parameter is required"},
        {"computer_drag", R"({"from_x": 1, "from_y": 2, "to_x": 3})", "to_y parameter is required"},
        {"computer_click", R"({"x": 4294967301, "y": 5})", "1000000000,5 is outside the screen"},
        {"computer_type", R"({"text": {}})", "text must be a string"},
        {"open_app", R"({"app": " "})", "give an app name or a url"},
        {"open_app", R"({"app": "http://a", "url": "http://b"})", "give either app or url, not both"},
        {"open_app", R"({"app": " Google Chrome.app"})", "Google Chrome.app is a web browser"},
        {"open_app", R"({"app": "Firefox Developer Edition"})", "Firefox Developer Edition is a web browser"},
        {"open_app", R"({"url": "file:///etc/passwd"})", "only http and https addresses can be opened"},
        {"open_app", R"({"url": "http://192.168.1.1/"})", ""},
    };
    for (const auto& c : cases)
        EXPECT_THAT(chat.Call(c.tool, c.arguments), StartsWith(fmt::format("error: {}", c.error)));
    EXPECT_THAT(desktop.Done(), IsEmpty());
}

TEST_F(ComputerTools, AClickTellsThatItFollowedTheWindow) {
    auto& window = desktop.Start("Notes").AddWindow("", {0, 0, 600, 400});
    ASSERT_TRUE(chat.Execute("screenshot"));
    // The window moves 100 to the right after the screenshot. The point 500,300 lay inside its 600
    // by 400 frame, so the click is shifted by the same 100 to 600,300.
    window.Frame->X = 100;
    EXPECT_EQ(chat.Call("computer_click", R"({"x": 500, "y": 300})"),
              "Clicked at 500,300. The Notes window had moved since your screenshot, so the click went to the "
              "same place in it, 600,300. Take a screenshot to see the result.");
}

TEST_F(ComputerTools, OpenAndRaise) {
    // The function fills an app with its window, so that open_app has a button to list in its
    // answer.
    for (const auto name : {"Arcade Studio", "Operator"})
        desktop.Install(name, [](test::Control& app) { app.AddWindow("Start").AddButton("Play"); });
    EXPECT_THAT(
        chat.Call("open_app", R"({"app": "Operator"})"),
        testing::AllOf(StartsWith("Opened Operator. It is in front.\n"), HasSubstr(R"(button "Play")")));
    EXPECT_THAT(chat.Call("open_app", R"({"app": "Arcade Studio", "background": true})"),
                StartsWith("Opened Arcade Studio. It is behind the person's windows; work it with app_act.\n"));
    EXPECT_EQ(chat.Call("raise_window", R"({"app": "Arcade"})"),
              "Brought Arcade to the front. Screenshot to see it.");
    EXPECT_EQ(desktop.Done().back(), "raise Arcade Studio");
    // From here on Operator does not get to the front when it is opened, and the answer must say
    // so instead of repeating that it is in front.
    desktop.KeepFront();
    EXPECT_THAT(chat.Call("open_app", R"({"app": "Operator"})"),
                StartsWith("Opened Operator. It has not come to the front"));
}

TEST_F(ComputerTools, TheModelLearnsWhichBrowserHasTheAddress) {
    // The address is given as app, not url, and with its scheme in capitals; it must still be
    // taken for an address.
    constexpr auto arguments = R"({"app": "HTTP://127.0.0.1:1/"})";
    EXPECT_THAT(chat.Call("open_app", arguments), HasSubstr("in the person's own browser"));
    // Navigate reports success without doing anything. Its presence is enough to turn the same
    // call to the built-in browser.
    chat.Control->SetEmbeddedBrowsing({.Navigate = [](auto&, auto&) { return base::Result<>(); }});
    EXPECT_THAT(chat.Call("open_app", arguments), HasSubstr("in the built-in browser. Work in it"));
}

TEST_F(ComputerTools, CannotApproveTheirOwnCalls) {
    auto& notes = desktop.Start("Notes");
    notes.AddWindow("Draft", {900, 0, 400, 400});
    auto& own = desktop.Start("Kovo Wenlo");
    own.AddWindow("Chat").Add({.Role = "AXButton", .Title = "Allow", .Frame = screen::Rect{10, 10, 80, 40}});
    // The Allow button covers 10 to 90 across and 10 to 50 down, so 20,20 is on it, while 950,20
    // is in Notes. A drag is refused whether it starts or ends on the chat's window. Typing and
    // keys name no place and are refused too.
    const std::pair<std::string_view, std::string_view> calls[] = {
        {"computer_click", R"({"x": 20, "y": 20})"},
        {"computer_drag", R"({"from_x": 20, "from_y": 20, "to_x": 950, "to_y": 20})"},
        {"computer_drag", R"({"from_x": 950, "from_y": 20, "to_x": 20, "to_y": 20})"},
        {"computer_type", R"({"text": "yes\n"})"},
        {"computer_key", R"({"key": "enter"})"},
        {"app_click", R"({"app": "kovo", "name": "Allow"})"},
    };
    constexpr auto refusal = "error: Kovo Wenlo is where the person talks to you";
    for (const auto& [tool, arguments] : calls)
        EXPECT_THAT(chat.Call(tool, arguments), StartsWith(refusal)) << tool;

    // Notes is in front now but begins at 900, so 20,20 is still on the chat's window: a click is
    // judged by what lies under the point.
    desktop.PutInFront(notes);
    EXPECT_THAT(chat.Call("computer_click", R"({"x": 20, "y": 20})"), StartsWith(refusal));
    EXPECT_THAT(desktop.Done(), IsEmpty());
}

TEST_F(ComputerTools, NameTheKeysOfThisSystem) {
    desktop.System = screen::System::Linux;
    // Only a chat made after the change speaks of Linux; the fixture's chat keeps the keys it was
    // made with.
    test::ScreenChat elsewhere(desktop.Ports());
    for (const auto name : {"computer_key", "app_act"}) {
        EXPECT_THAT(chat.Tools.Get(name)->Description(), HasSubstr("cmd+s"));
        EXPECT_THAT(elsewhere.Tools.Get(name)->Description(), testing::Not(HasSubstr("cmd+")));
    }
}

TEST_F(ComputerTools, NameTheMacsProgramsOnlyOnAMac) {
    // Goes by the machine that runs the test, not by the simulated desktop's System.
    if (config::RunningSystem == "darwin") return;
    for (const auto& name : chat.Tools.Names()) {
        const auto offered = json::Write(chat.Tools.Get(name)->Schema());
        for (const auto* program : {"TextEdit", "Finder", "Safari", "System Settings"})
            EXPECT_THAT(offered, testing::Not(HasSubstr(program))) << name;
    }
}

}  // namespace
}  // namespace tools
