/*
 * Runs Permissions against a desktop in memory whose denied abilities can be changed between
 * calls. The tests cover how long a probe is kept, what the system is asked to do and in which
 * order, and what is said where no settings pane exists.
 */
#include "assistant/screen/test_controller.h"

namespace screen {
namespace {

using Permitting = ControlledDesktop;

TEST_F(Permitting, AProbeIsKeptForAWhile) {
    Permissions kept(computer.Probes, 1h), fresh(computer.Probes, 0s);
    EXPECT_TRUE(kept.List(ctx).at(1).Granted());
    EXPECT_TRUE(fresh.List(ctx).at(1).Granted());
    // Only the copy that keeps nothing notices this at once; the other holds its answer for an
    // hour, until Forget.
    desktop.Denied = {Ability::ReadControls};
    EXPECT_TRUE(kept.List(ctx).at(1).Granted());
    EXPECT_FALSE(fresh.List(ctx).at(1).Granted());
    kept.Forget();
    EXPECT_FALSE(kept.List(ctx).at(1).Granted());
}

TEST_F(Permitting, TheSystemIsAskedOnlyForWhatIsMissing) {
    Permissions permissions(computer.Probes, 1h);
    desktop.Denied = {Ability::ReadControls};
    // The blank inside the quotes shows that the error repeats the id as given, although the
    // search trims it.
    EXPECT_EQ(Failure(permissions.Open(ctx, " camera")), R"(this computer has no permission " camera")");
    ASSERT_TRUE(permissions.Open(ctx, "screen-recording"));
    ASSERT_TRUE(permissions.Open(ctx, " accessibility "));
    // Capture was granted, so no request for it is listed; controls were denied, so their request
    // comes before their pane.
    EXPECT_THAT(desktop.Done(), ElementsAre("try capture", HasSubstr("Privacy_ScreenCapture"),
                                            "request controls", HasSubstr("Privacy_Accessibility")));
    desktop.Denied = {};
    // The hour is not over, yet the change is seen, because Open forgot the earlier probe.
    EXPECT_TRUE(permissions.List(ctx).at(1).Granted());
}

TEST_F(Permitting, WithoutASwitchTheObstacleIsNamed) {
    desktop.System = System::Linux;
    desktop.Denied = {Ability::PostInput};
    desktop.Obstacle = "It needs an X11 session.";
    Computer elsewhere(desktop.Ports());
    EXPECT_EQ(Failure(elsewhere.Permissions.Open(ctx, "screen-recording")), "");
    EXPECT_EQ(Failure(elsewhere.Permissions.Open(ctx, "accessibility")),
              "Accessibility has no settings to open here: It needs an X11 session.");
}

}  // namespace
}  // namespace screen
