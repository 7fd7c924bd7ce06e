/*
 * Pins the wording and order of what FormatSnapshot and NodeLine produce, down to blanks and line
 * ends. One test goes through single lines and one through a snapshot with many fields filled; the
 * others cover the limit and the filter.
 */
#include "assistant/screen/words/snapshot_text.h"

#include <gmock/gmock.h>

#include "assistant/screen/words/lines.h"
#include "assistant/screen/words/test_records.h"

namespace screen {
namespace {

using namespace sample;
using testing::HasSubstr;
using testing::Not;

TEST(SnapshotText, TheLineOfAControl) {
    auto password = With(Field(1, "Password", "secret"), &AXNode::Secure, true);
    password.Subrole = "AXSecureTextField";
    // The password field shows no value, and a value or context equal to the name is dropped,
    // though a checkbox named "1" still shows "on". The line break in "A\n[2] button" turns into a
    // blank, so a name can't start a numbered line of its own. The long value is cut after 80
    // characters, not bytes: 79 times "a", one "é", then "…". The last record leaves Enabled and
    // InView unset, hence "disabled" and "out of view".
    const std::pair<AXNode, std::string> cases[] = {
        {password, R"([1] password field "Password")"},
        {Field(1, "Ada", "Ada"), R"([1] text field "Ada")"},
        {Field(1, "Count", "1"), R"([1] text field "Count" = "1")"},
        {Field(1, "A\n[2] button", " \"x\"\n\n\x1b "), R"([1] text field "A [2] button" = "\"x\" \x1b")"},
        {Field(1, "", std::string(79, 'a') + "éé"), "[1] text field = \"" + std::string(79, 'a') + "é…\""},
        {Holding(Control(1, "AXCheckBox", "1"), "1"), R"([1] checkbox "1" = on)"},
        {Holding(Control(1, "AXRadioButton", ""), "2"), "[1] radio button = mixed"},
        {With(Button(1, "Pay"), &AXNode::Context, "Invoice 12"), R"([1] button "Pay" — Invoice 12)"},
        {With(Button(1, "Pay"), &AXNode::Context, "Pay"), R"([1] button "Pay")"},
        {{.ID = 1, .Role = "AXGroup", .Focused = true, .Selected = true},
         "[1] group (disabled, focused, selected, out of view)"},
    };
    for (const auto& [node, want] : cases) EXPECT_EQ(NodeLine(node), want);
}

TEST(SnapshotText, EverythingThatASnapshotCanHold) {
    // Some entries must leave no line: Scope names a window 99 that doesn't exist, the text
    // "Unlisted" sits in a plain window, and popover 4 is outside Scope. The focus is on 20, which
    // is no node here, and that must give a note.
    const AXSnapshot snapshot{
        .App = {.Name = "Notes"},
        .Front = true,
        .Windows = {{.ID = 1, .Title = "Draft", .Focused = true},
                    {.ID = 2, .Kind = "sheet", .Parent = 1, .Modal = true},
                    {.ID = 3, .Title = "Find", .Kind = "dialog", .Minimized = true},
                    {.ID = 4, .Kind = "popover"}},
        .Scope = {1, 99, 2},
        .Nodes = {With(Button(5, "Far"), &AXNode::InView, false), Label(6, "Unlisted"), Button(7, "Near"),
                  Label(8, "Save it?", 2)},
        .Focused = 20,
        .Menus = {"File", "Edit"},
        .MenuTitle = "\"File\"",
        .MenuItems = {{.ID = 9, .Title = "Save", .Shortcut = "⌘S", .Checked = true},
                      {.ID = 10, .Title = "Export", .Enabled = true, .Submenu = true}},
        .More = 70,
        .Partial = "the app was slow to answer",
    };
    // "Near" comes before "Far", although it stands later in Nodes, because it is in view.
    EXPECT_EQ(FormatSnapshot({}, snapshot), R"~(Notes (in front).
Window [1] "Draft" (focused):
[7] button "Near"
[5] button "Far" (out of view)
Sheet [2] (on "Draft", modal):
[8] text = "Save it?"
(70 more list rows not listed: choose one with app_act element=<its list> action=pick value=<its text>.)
Other windows: [3] "Find" (minimized) (read one with window=<number>).
(The keyboard focus is outside what is listed.)
Menus: "File", "Edit" (list one with menu="File"; choose with app_act menu="File > …").
Menu "File":
[9] "Save" ⌘S (checked, disabled)
[10] "Export" ▸
(Read in part: the app was slow to answer.)
Act with app_act element=<number>.)~");
    // With nothing but a name, the text ends after its first line: no menus and no hint to act.
    EXPECT_EQ(FormatSnapshot({}, {.App = {.Name = "Notes"}}),
              "Notes (behind other apps: acting here does not disturb the person). No windows open.");
}

TEST(SnapshotText, TheLimitCountsAcrossWindows) {
    auto snapshot = Notes({Button(3, "A"), Button(4, "B"), Button(5, "C", 2), Button(6, "D", 2)});
    snapshot.Windows.push_back({.ID = 2});
    snapshot.Scope.push_back(2);
    // Control 6 is cut by the limit but is in the snapshot, so no note about the focus may appear.
    snapshot.Focused = 6;
    // Both controls of the first window use up two of the three, which leaves one line for the
    // second.
    EXPECT_THAT(FormatSnapshot({.Limit = 3}, snapshot),
                testing::EndsWith("Window [2]:\n[5] button \"C\"\n"
                                  "…and 1 more (narrow with filter or window, or raise limit).\n"
                                  "Act with app_act element=<number>."));
    // Now there are 62 controls. A limit of -5 falls back to 60, so 2 are left over.
    snapshot.Nodes.resize(62, Button(7, "E"));
    EXPECT_THAT(FormatSnapshot({.Limit = -5}, snapshot), HasSubstr("…and 2 more"));
}

TEST(SnapshotText, TheFilterLooksAtNameValueRowAndKind) {
    const auto snapshot =
        Notes({Field(2, "Name", "Ada"), With(Button(3, "Pay"), &AXNode::Context, "Invoice"), Label(4, "Ada")});
    // "Act" has to follow at once, which shows that the static text "Ada" isn't listed even where
    // the filter would fit it.
    for (const auto* filter : {"NAME:", "ada", "text field"})
        EXPECT_THAT(FormatSnapshot({.Filter = filter}, snapshot),
                    HasSubstr(":\n[2] text field \"Name\" = \"Ada\"\nAct"));
    EXPECT_THAT(FormatSnapshot({.Filter = "invoice"}, snapshot), HasSubstr(":\n[3] button"));
    EXPECT_THAT(FormatSnapshot({.Filter = "ada", .Text = true}, snapshot), HasSubstr("[4] text = \"Ada\""));
    // Nothing is printed, so the hint to act must be missing too.
    EXPECT_THAT(FormatSnapshot({.Filter = "zebra"}, snapshot),
                testing::AllOf(HasSubstr("\"Draft\": nothing in it fits the filter \"zebra\"."),
                               Not(HasSubstr("Act with"))));
}

}  // namespace
}  // namespace screen
