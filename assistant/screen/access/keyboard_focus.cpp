#include <fmt/format.h>

#include <algorithm>

#include "assistant/screen/access/driver.h"
#include "assistant/screen/access/target.h"
#include "base/text.h"

namespace screen {
namespace {

constexpr std::string_view itemRoles[] = {"AXRow", "AXCell", "AXStaticText"};
constexpr std::chrono::milliseconds focusLimit{3000}, focusPoll{25};

// From the innermost: a sheet lies in a window. None for an element that was reached without its way.
std::vector<AXTarget> windowsAround(AXReader& reader, const AXTarget& target) {
    std::vector<AXTarget> windows;
    for (auto at = target.Object; at; at = at->Linked(reader.Ctx, AXLink::Parent)) {
        auto info = reader.Info(at);
        if (info.Role != "AXWindow" && info.Role != "AXSheet") continue;
        windows.push_back({target.ID, at, std::move(info), target.Description});
    }
    return windows;
}

}  // namespace

base::Result<> AXDriver::TakeKeyboard(base::Context& ctx, const AXApp& app, int id) {
    AXReader reader{ctx, *ports.Accessibility, *registry};
    const auto target = TRY(Live(reader, app, id));
    const auto program = TRY(reader.Application(app));
    const auto windows = windowsAround(reader, target);
    const auto inFront = [&] {
        const int front = FrontPID();
        if (front >= 0 && front != app.PID) return false;
        const auto active = program->Linked(ctx, AXLink::FocusedWindow);
        const auto isActive = [&](const AXTarget& window) { return window.Object->SameAs(*active); };
        return !active || windows.empty() || std::ranges::any_of(windows, isActive);
    };

    // Qt's current row or tab says that it has the focus also while another control has it.
    bool isSure = !text::IsOneOf(target.Info.Role, itemRoles) && target.Info.Subrole != "AXTabButton";

    // Programs and window managers say yes to both before it has come true.
    base::Context waiting(ctx, focusLimit);
    do {
        if (!inFront()) {
            if (windows.empty()) break;
            TRY(PerformOn(reader, app, windows.back(), {.Action = "raise"}));
        } else if (isSure && reader.Info(target.Object).Focused) {
            return {};
        } else if (!PerformOn(reader, app, target, {.Action = "focus"})) {
            break;
        } else {
            isSure = true;
        }
    } while (waiting.Sleep(focusPoll));
    TRY(ctx.Check());
    return base::Error(
        fmt::format("{} did not take the keyboard, so the keys would go elsewhere; nothing was typed. Click it "
                    "with app_click, then send the keys without naming an element",
                    target.Description));
}

}  // namespace screen
