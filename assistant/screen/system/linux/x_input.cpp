// The pointer and the keyboard, through XTest.
#include <xcb/xtest.h>

#include <algorithm>
#include <thread>

#include "assistant/screen/system/linux/x11/x_keyboard.h"
#include "base/text.h"

namespace screen {
namespace {

constexpr std::int64_t linesInNotch = 3, mostNotches = 1000;
constexpr xcb_keysym_t returnKey = 0xff0d, tabKey = 0xff09, unicodeKeys = 0x01000000;
enum xButton : std::uint8_t { left = 1, middle, right, wheelUp, wheelDown, wheelLeft, wheelRight };

void moveTo(XServer& x, Point to) {
    xcb_test_fake_input(x, XCB_MOTION_NOTIFY, false, XCB_CURRENT_TIME, x.Root(), to.X, to.Y, 0);
}

void post(XServer& x, std::uint8_t event, xButton button) {
    xcb_test_fake_input(x, event, button, XCB_CURRENT_TIME, XCB_NONE, 0, 0, 0);
}

void click(XServer& x, xButton button, std::int64_t count) {
    for (; count > 0; count--) {
        post(x, XCB_BUTTON_PRESS, button);
        post(x, XCB_BUTTON_RELEASE, button);
    }
}

std::int64_t notches(std::int64_t lines) {
    return std::min((std::abs(lines) + linesInNotch - 1) / linesInNotch, mostNotches);
}

// Control characters other than line ends and tabs have no key, and are left out.
std::vector<xcb_keysym_t> symbolsOf(std::string_view words) {
    std::vector<xcb_keysym_t> symbols;
    while (!words.empty()) {
        const auto [rune, size, valid] = text::FirstRune(words);
        words.remove_prefix(size);
        if (rune == '\n' || (rune == '\r' && !words.starts_with('\n')))
            symbols.push_back(returnKey);
        else if (rune == '\t')
            symbols.push_back(tabKey);
        else if (rune > 0xff)
            symbols.push_back(unicodeKeys + rune);
        else if (rune >= 0xa0 || (rune >= ' ' && rune < 0x7f))
            symbols.push_back(rune);
    }
    return symbols;
}

class input : public InputPort {
public:
    explicit input(Session session) : session(std::move(session)) {}

    base::Result<> Move(Point to) override { return Click(to, Button::Left, 0); }

    base::Result<> Click(Point at, Button button, int count) override {
        auto x = TRY(open());
        moveTo(x, at);
        click(x, button == Button::Right ? right : button == Button::Middle ? middle : left, count);
        return x.Sync();
    }

    base::Result<> Drag(Point from, Point to, Button button) override {
        auto x = TRY(open());
        const auto held = button == Button::Right ? right : left;
        moveTo(x, from);
        post(x, XCB_BUTTON_PRESS, held);
        for (const auto at : DragPath(from, to)) {
            moveTo(x, at);
            xcb_flush(x);
            std::this_thread::sleep_for(DragPause);
        }
        post(x, XCB_BUTTON_RELEASE, held);
        return x.Sync();
    }

    base::Result<> Scroll(int dx, int dy) override {
        auto x = TRY(open());
        click(x, dy > 0 ? wheelDown : wheelUp, notches(dy));
        click(x, dx > 0 ? wheelRight : wheelLeft, notches(dx));
        return x.Sync();
    }

    base::Result<> Press(const Chord& chord) override {
        auto x = TRY(open());
        return XKeyboard(x).Press(chord);
    }

    base::Result<> Type(std::string_view words) override {
        auto x = TRY(open());
        return XKeyboard(x).Type(symbolsOf(words));
    }

private:
    base::Result<XServer> open() {
        auto x = TRY(XServer::Open(session));
        if (!x.Has(xcb_test_id))
            return base::Error("this display takes no clicks and keys from programs (it lacks XTest)");
        return x;
    }

    const Session session;
};

}  // namespace

std::shared_ptr<InputPort> NewInput(const Session& session) { return std::make_shared<input>(session); }

}  // namespace screen
