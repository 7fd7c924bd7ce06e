#include "assistant/screen/aim.h"

#include "assistant/screen/test_controller.h"

namespace screen {
namespace {

class Aiming : public ControlledDesktop {
protected:
    Aiming() { control.NoteScreen(); }

    // The note, or the refusal.
    std::string click(Point at) {
        const auto note = ClickAimed(ctx, control, at, Button::Left, 1);
        return note ? *note : Failure(note);
    }

    test::Control& window = desktop.Start("Notes").AddWindow("Draft", {100, 100, 400, 300});
};

TEST_F(Aiming, FollowsAWindowThatMoved) {
    EXPECT_EQ(click({150, 160}), "");
    window.Frame = {200, 150, 400, 300};
    EXPECT_EQ(
        click({150, 160}),
        "The Notes (Draft) window had moved since your screenshot, so the click went to the same place in "
        "it, 250,210.");
    EXPECT_EQ(click({500, 160}), "") << "just beside it";
    EXPECT_THAT(DragAimed(ctx, control, {10, 10}, {100, 100}).value(), StartsWith("The Notes (Draft) window"));
    EXPECT_THAT(desktop.Done(), ElementsAre("click left x1 150,160", "click left x1 250,210",
                                            "click left x1 500,160", "drag left 10,10 200,150"));
}

TEST_F(Aiming, RefusesWhatTheModelHasNotSeen) {
    auto& cover = desktop.Start("Mail").AddWindow("Inbox", {0, 0, 200, 200});
    EXPECT_EQ(click({150, 160}),
              "150,160 in Notes (Draft) is now covered by Mail; nothing was clicked. Bring Notes forward "
              "(raise_window) or take a new screenshot");
    cover.Remove();
    window.Frame->Width = 500;
    EXPECT_THAT(
        click({150, 160}),
        StartsWith("the Notes (Draft) window was resized since your screenshot (400x300, now 500x300)"));
    window.Minimized = true;
    EXPECT_THAT(click({150, 160}),
                StartsWith("the Notes (Draft) window under 150,160 in your last screenshot is gone"));
    EXPECT_THAT(desktop.Done(), IsEmpty());
}

TEST_F(Aiming, TakesThePointAsItIsWhenItKnowsNoBetter) {
    Controller forgetful(computer, {.LayoutLife = 0s});
    forgetful.SetScope(ScopeFull);
    forgetful.NoteScreen();
    window.Frame->X = 700;
    EXPECT_EQ(ClickAimed(ctx, forgetful, {150, 160}, Button::Left, 1).value(), "");

    desktop.WindowsError = base::Error("the window list could not be read");
    control.NoteScreen();
    EXPECT_EQ(click({150, 160}), "");
    desktop.WindowsError.reset();
    EXPECT_THAT(click({150, 160}), HasSubstr("750,160")) << "the last good layout was kept";
}

TEST_F(Aiming, OurOwnWindowStepsAside) {
    auto& own = desktop.Start("Kovo Wenlo");
    own.AddWindow("Chat");
    control.SetScope(ScopeScreen);
    EXPECT_EQ(click({150, 160}), "this session may not control the computer");
    control.SetScope(ScopeFull);
    EXPECT_EQ(click({150, 160}), "");
    EXPECT_THAT(desktop.Done(), ElementsAre("raise Notes", "click left x1 150,160"));

    desktop.PutInFront(own);
    desktop.KeepFront();
    EXPECT_THAT(click({150, 160}), StartsWith("Kovo Wenlo covers 150,160 and Notes did not come forward"));
}

}  // namespace
}  // namespace screen
