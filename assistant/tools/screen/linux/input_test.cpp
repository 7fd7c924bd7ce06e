// The pointer, the keyboard and the pictures of a real display, through the tools.
#include <fmt/format.h>
#include <gmock/gmock.h>

#include <future>

#include "assistant/screen/system/system.h"
#include "assistant/tools/screen/test_chat.h"
#include "base/text.h"
#include "picture/picture.h"
#include "testing/display/display.h"
#include "testing/display/person.h"
#include "testing/server.h"

namespace tools {
namespace {

using screen::Point;
using testing::HasSubstr;
using testing::StartsWith;

// The middle of what is red; none when nothing is.
std::optional<Point> redSpot(const assistant::ToolResult& shot) {
    // The result must hold a picture: at(0) throws when there is none. Callers poll this while the
    // window is still being painted, so a picture without red is an ordinary answer and not a
    // failure.
    const auto image = picture::Decode(shot.Images.at(0).Bytes).value();
    double x = 0, y = 0, count = 0;
    for (int at = 0; at < image.Width * image.Height; ++at) {
        const auto* pixel = &image.Pixels[std::size_t(at) * 4];
        // Four bytes make a pixel, and the fourth is not looked at. Only a strong red counts, so
        // white, with 255 in all three colours, drops out by its green.
        if (pixel[0] < 200 || pixel[1] > 60 || pixel[2] > 60) continue;
        x += at % image.Width;
        y += at / image.Width;
        ++count;
    }
    if (count == 0) return std::nullopt;
    // The half makes the cut to int round to the nearest pixel: red in columns 10 to 13 has the
    // mean 11.5 and gives 12. Two separate red areas would give a point between them.
    return Point{int(x / count + 0.5), int(y / count + 0.5)};
}

// Doubled braces are how fmt writes a single one: Point{3, 4} becomes {"x": 3, "y": 4}, the whole
// arguments of a click or a move.
std::string at(Point point) { return fmt::format(R"({{"x": {}, "y": {}}})", point.X, point.Y); }

// The real keyboard, with a place for the person to come between two keys.
class watchedKeyboard : public screen::InputPort {
public:
    explicit watchedKeyboard(std::shared_ptr<InputPort> real) : real(std::move(real)) {}

    base::Result<> Move(Point to) override { return real->Move(to); }
    base::Result<> Click(Point to, screen::Button button, int count) override {
        return real->Click(to, button, count);
    }
    base::Result<> Drag(Point from, Point to, screen::Button button) override {
        return real->Drag(from, to, button);
    }
    base::Result<> Scroll(int dx, int dy) override { return real->Scroll(dx, dy); }
    base::Result<> Press(const screen::Chord& chord) override { return real->Press(chord); }
    // The hook runs on the typing thread, inside one call. What follows the mark is therefore
    // still typed after the person has come, and the tools can stop only before their next call to
    // Type.
    base::Result<> Type(std::string_view words) override {
        const auto parts = text::Cut(words, "!");
        if (!parts || !AtExclamation) return real->Type(words);
        TRY(real->Type(std::string(parts->first) + "!"));
        AtExclamation();
        return real->Type(parts->second);
    }

    // While this is empty, words pass through uncut. A test sets it before it types and may
    // replace it between two calls.
    std::function<void()> AtExclamation;

private:
    const std::shared_ptr<InputPort> real;
};

class RealInput : public testing::Test {
protected:
    // The window can exist before it has the focus or has painted anything, so both are waited
    // for. The screenshot taken here also notes the windows, which tests rely on when they call
    // NotedWindows() first.
    void SetUp() override {
        display.Start({.Arguments = {TARGET_PROGRAM, logFile}});
        window = display.WaitForWindow("Target");
        ASSERT_TRUE(reached("focused"));
        std::optional<Point> painted;
        ASSERT_TRUE(
            test::Eventually([&] { return bool(painted = redSpot(chat.Execute("screenshot").value())); }));
        square = *painted;
    }

    screen::Ports watchedPorts() {
        auto ports = screen::SystemPorts();
        ports.Input = keyboard = std::make_shared<watchedKeyboard>(ports.Input);
        return ports;
    }

    // The closing newline keeps "press 1 8 3" from matching "press 1 8 30". The whole log is
    // searched each time, so lines from earlier in a test count too, and a later step needs
    // different numbers to prove anything.
    testing::AssertionResult reached(const std::string& lines) {
        const auto log = [&] { return files::Read(logFile).value_or(""); };
        if (test::Eventually([&] { return log().contains(lines + "\n"); })) return testing::AssertionSuccess();
        return testing::AssertionFailure() << "the program got:\n" << log();
    }

    // xdotool may return before the window has changed, so the list is compared with the one from
    // before. A move to where the window already stands would change nothing and fail here.
    void changeWindow(const char* how, const char* x, const char* y) {
        const auto before = chat.Call("list_windows");
        display.Ask({"xdotool", how, window, x, y});
        ASSERT_TRUE(test::Eventually([&] { return chat.Call("list_windows") != before; }));
    }

    // Returns when it has been noticed.
    void personDoes(void (*deed)()) {
        using Clock = base::Context::Clock;
        // The tools must have acted before, or there is no time to count from; callers move the
        // pointer or type first. A deed within OwnInputEcho of that action could pass for the
        // tools' own input.
        const auto echoEnds = chat.Control->ActedAt().value() + screen::OwnInputEcho;
        ASSERT_TRUE(test::Eventually([&] { return Clock::now() > echoEnds; }));
        deed();
        ASSERT_TRUE(test::Eventually(
            [&] { return chat.Computer.Ports.Idle->SinceClickOrKey() != screen::IdlePort::Never; }));
    }

    // Members are built in the order they are declared. The log's path comes from the display's
    // home, and watchedPorts() assigns keyboard while chat is being built, so display and keyboard
    // must both stand above chat.
    test::Display display;
    const std::string logFile = display.Home.File("reached");
    std::shared_ptr<watchedKeyboard> keyboard;
    test::ScreenChat chat{watchedPorts()};
    std::string window;
    Point square;
};

TEST_F(RealInput, AClickLandsWhereTheScreenshotShowedIt) {
    EXPECT_THAT(chat.Call("computer_click", at(square)), StartsWith("Clicked at"));
    // The program counts from its own window, where the middle of the red square is 6, 6. The
    // other expected numbers follow from that: two right and three up is 8, 3.
    EXPECT_TRUE(reached("press 1 6 6\nrelease 1 6 6"));

    changeWindow("windowmove", "40", "700");
    // The point still comes from the screenshot taken before the move. That 8, 3 is reached all
    // the same shows that the click was shifted along with the window.
    EXPECT_THAT(chat.Call("computer_click", at({square.X + 2, square.Y - 3})),
                HasSubstr("(Target) window had moved since your screenshot"));
    EXPECT_TRUE(reached("press 1 8 3"));

    changeWindow("windowsize", "600", "400");
    EXPECT_THAT(chat.Call("computer_click", at(square)), HasSubstr("was resized since your screenshot"));
}

TEST_F(RealInput, AWindowsPictureBeginsAtItsListedCorner) {
    const auto listed = chat.Control->NotedWindows().at(0);
    EXPECT_THAT(chat.Call("list_windows"), HasSubstr(fmt::format("[id {}] {}: Target (", window, listed.App)));
    const auto shot = chat.Execute("screenshot", fmt::format(R"({{"window": {}}})", window)).value();
    // The sums below hold only if one pixel of the picture is one of the screen, so the answer
    // must not ask for its coordinates to be multiplied.
    EXPECT_THAT(shot.Content, testing::Not(HasSubstr("MULTIPLY")));
    const auto spot = redSpot(shot).value();
    EXPECT_NEAR(listed.X + spot.X, square.X, 1);
    EXPECT_NEAR(listed.Y + spot.Y, square.Y, 1);
}

TEST_F(RealInput, DragsAndScrolls) {
    chat.Call("computer_drag", fmt::format(R"({{"from_x": {}, "from_y": {}, "to_x": {}, "to_y": {}}})",
                                           square.X, square.Y, square.X + 50, square.Y + 20));
    // The drag goes 50 right and 20 down from 6, 6, so the button is let go at 56, 26.
    EXPECT_TRUE(reached("press 1 6 6\nrelease 1 56 26"));
    // The scroll names no place, so the pointer is first put back on the square.
    chat.Call("computer_move", at(square));
    chat.Call("computer_scroll", R"({"dy": 1, "dx": 1})");
    EXPECT_TRUE(reached("scroll down\nscroll right"));
}

TEST_F(RealInput, AChordIsAProgramsShortcut) {
    display.Start({.Arguments = {FORM_PROGRAM}});
    ASSERT_NE(display.WaitForWindow("Order form"), "");
    EXPECT_EQ(chat.Call("computer_key", R"({"key": "ctrl+shift+s"})"),
              "Pressed ctrl+shift+s in \"Order form\" (Form.py).");
    // The title is given as a pattern: a bare question mark would make the letter before it
    // optional.
    EXPECT_NE(display.WaitForWindow("Send it[?]"), "");
}

TEST_F(RealInput, KeysReachTheTargetWhenNoWindowHasTheFocus) {
    chat.Control->SetTarget(chat.Control->NotedWindows().at(0).App);
    display.Ask({"xdotool", "windowminimize", window});
    ASSERT_TRUE(test::Eventually([&] { return chat.Computer.Driver.FrontPID() < 1; }));
    // The newline counts as the fifth character and works as Enter, which makes the program log
    // the line.
    EXPECT_EQ(chat.Call("computer_type", R"({"text": "back\n"})"),
              "Typed 5 characters into \"Target\" (Target.py).");
    EXPECT_TRUE(reached("entered back"));

    chat.Control->SetTarget("");
    // Typing to the target has brought its window back, so it is minimized again. Without a
    // target, text is refused, while a chord may still be meant for the desktop.
    display.Ask({"xdotool", "windowminimize", window});
    ASSERT_TRUE(test::Eventually([&] { return chat.Computer.Driver.FrontPID() < 1; }));
    EXPECT_THAT(chat.Call("computer_type", R"({"text": "lost"})"),
                StartsWith("error: no window has the focus, so the keys would go nowhere"));
    EXPECT_EQ(chat.Call("computer_key", R"({"key": "alt+f2"})"), "Pressed alt+f2.") << "the desktop takes it";
}

TEST_F(RealInput, ThePersonsClickStopsALongText) {
    const std::string typed = "THE FIRST TWO DOZEN KEYSGrüße 😀 Now! And Up To H";
    chat.Call("computer_move", at(square));
    keyboard->AtExclamation = [&] { personDoes([] { test::person::Click(); }); };

    // The text is 48 characters followed by 952 times X, 1000 in all. The mark is the 36th, yet 48
    // are reported, because the piece being typed is finished before the stop. The umlauts and the
    // emoji count as one each.
    EXPECT_THAT(chat.Call("computer_type", fmt::format(R"({{"text": "{}{:X<952}"}})", typed, "")),
                testing::AllOf(StartsWith("error: Typed 48 of 1000 characters into"),
                               HasSubstr("then stopped: the person clicked, so the computer is theirs")));
    EXPECT_EQ(test::person::KeysHeldDown(), 0);
    EXPECT_TRUE(chat.Control->HeldByPerson());

    // Enter logs the whole line, so this also shows that none of the X got through.
    chat.Control->HandBack();
    EXPECT_EQ(chat.Call("computer_key", R"({"key": "enter"})"), "Pressed enter in \"Target\" (Target.py).");
    EXPECT_TRUE(reached("entered " + typed));
}

TEST_F(RealInput, WhoGoesToAnotherProgramIsNotTypedOver) {
    display.Start({.Arguments = {FORM_PROGRAM}});
    const auto form = display.WaitForWindow("Order form");
    display.Ask({"xdotool", "windowmove", form, "900", "0"});
    display.Ask({"xdotool", "windowactivate", "--sync", window});
    // The pointer waits over the form while the target has the focus, so the person's click there
    // brings the form to the front.
    chat.Call("computer_move", R"({"x": 1000, "y": 300})");
    keyboard->AtExclamation = [&] {
        personDoes([] { test::person::Click(); });
        test::Eventually([&] { return chat.Computer.Driver.FrontPID() != chat.Control->Target().PID; });
    };
    const auto text = fmt::format(R"({{"text": "the text goes into this window! {:X<952}"}})", "");
    EXPECT_THAT(chat.Call("computer_type", text), HasSubstr("then stopped: Form.py came to the front"));
    EXPECT_TRUE(chat.Control->HeldByPerson());
    chat.Control->HandBack();

    display.Ask({"xdotool", "windowactivate", "--sync", window});
    keyboard->AtExclamation = [&] { chat.Control->TakeByPerson(); };  // from another device
    EXPECT_THAT(chat.Call("computer_type", text), HasSubstr("then stopped: the person has taken the computer"));
}

TEST_F(RealInput, ThePersonsKeyHoldsTheNextActionBack) {
    EXPECT_EQ(chat.Call("computer_type", R"({"text": "ours"})"),
              "Typed 4 characters into \"Target\" (Target.py).");
    personDoes(test::person::PressShift);
    // The call does not return until the computer is handed back, so it needs its own thread. The
    // check after it is an EXPECT, so that HandBack() is reached even when it fails; otherwise the
    // test would hang on the future.
    auto click = std::async(std::launch::async, [&] { return chat.Call("computer_click", at(square)); });
    EXPECT_TRUE(test::Eventually([&] { return chat.Control->PersonWaitedOn(); }));
    chat.Control->HandBack();
    EXPECT_THAT(click.get(), HasSubstr("has handed it back; this action was not done"));
}

}  // namespace
}  // namespace tools
