#include "assistant/screen/input.h"

#include <fmt/format.h>

#include <algorithm>

#include "assistant/screen/access/applications.h"
#include "assistant/screen/front.h"
#include "assistant/screen/keyboard.h"
#include "assistant/screen/own_window.h"
#include "base/text.h"

namespace screen {
namespace {

using namespace std::chrono_literals;

constexpr int mostClicks = 3;
constexpr std::size_t mostCharacters = 4000;
constexpr auto frontChangesWithin = 150ms;
constexpr auto keyLimit = 5s;
constexpr auto typingLimit = 20s;

std::string_view wordFor(Button button) {
    if (button == Button::Left) return "left";
    return button == Button::Right ? "right" : "middle";
}

// `pressedAt` are the places where a button goes down or comes up.
template <typename Event>
base::Result<> post(base::Context& ctx, Controller& control, const std::vector<Point>& pressedAt, Event event) {
    TRY(control.Computer.Probes.InputAccess());
    const auto held = TRY(control.TakeInput(ctx));
    for (const auto point : pressedAt) TRY(KeepPointerOut(ctx, control.Computer, point));
    return event(*control.Computer.Ports.Input);
}

// A window that names no program leaves no target: the last one would take the keys away from it.
void targetFromFront(Controller& control) {
    const auto front = Frontmost(*control.Computer.Ports.Applications);
    if (!front.IsSelf) control.SetTarget(front.Name, control.Computer.Driver.FrontPID());
}

// `chord` is empty for text.
base::Result<> ensureTarget(base::Context& ctx, Controller& control, std::string_view chord) {
    const auto target = control.Target();
    const bool came = target.Name.empty() || BringForward(ctx, control.Computer, target.Name, target.PID);
    const bool noFocus =
        control.Computer.Ports.System != System::Mac && control.Computer.Driver.FrontPID() == 0;
    if (noFocus && !MayBeDesktops(chord))
        return base::Error(
            "no window has the focus, so the keys would go nowhere; nothing was typed. Open the application, "
            "or bring its window forward with raise_window or a click in it, then try again");
    if (came) return {};
    return base::Error(
        fmt::format("{} is not in front ({} is), so the keys would go to the wrong application; nothing was "
                    "typed. Bring it forward with raise_window or a click in its window, then try again",
                    target.Name, FrontName(control.Computer)));
}

template <typename Keys>
base::Result<std::string> sendToTarget(base::Context& ctx, Controller& control, std::chrono::seconds limit,
                                       std::string_view chord, Keys keys) {
    const auto held = TRY(control.TakeInput(ctx));
    base::Context limited(ctx, limit);
    TRY(ensureTarget(limited, control, chord));
    TRY(control.Computer.Probes.InputAccess());
    TRY(KeepKeysOut(control.Computer));
    TRY(control.StillAllowed(ctx));
    auto window = FrontWindow(control.Computer);  // the keys may close it
    TRY(keys(limited));
    return window;
}

}  // namespace

base::Result<> ValidateCoordinates(DisplayPort& port, Point point) {
    const auto displays = port.Displays();
    if (std::ranges::any_of(displays, [&](const Rect& display) { return display.Contains(point); })) return {};

    // A display may stand to the left of the main one, or above it.
    const bool reachesLeft = std::ranges::any_of(displays, [](const Rect& display) { return display.X < 0; });
    const bool reachesUp = std::ranges::any_of(displays, [](const Rect& display) { return display.Y < 0; });
    if ((point.X < 0 && !reachesLeft) || (point.Y < 0 && !reachesUp))
        return base::Error(fmt::format("coordinates cannot be negative ({},{})", point.X, point.Y));
    if (displays.empty() || displays[0].Width <= 0 || displays[0].Height <= 0) return {};
    return base::Error(fmt::format("{},{} is outside the screen ({:.0f}x{:.0f})", point.X, point.Y,
                                   displays[0].Width, displays[0].Height));
}

base::Result<> Move(base::Context& ctx, Controller& control, Point to) {
    TRY(control.Allow(ctx));
    TRY(ValidateCoordinates(*control.Computer.Ports.Display, to));
    TRY(post(ctx, control, {}, [&](InputPort& input) { return input.Move(to); }));
    control.Record({"move", fmt::format("moved to {},{}", to.X, to.Y), to.X, to.Y});
    return {};
}

base::Result<> Click(base::Context& ctx, Controller& control, Point at, Button button, int count) {
    TRY(control.Allow(ctx));
    TRY(ValidateCoordinates(*control.Computer.Ports.Display, at));
    count = std::max(count, 1);
    if (count > mostClicks)
        return base::Error(
            "a click count above 3 is not a click; use separate calls if that is really intended");
    TRY(post(ctx, control, {at}, [&](InputPort& input) { return input.Click(at, button, count); }));
    (void)ctx.Sleep(frontChangesWithin);  // the click is made, and has to be told also when the task has ended
    targetFromFront(control);
    control.Record(
        {"click", fmt::format("{} click x{} at {},{}", wordFor(button), count, at.X, at.Y), at.X, at.Y});
    return {};
}

base::Result<> Drag(base::Context& ctx, Controller& control, Point from, Point to) {
    TRY(control.Allow(ctx));
    TRY(ValidateCoordinates(*control.Computer.Ports.Display, from));
    TRY(ValidateCoordinates(*control.Computer.Ports.Display, to));
    TRY(post(ctx, control, {from, to}, [&](InputPort& input) { return input.Drag(from, to, Button::Left); }));
    control.Record({"drag", fmt::format("dragged {},{} to {},{}", from.X, from.Y, to.X, to.Y), to.X, to.Y});
    return {};
}

base::Result<> Scroll(base::Context& ctx, Controller& control, int dx, int dy) {
    TRY(control.Allow(ctx));
    if (dx == 0 && dy == 0) return base::Error("a scroll of zero does nothing");
    TRY(post(ctx, control, {}, [&](InputPort& input) { return input.Scroll(dx, dy); }));
    control.Record({"scroll", fmt::format("scrolled {},{}", dx, dy)});
    return {};
}

base::Result<std::string> Type(base::Context& ctx, Controller& control, std::string_view text) {
    TRY(control.Allow(ctx));
    if (text.empty()) return base::Error("nothing to type");
    const auto characters = text::CountRunes(text);
    if (characters > mostCharacters)
        return base::Error(
            fmt::format("that is {} characters; type at most {} at once, or write it to a file instead",
                        characters, mostCharacters));

    auto typed = sendToTarget(ctx, control, typingLimit, {},
                              [&](base::Context& limited) { return TypeWatched(limited, control, text); });
    if (typed)
        control.Record({"type", fmt::format("typed {} characters", characters)});
    else if (const auto* part = typed.error().As<TypingInterrupted>())
        control.Record({"type", fmt::format("typed {} of {} characters, then stopped", part->Typed, part->Of)});
    return typed;
}

base::Result<std::string> Key(base::Context& ctx, Controller& control, std::string_view combination) {
    TRY(control.Allow(ctx));
    if (combination.empty()) return base::Error("no key given");
    auto window = TRY(sendToTarget(ctx, control, keyLimit, combination, [&](base::Context&) {
        return PressKeys(*control.Computer.Ports.Input, combination);
    }));
    control.Record({"key", fmt::format("pressed {}", combination)});
    return window;
}

}  // namespace screen
