/*
 * Runs QuitApp on the desktop in memory, where OnQuit plays what an application does when asked:
 * open a sheet, retitle its window, or cancel the call.
 */
#include "assistant/screen/apps/test_desk.h"

namespace screen {
namespace {

using Quitting = test::Desk;

TEST_F(Quitting, AQuestionIsShownAndCanBeAnswered) {
    Notes.OnQuit = [&] {
        auto& sheet = Draft.Add({.Role = "AXSheet", .Title = "Save it?"});
        sheet.AddButton("Discard", [&] { Notes.Remove(); });
    };
    EXPECT_EQ(Read(QuitApp(Ctx, Chat, "notes")), R"(Notes has not quit: it is asking first. Answer with app_act.
Opened sheet [N] "Save it?" on "Draft":
[N] button "Discard")");
    EXPECT_THAT(Act({{.Name = "Discard"}}), testing::EndsWith("Notes has quit."));
    EXPECT_EQ(Read(QuitApp(Ctx, Chat, "mail")), "Quit Mail.");
    EXPECT_THAT(Told, testing::IsSupersetOf({"quit: asked Notes to quit", "quit: asked Mail to quit"}));
}

TEST_F(Quitting, NothingIsForced) {
    // A new title changes the state but opens no window, so the wait goes on to its limit.
    Notes.OnQuit = [&] { Draft.Title = "Saving…"; };
    EXPECT_EQ(
        Read(QuitApp(Ctx, Chat, "Notes")),
        "Notes is still running after 5 s; it may be busy, or asking something: app_snapshot shows what.");
    // Cancelling must come out as an error, not as the time-out text.
    Notes.OnQuit = [&] { Ctx.Cancel(); };
    EXPECT_EQ(Read(QuitApp(Ctx, Chat, "Notes")), "error: cancelled");
}

}  // namespace
}  // namespace screen
