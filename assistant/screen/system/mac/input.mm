#include <algorithm>
#include <thread>

#include "assistant/screen/system/mac/sides.h"
#include "base/text.h"

namespace screen {
namespace {

struct mouseButton {
    CGMouseButton Number;
    CGEventType Down, Up, Dragged;
};
constexpr mouseButton buttons[] = {
    {kCGMouseButtonLeft, kCGEventLeftMouseDown, kCGEventLeftMouseUp, kCGEventLeftMouseDragged},
    {kCGMouseButtonRight, kCGEventRightMouseDown, kCGEventRightMouseUp, kCGEventRightMouseDragged},
    {kCGMouseButtonCenter, kCGEventOtherMouseDown, kCGEventOtherMouseUp, kCGEventOtherMouseDragged},
};

CGEventRef mouse(CGEventType type, Point at, CGMouseButton button = kCGMouseButtonLeft) {
    return CGEventCreateMouseEvent(nullptr, type, CGPointMake(at.X, at.Y), button);
}

// All of them or none, so that nothing goes down that does not come up.
void post(std::initializer_list<CGEventRef> events, const std::function<void(CGEventRef)>& prepare = {}) {
    const bool whole = std::ranges::count(events, nullptr) == 0;
    for (CGEventRef event : events) {
        if (whole && prepare) prepare(event);
        if (whole) CGEventPost(kCGHIDEventTap, event);
        if (event) CFRelease(event);
    }
}

void strike(CGKeyCode code, const std::function<void(CGEventRef)>& prepare) {
    post({CGEventCreateKeyboardEvent(nullptr, code, true), CGEventCreateKeyboardEvent(nullptr, code, false)},
         prepare);
}

class input : public InputPort {
public:
    base::Result<> Move(Point to) override {
        CGWarpMouseCursorPosition(CGPointMake(to.X, to.Y));
        post({mouse(kCGEventMouseMoved, to)});
        return {};
    }

    base::Result<> Click(Point at, Button button, int count) override {
        const auto& which = buttons[int(button)];
        TRY(Move(at));
        for (int click = 1; click <= count; click++)
            post({mouse(which.Down, at, which.Number), mouse(which.Up, at, which.Number)},
                 [&](CGEventRef event) { CGEventSetIntegerValueField(event, kCGMouseEventClickState, click); });
        return {};
    }

    base::Result<> Drag(Point from, Point to, Button button) override {
        const auto& which = buttons[int(button == Button::Right ? button : Button::Left)];
        TRY(Move(from));
        post({mouse(which.Down, from, which.Number)});
        for (const auto at : DragPath(from, to)) {
            post({mouse(which.Dragged, at, which.Number)});
            std::this_thread::sleep_for(DragPause);
        }
        post({mouse(which.Up, to, which.Number)});
        return {};
    }

    base::Result<> Scroll(int dx, int dy) override {
        post({CGEventCreateScrollWheelEvent(nullptr, kCGScrollEventUnitLine, 2, -dy, dx)});
        return {};
    }

    base::Result<> Press(const Chord& chord) override {
        const CGEventFlags flags =
            (chord.Shift ? kCGEventFlagMaskShift : 0) | (chord.Control ? kCGEventFlagMaskControl : 0) |
            (chord.Option ? kCGEventFlagMaskAlternate : 0) | (chord.Command ? kCGEventFlagMaskCommand : 0);
        strike(chord.Key.Mac, [&](CGEventRef event) { CGEventSetFlags(event, flags); });
        return {};
    }

    base::Result<> Type(std::string_view words) override {
        while (!words.empty()) {
            const auto rune = text::FirstRune(words);
            words.remove_prefix(rune.Size);
            UniChar units[2];
            const UniCharCount count = CFStringGetSurrogatePairForLongCharacter(rune.Value, units) ? 2 : 1;
            strike(0, [&](CGEventRef event) {
                CGEventSetFlags(event, CGEventFlags(0));  // a key that the person holds makes it no command
                CGEventKeyboardSetUnicodeString(event, count, units);
            });
            std::this_thread::sleep_for(KeyPause);
        }
        return {};
    }
};

}  // namespace

std::shared_ptr<InputPort> NewInput() { return std::make_shared<input>(); }

}  // namespace screen
