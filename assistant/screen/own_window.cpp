/*
 * Holds back clicks and keys that would land in our own window. For the pointer, the first window
 * in the front-to-back list that covers the point decides: the click fails if that window is ours,
 * unless the front application has something lying over it there. For keys only the application in
 * front counts, since they go to it wherever the pointer is.
 */
#include "assistant/screen/own_window.h"

#include <fmt/format.h>

#include <algorithm>

#include "assistant/screen/access/applications.h"
#include "assistant/screen/access/resolve.h"

namespace screen {
namespace {

bool weAreInFront(Computer& computer) {
    const auto front = Frontmost(*computer.Ports.Applications);
    // The name is compared too, so a front application that is not marked as us but bears our name
    // still counts.
    return front.IsSelf || IsSelf({.Name = front.Name});
}

// An open menu is in no window list, and may hang over our window.
bool frontApplicationIsAt(base::Context& ctx, Computer& computer, Point point) {
    if (weAreInFront(computer)) return false;
    const auto hit = computer.Driver.ElementAt(ctx, point);
    // Without the test for above 0, a hit of unknown PID 0 would match a front PID of 0.
    return hit && hit->PID > 0 && hit->PID == computer.Driver.FrontPID();
}

}  // namespace

bool IsOwn(const Window& window) { return IsSelf({.Name = window.App, .PID = window.OwnerPID}); }

const Window* WindowSeenAt(const std::vector<Window>& frontToBack, Point point) {
    const auto found = std::ranges::find_if(frontToBack, [&](const Window& window) {
        // Right and bottom edges lie outside: X 100 with Width 50 covers 100 to 149, so windows
        // side by side do not both claim a point.
        return point.X >= window.X && point.X < window.X + window.Width && point.Y >= window.Y &&
               point.Y < window.Y + window.Height;
    });
    return found == frontToBack.end() ? nullptr : &*found;
}

base::Result<> KeepPointerOut(base::Context& ctx, Computer& computer, Point point) {
    const auto windows = computer.Ports.Display->Windows().value_or(std::vector<Window>{});
    const auto* seen = WindowSeenAt(windows, point);
    // The lookup through the driver stands last, so it is made only when our window is the one
    // seen there.
    if (!seen || !IsOwn(*seen) || frontApplicationIsAt(ctx, computer, point)) return {};
    return base::Error(
        fmt::format("{}. Its window is at {},{}, so nothing was clicked. Bring the application that you mean "
                    "forward (raise_window) and take a new screenshot",
                    ErrOwnApplication.Text, point.X, point.Y));
}

base::Result<> KeepKeysOut(Computer& computer) {
    if (!weAreInFront(computer)) return {};
    return base::Error(std::string(ErrOwnApplication.Text) +
                       ". It is in front, so nothing was typed. Bring the application that you mean forward "
                       "with raise_window or a click in its window, then try again");
}

}  // namespace screen
