#include "assistant/screen/aim.h"

#include <fmt/format.h>

#include <algorithm>

#include "assistant/screen/front.h"
#include "assistant/screen/input.h"
#include "assistant/screen/own_window.h"
#include "base/text.h"

namespace screen {
namespace {

struct aimed {
    Point At;
    std::string Note{};
    std::optional<Window> BehindOurs{};  // the window that is meant, when our own covers it there
};

base::Result<aimed> anchor(const std::vector<Window>& windows, Point point, const Window& noted) {
    const auto name = noted.Title.empty() ? noted.App : fmt::format("{} ({})", noted.App, noted.Title);
    const auto now = std::ranges::find(windows, noted.ID, &Window::ID);
    if (noted.ID == 0 || now == windows.end())
        return base::Error(
            fmt::format("the {} window under {},{} in your last screenshot is gone (closed, minimised or on "
                        "another desktop); nothing was clicked. Take a new screenshot",
                        name, point.X, point.Y));
    if (now->Width != noted.Width || now->Height != noted.Height)
        return base::Error(
            fmt::format("the {} window was resized since your screenshot ({}x{}, now {}x{}), so its content is "
                        "no longer where you saw it; nothing was clicked. Take a new screenshot",
                        name, noted.Width, noted.Height, now->Width, now->Height));

    const Point at{point.X + now->X - noted.X, point.Y + now->Y - noted.Y};
    aimed result{at};
    if (at != point)
        result.Note = fmt::format(
            "The {} window had moved since your screenshot, so the click went to the same place in it, {},{}.",
            name, at.X, at.Y);

    const auto* seen = WindowSeenAt(windows, at);
    if (!seen || seen->ID == now->ID) return result;
    if (!IsOwn(*seen))
        return base::Error(
            fmt::format("{},{} in {} is now covered by {}; nothing was clicked. Bring {} forward "
                        "(raise_window) or take a new screenshot",
                        at.X, at.Y, name, seen->App, now->App));
    result.BehindOurs = *now;
    return result;
}

base::Result<aimed> aim(Controller& control, Point point) {
    const auto layout = control.NotedWindows();
    const auto* noted = WindowSeenAt(layout, point);
    if (!noted || IsOwn(*noted)) return aimed{point};
    const auto windows = control.Computer.Ports.Display->Windows();
    if (!windows) return aimed{point};
    return anchor(*windows, point, *noted);
}

base::Result<> mayAct(base::Context& ctx, Controller& control) {
    TRY(control.GatePerson(ctx, Detect::PersonsUse));
    const auto permitted = control.PermittedView();
    if (permitted || control.Stopped()) return permitted;
    return base::Error("this session may not control the computer");
}

base::Result<aimed> aimFor(base::Context& ctx, Controller& control, Point point) {
    const auto first = TRY(aim(control, point));
    if (!first.BehindOurs) return first;

    TRY(mayAct(ctx, control));
    if (!BringForward(ctx, control.Computer, first.BehindOurs->App, first.BehindOurs->OwnerPID))
        return base::Error(
            fmt::format("Kovo Wenlo covers {},{} and {} did not come forward; nothing was clicked. Bring it "
                        "forward (raise_window) and try again",
                        first.At.X, first.At.Y, first.BehindOurs->App));
    auto second = TRY(aim(control, point));
    if (second.BehindOurs)
        return base::Error(
            fmt::format("Kovo Wenlo still covers {},{}; nothing was clicked", second.At.X, second.At.Y));
    if (second.Note.empty()) second.Note = first.Note;
    return second;
}

}  // namespace

base::Result<std::string> ClickAimed(base::Context& ctx, Controller& control, Point at, Button button,
                                     int count) {
    const auto target = TRY(aimFor(ctx, control, at));
    TRY(Click(ctx, control, target.At, button, count));
    return target.Note;
}

base::Result<std::string> DragAimed(base::Context& ctx, Controller& control, Point from, Point to) {
    const auto start = TRY(aimFor(ctx, control, from));
    const auto end = TRY(aimFor(ctx, control, to));
    TRY(Drag(ctx, control, start.At, end.At));
    return std::string(text::Trim(start.Note + " " + end.Note));
}

}  // namespace screen
