/*
 * Tests the screenshot tool, and the list of windows, through a chat on a simulated desktop whose
 * displays, windows, pointer and picture the tests set. They check the numbers in the notes that
 * lead from picture to click, the choice between display and window, the stop by the person, and
 * the warning about where the picture goes.
 */
#include <fmt/format.h>
#include <gmock/gmock.h>

#include "assistant/tools/screen/test_chat.h"
#include "picture/picture.h"
#include "testing/screen/screen.h"

namespace tools {
namespace {

using testing::EndsWith;
using testing::HasSubstr;
using testing::StartsWith;

// Four bytes for each pixel, all 255. The cast makes the product run in size_t instead of int.
std::string blankPng(int width, int height) {
    return picture::EncodePng({width, height, std::vector<std::uint8_t>(std::size_t(width) * height * 4, 255)})
        .value();
}

class Looking : public testing::Test {
protected:
    // Declared before chat, which is built from its ports.
    test::Screen desktop;
    test::ScreenChat chat{desktop.Ports()};
};

TEST_F(Looking, APixelOfTheScreenshotIsAPointOfTheScreen) {
    desktop.Displays = {{0, 0, 320, 200}};
    // Twice as dense as the display in each direction, so the tool has to shrink it to 320x200 for
    // pixels and points to agree.
    desktop.Picture = blankPng(640, 400);
    std::string shown;
    // Takes the place of the chat's own screenshot tool, to get at the OnShot callback.
    chat.Tools.Register(
        NewScreenshotTool({.OnShot = [&](auto& png) { shown = png; }, .Control = chat.Control}));

    const auto shot = chat.Execute("screenshot").value();
    EXPECT_THAT(shot.Content, StartsWith("Captured the screen. Read image screenshot.jpg (jpeg, 320x200,"));
    EXPECT_THAT(shot.Content, HasSubstr(" This image is 320x200 and its pixel positions ARE the click"));
    EXPECT_EQ(picture::Measure(shot.Images.at(0).Bytes).value().Width, 320);
    // The callback must get the PNG as captured, not the smaller JPEG that the model is sent.
    EXPECT_EQ(shown, *desktop.Picture);
}

TEST_F(Looking, TheNoteLeadsFromThePictureToTheClick) {
    // One display for each kind of note: the first needs scaling only (2560 / 2000 = 1.28), the
    // second an offset only, the third both (3000 / 2000 = 1.5).
    desktop.Displays = {{0, 0, 2560, 64}, {-300, 0, 300, 200}, {2560, 10, 50, 3000}};
    EXPECT_THAT(chat.Call("screenshot"),
                EndsWith("to see. This image is 2000x50 but the screen is 2560x64: MULTIPLY every x and y read "
                         "off this image by 1.28 before passing it to computer_click or computer_move."));
    const auto left =
        "to see. This is display 2 (300x200), which sits at -300,0 in the screen coordinate space. "
        "ADD -300 to every x and 0 to every y";
    // A fraction is dropped, not rounded: 2.9 must mean display 2.
    EXPECT_THAT(chat.Call("screenshot", R"({"display": 2.9})"), HasSubstr(left));
    // Display 2 spans x from -300 up to 0, so with the pointer at -5,5 a call without a number
    // must choose it.
    desktop.Pointer = {-5, 5};
    EXPECT_THAT(chat.Call("screenshot"), HasSubstr(left));
    EXPECT_THAT(chat.Call("screenshot", R"({"display": 3})"),
                HasSubstr("by 1.5 first. This is display 3 (50x3000), which sits at 2560,10"));
}

TEST_F(Looking, OneWindow) {
    const int id = desktop.Start("Notes").AddWindow("Draft", {10, 10, 200, 100}).Number;
    // Gives a display as well, to show that the window wins. The doubled braces are how fmt writes
    // single ones.
    const auto arguments = fmt::format(R"({{"window": {}, "display": 2}})", id);
    EXPECT_THAT(chat.Call("screenshot", arguments),
                testing::AllOf(StartsWith(fmt::format("Captured window {} only. Read image window.png", id)),
                               HasSubstr("to see. Positions in THIS image are relative to the window")));
    const auto call = chat.Classify("screenshot", arguments);
    EXPECT_EQ(call.Summary, "capture the window \"Draft\" (Notes)");
    EXPECT_EQ(call.Warning, "That window alone is captured.");
    EXPECT_EQ(call.Scope, "windows of Notes");
    EXPECT_EQ(chat.Control->NotedWindows().size(), 1u);
    // The window is 200 points wide and the picture now 400 pixels, so the factor must be 200 /
    // 400 = 0.5.
    desktop.Picture = blankPng(400, 200);
    EXPECT_THAT(chat.Call("screenshot", arguments), HasSubstr("by 0.5 first. Positions in THIS image"));
}

TEST_F(Looking, TheListOfWindows) {
    EXPECT_EQ(chat.Call("list_windows"), "No windows are visible.");
    // The line break in the title must come out as a blank, or one window would take up two lines
    // of the list.
    const int draft = desktop.Start("Notes").AddWindow("A\ndraft", {10, 20, 300, 200}).Number;
    // With no title and no size, nothing but the id and the program's name may be printed.
    const int bare = desktop.Start("Clock").AddWindow("", {}).Number;
    EXPECT_EQ(
        chat.Call("list_windows"),
        fmt::format("2 window(s):\n- [id {}] Clock\n- [id {}] Notes: A draft (300x200 at 10,20)", bare, draft));
}

TEST_F(Looking, EndsWhenThePersonStopsIt) {
    chat.Control->Stop();
    for (const auto tool : {"screenshot", "list_windows"})
        EXPECT_THAT(chat.Call(tool), StartsWith("error: computer control was stopped by the user"));
    // The error alone would not prove it: the desktop must also have been asked to do nothing.
    EXPECT_THAT(desktop.Done(), testing::IsEmpty());
}

TEST_F(Looking, ThePersonIsToldWhereThePictureGoes) {
    EXPECT_THAT(chat.Classify("screenshot").Warning, EndsWith("including any other window on screen."));
    // Registered over the first tool, which has no cloud model, so the same chat shows both
    // warnings.
    chat.Tools.Register(NewScreenshotTool({.CloudModel = true, .ModelName = "far", .Control = chat.Control}));
    const auto call = chat.Classify("screenshot", R"({"display": 2})");
    EXPECT_EQ(call.Summary, "capture the display 2");
    EXPECT_THAT(call.Warning, EndsWith("SENT to far, off this machine."));
}

}  // namespace
}  // namespace tools
