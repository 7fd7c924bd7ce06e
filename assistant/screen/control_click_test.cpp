/*
 * Clicks one Save button on a simulated desktop and checks where the pointer went and what was
 * told or refused. The button spans 100,100 to 180,140, and the expected coordinates follow from
 * that frame.
 */
#include "assistant/screen/control_click.h"

#include "assistant/screen/test_controller.h"

namespace screen {
namespace {

class ControlClick : public ControlledDesktop {
protected:
    test::Control& window = desktop.Start("Notes").AddWindow("Draft");
    test::Control& save = window.Add({.Role = "AXButton", .Title = "Save", .Frame = Rect{100, 100, 80, 40}});
};

TEST_F(ControlClick, BringsTheApplicationForwardAndClicksTheMiddle) {
    // Mail is started last, so Notes has to be raised before its button can be clicked.
    desktop.Start("Mail").AddWindow("Inbox");
    EXPECT_EQ(ClickElement(ctx, control, "Notes", "save").value().Label, "Save");
    EXPECT_THAT(desktop.Done(), testing::IsSupersetOf({"raise Notes", "click left x1 140,120"}));
    EXPECT_THAT(told, ElementsAre("click: left click x1 at 140,120", R"(click: clicked "Save" in Notes)"));
    EXPECT_EQ(control.Target().Name, "Notes");
}

TEST_F(ControlClick, ByNumberAndPastATooltip) {
    const auto snapshot = computer.Driver.Snapshot(ctx, computer.Driver.Resolve("Notes").value(), {}).value();
    // The tooltip spans 135 to 145 across and 115 to 125 down, which hides the centre at 140,120.
    // The next aim point, a quarter of the width in, is 120,120 and free.
    window.Add({.Role = "AXHelpTag", .Title = "Saves it", .Frame = Rect{135, 115, 10, 10}});
    ASSERT_EQ(Failure(ClickNumbered(ctx, control, "Notes", snapshot.Nodes.at(0).ID)), "");
    EXPECT_EQ(desktop.Done().back(), "click left x1 120,120");
}

TEST_F(ControlClick, NamesWhatCoversIt) {
    // The group lies over all five aim points, so no look succeeds and the cover is named once the
    // time to settle has passed.
    window.Add({.Role = "AXGroup", .Title = "Offer", .Frame = Rect{0, 0, 400, 400}});
    EXPECT_EQ(Failure(ClickElement(ctx, control, "Notes", "Save")),
              R"("Save" in Notes is covered by "Offer" (Group); nothing was clicked. )"
              "Close or move what covers it, or raise Notes, and try again");
    EXPECT_THAT(told, IsEmpty());
}

TEST_F(ControlClick, ATwinInAnotherProgramIsNotIt) {
    // Role, label and frame are the same as in Notes, so only the process id can tell the two
    // buttons apart.
    desktop.Start("Mail").AddWindow("Inbox").Add({.Role = "AXButton", .Title = "Save", .Frame = save.Frame});
    desktop.KeepFront();
    EXPECT_THAT(Failure(ClickElement(ctx, control, "Notes", "Save")),
                HasSubstr(R"(covered by "Save" (Button))"));
}

}  // namespace
}  // namespace screen
