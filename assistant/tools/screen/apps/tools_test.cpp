/*
 * Runs the app tools against a simulated desktop, from JSON arguments to the text that comes back.
 * The fixture puts the tools into a registry over one controller; a test then adds windows and
 * controls, calls a tool by its name and checks the card, the reply or, through Done, what was
 * really done on the desktop.
 */
#include "assistant/tools/screen/apps/tools.h"

#include <fmt/format.h>

#include "assistant/screen/apps/test_desk.h"
#include "assistant/tools/args/test_workspace.h"

namespace tools {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;
using testing::StartsWith;

class AppTools : public test::Desk {
protected:
    // Full scope keeps refusals out of the way; the test that wants one takes the scope back
    // itself. The members below are ready by now, as they are built before this body runs.
    AppTools() {
        control->SetScope(screen::ScopeFull);
        RegisterAppTools(registry, control);
        registry.Register(NewAppClickTool(control));
    }

    // A failed call comes back as text that starts with "error: ", so tests compare strings in
    // both cases.
    std::string Call(std::string_view tool, const std::string& arguments) {
        return workspace.Call(*registry.Get(tool), arguments);
    }

    std::shared_ptr<screen::Controller> control = std::make_shared<screen::Controller>(Computer);
    assistant::Registry registry;
    test::Workspace workspace;
};

// The cases show which argument wins. A number beats a name, a name beats a menu, and several
// steps beat a menu, while an empty list of steps counts as none. Setting a field leaves its value
// out of the card. Nothing was listed before, so numbers stay bare, as in [7].
TEST_F(AppTools, TheApprovalCardTellsWhatWillBeDone) {
    // Arguments holds what follows the app, so it is empty or starts with a comma.
    const struct {
        std::string Tool, Arguments, Summary;
    } cases[] = {
        {"app_snapshot", "", "read the controls in Notes"},
        {"quit_app", "", "quit Notes"},
        {"app_click", R"(,"element":4.7,"name":"OK")", "click [4] in Notes"},
        {"app_click", R"(,"element":"4")", "click [4] in Notes"},
        {"app_act", R"(,"element":7,"steps":[])", "press [7] in Notes"},
        {"app_act", R"(,"name":"Cancel","element":7)", "press [7] in Notes"},
        {"app_act", R"(,"menu":"File > Save","steps":[{},{}])", "run 2 steps in Notes"},
        {"app_act", R"(,"menu":"File > Save")", "choose File > Save in Notes"},
        {"app_act", R"(,"menu":"Help > About","action":"press","name":"Delete")", "press \"Delete\" in Notes"},
        {"app_act", R"(,"action":"key","value":"cmd+s")", "press cmd+s in Notes"},
        {"app_act", R"(,"action":"pick","value":"Large","name":"Size")", R"(pick "Large" in "Size" in Notes)"},
        {"app_act", R"(,"action":"set","value":"secret","name":"Password")", "set \"Password\" in Notes"},
        {"app_act", R"(,"action":"Close")", "Close in Notes"},
    };
    for (const auto& c : cases) {
        const auto card = workspace.Classify(*registry.Get(c.Tool), R"({"app":"Notes")" + c.Arguments + "}");
        EXPECT_EQ(card.Summary, c.Summary);
        EXPECT_EQ(card.Scope, "Notes");
        EXPECT_EQ(card.Risk, c.Tool == "app_snapshot" ? Risk::ReadOnly : Risk::Write) << c.Tool;
    }
}

// Here NumberOf gets the number first, so the driver knows the control and the card can say button
// "Send". In a run of steps the number stays and its meaning is put beside it.
TEST_F(AppTools, TheApprovalCardNamesWhatTheModelKnowsByItsNumber) {
    Draft.AddButton("Send");
    const int number = NumberOf("Send");
    const auto summary = [&](const char* tool, const std::string& arguments) {
        return workspace.Classify(*registry.Get(tool), R"({"app":"Notes",)" + arguments + "}").Summary;
    };
    const auto element = fmt::format(R"("element":{})", number);
    EXPECT_EQ(summary("app_click", element), R"(click button "Send" in Notes)");
    EXPECT_EQ(summary("app_act", element), R"(press button "Send" in Notes)");
    EXPECT_EQ(summary("app_act", R"("steps":[{"name":"To"},{)" + element + "}]"),
              fmt::format(R"(run 2 steps, where {} is button "Send", in Notes)", number));
}

TEST_F(AppTools, CallsOnOneApplicationShareALane) {
    const std::pair<std::string, std::string> cases[] = {
        {" Numbers.app ", "app:numbers"}, {"google-Chrome", "app:googlechrome"}, {"...", ""}, {" ", ""}};
    for (const auto* name : {"app_snapshot", "app_act", "quit_app"}) {
        // The cast to a reference throws when a tool has no lane, which fails the test.
        const auto& tool = dynamic_cast<const assistant::ConcurrencyLane&>(*registry.Get(name));
        for (const auto& [app, lane] : cases) EXPECT_EQ(tool.Lane({{"app", app}}), lane) << name;
    }
    EXPECT_FALSE(assistant::IsConcurrencySafe(registry.Get("app_click"), {}, {{"app", "Notes"}}));
}

// All cases write to the same field, each over the one before. A null value gives way to "text",
// but an empty value counts as given and clears the field. 9007199254740993 is 2^53 + 1, which a
// double can't hold, so it comes through unharmed only if it never becomes one.
TEST_F(AppTools, AValueOfAnyKindBecomesText) {
    auto& field = Draft.AddField("Title");
    const std::pair<std::string, std::string> cases[] = {
        {R"("value":true)", "1"},
        {R"("value":12.50)", "12.5"},
        {R"("value":1000000)", "1000000"},
        {R"("value":2e7)", "20000000"},
        {R"("value":9007199254740993)", "9007199254740993"},
        {R"("value":0.00001)", "0.00001"},
        {R"("value":null,"text":"hello")", "hello"},
        {R"("value":"","text":"hello")", ""},
    };
    for (const auto& [value, want] : cases) {
        Call("app_act", R"({"app":"Notes","name":"Title","action":"set",)" + value + "}");
        EXPECT_EQ(field.Text(), want) << value;
    }
}

TEST_F(AppTools, BadArgumentsPressNothing) {
    Draft.AddButton("Save");
    EXPECT_EQ(Call("app_act", R"({"name":"Save"})"), "error: app parameter is required");
    EXPECT_EQ(Call("quit_app", R"({"app":{}})"), "error: app must be a string");
    // The first step is good, yet it must not run either: the list is checked before anything is
    // pressed.
    EXPECT_EQ(Call("app_act", R"({"app":"Notes","steps":[{"name":"Save"},5]})"),
              "error: step 2 is not an object");
    EXPECT_EQ(Call("app_click", R"({"app":"Notes","name":" "})"),
              "error: give element (a number from app_snapshot) or name");
    // Cut to 32 bits, this would be the number of "Save" again and press it. It has to be refused
    // as unknown.
    const auto wrapsRound = (std::int64_t{1} << 32) + NumberOf("Save");
    EXPECT_THAT(Call("app_act", fmt::format(R"({{"app":"Notes","element":{}}})", wrapsRound)),
                StartsWith("error: there is no element"));
    // Checked once at the end, for all the calls above together.
    EXPECT_THAT(Done(), testing::IsEmpty());
}

TEST_F(AppTools, ASnapshotShowsWhatIsAskedFor) {
    Draft.AddText("Save often");
    Draft.AddButton("Save");
    Draft.AddButton("Save all");
    Draft.AddButton("Print");
    Notes.AddWindow("Plan");
    Notes.AddMenuItem({"File", "Close"});
    // Three of the four controls contain "save", whatever the case, and the limit of 2 leaves one
    // to count. The "*" adds the menu bar to the same reply.
    EXPECT_THAT(
        Read(Call("app_snapshot",
                  R"({"app":"Notes","window":"draft","text":true,"filter":"save","limit":2,"menu":"*"})")),
        testing::AllOf(HasSubstr("[N] text = \"Save often\"\n[N] button \"Save\"\n…and 1 more"),
                       HasSubstr("Menus: \"File\"")));
    // Without a window one of the two is read, and it isn't Draft, so Print appears only with all.
    EXPECT_THAT(Call("app_snapshot", R"({"app":"Notes"})"), Not(HasSubstr("Print")));
    EXPECT_THAT(Call("app_snapshot", R"({"app":"Notes","all":true})"), HasSubstr("Print"));
    control->SetScope(screen::ScopeNone);
    EXPECT_EQ(Call("app_snapshot", R"({"app":"Notes"})"), "error: computer control is off for this session");
}

// Clicks land in the middle of a frame: 10 + 20 / 2 gives 20 for OK, and 50 + 20 / 2 gives 60 for
// Help. The first call has element 0 and goes by name; the second has both, and the number wins.
// Notes is raised once for the two clicks.
TEST_F(AppTools, AClickGoesByNumberOrName) {
    Draft.AddButton("OK").Frame = screen::Rect{10, 10, 20, 20};
    Draft.AddButton("Help").Frame = screen::Rect{50, 10, 20, 20};
    EXPECT_EQ(Call("app_click", R"({"app":"Notes","element":0,"name":"ok"})"),
              "Clicked \"OK\" in Notes with the pointer. app_snapshot shows what changed.");
    Call("app_click", fmt::format(R"({{"app":"Notes","element":{},"name":"ok"}})", NumberOf("Help")));
    EXPECT_THAT(Done(), ElementsAre("raise Notes", "click left x1 20,20", "click left x1 60,20"));
}

TEST_F(AppTools, TheListOfApplicationsIsCutAndFiltered) {
    // 73 tools with Mail and Notes make 75, of which 15 are cut. After those two, 58 tools fit,
    // from 10 to 67. Starting at 10 keeps the order the same by text and by number.
    for (int i = 10; i < 83; i++) Desktop.Install(fmt::format("Tool {}", i));
    EXPECT_THAT(Call("list_apps", "{}"),
                testing::AllOf(StartsWith("60 application(s), 15 more not shown — use filter to narrow it:\n"
                                          "- Mail (running)\n- Notes (running)\n- Tool 10\n"),
                               testing::EndsWith("- Tool 67\n")));
    EXPECT_EQ(Call("list_apps", R"({"filter":"MAIL "})"), "1 application(s):\n- Mail (running)\n");
    EXPECT_EQ(Call("list_apps", R"({"filter":"Tool","running":true})"),
              "No installed application contains \"tool\". Call again without a filter to see them all.");
    // With these two gone nothing is running, and without a filter the reply must not speak of
    // one.
    Notes.Remove();
    Mail.Remove();
    EXPECT_EQ(Call("list_apps", R"({"running":true})"), "No applications could be listed.");
}

}  // namespace
}  // namespace tools
