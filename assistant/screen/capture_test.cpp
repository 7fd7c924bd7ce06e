/*
 * Checks the sentences that come back when no usable picture can be had, on a simulated desktop
 * whose errors, picture and windows each test sets. Several tests change that desktop step by
 * step, so later expectations rest on what was set before them.
 */
#include "assistant/screen/capture.h"

#include "assistant/screen/test_controller.h"

namespace screen {
namespace {

using Capturing = ControlledDesktop;

TEST_F(Capturing, SaysWhyItIsNotAvailable) {
    desktop.CaptureError = base::Error("refused");
    EXPECT_THAT(Failure(Available(computer)),
                testing::EndsWith("Kovo Wenlo. The permission is on but macOS only picks it up at launch — "
                                  "restart the app"));
    desktop.Denied = {Ability::Capture};
    EXPECT_THAT(Failure(Capture(ctx, computer, 1)), HasSubstr("Audio Recording. Open System Settings"));
    // Capture is still denied here, yet the missing tool is what gets named, because Available
    // asks for it before it probes the permission.
    desktop.MissingTool = "the tool is missing";
    EXPECT_EQ(Failure(CaptureWindow(ctx, computer, 1)), "the tool is missing");
}

TEST_F(Capturing, NoPictureIsAFailure) {
    const int id = desktop.Start("Notes").AddWindow("Draft").Number;
    desktop.Picture = "";
    EXPECT_THAT(Failure(Capture(ctx, computer, 0)), StartsWith("the screenshot could not be read"));
    EXPECT_EQ(Failure(CaptureWindow(ctx, computer, id)),
              "that window could not be captured; it may have closed");

    desktop.CaptureError = base::Error("killed");
    EXPECT_EQ(Failure(Capture(ctx, computer, 0)), "killed");
    // This context is over from the start, so the error that read "killed" above now becomes the
    // timeout. The probe still succeeds, since Available does not use the caller's context.
    base::Context late(ctx, 0s);
    EXPECT_EQ(Failure(Capture(late, computer, 0)), "the screenshot timed out");
}

TEST_F(Capturing, AWindowMustBeListedAndLargeEnough) {
    EXPECT_EQ(Failure(CaptureWindow(ctx, computer, 0)), "no window id given");
    EXPECT_EQ(Failure(CaptureWindow(ctx, computer, 99)),
              "no window has id 99. No windows are currently listed.");

    auto& app = desktop.Start("Notes");
    for (int window = 0; window < 8; ++window) app.AddWindow("");
    // The ninth window, and one pixel short of the 80 needed. The list below then shows Strip,
    // seven untitled windows and the ellipsis.
    const int strip = app.AddWindow("Strip", {0, 0, 300, 79}).Number;
    EXPECT_THAT(Failure(CaptureWindow(ctx, computer, strip)), HasSubstr("captured only 300x79 pixels"));
    EXPECT_THAT(Failure(CaptureWindow(ctx, computer, 99)),
                testing::MatchesRegex(R"(no window has id 99. Available ids: [0-9]+ \(Notes\): Strip, )"
                                      R"(([0-9]+ \(Notes\), ){7}…\. Use list_windows for the full list\.)"));
}

}  // namespace
}  // namespace screen
