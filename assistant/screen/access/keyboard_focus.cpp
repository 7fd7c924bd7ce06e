#include <fmt/format.h>

#include <algorithm>

#include "assistant/screen/access/driver.h"
#include "assistant/screen/access/target.h"
#include "base/text.h"

namespace screen {
namespace {

constexpr std::string_view itemRoles[] = {"AXRow", "AXCell", "AXStaticText"};
constexpr std::chrono::milliseconds focusLimit{3000}, focusPoll{25}, timeToTell{500};
constexpr int mostVisited = 3000;

// Qt's current row or tab says that it has the focus also while another control has it.
bool isItem(const AXInfo& info) { return text::IsOneOf(info.Role, itemRoles) || info.Subrole == "AXTabButton"; }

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

// A web page's search field leaves the focus to the entry that is chosen below it, and some programs tell of
// none.
bool isElsewhere(AXReader& reader, const AXTarget& window) {
    bool found = false;
    int visited = 0;
    for (auto level = window.Info.Children; !level.empty() && !found && visited < mostVisited;) {
        std::vector<AXRef> below;
        reader.Each(level, [&](const AXRef&, const AXInfo& info) {
            visited++;
            found = info.Focused && !isItem(info);
            if (!info.Hidden) below.insert(below.end(), info.Children.begin(), info.Children.end());
            return !found;
        });
        level = std::move(below);
    }
    return found;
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

    bool isSure = !isItem(target.Info);

    // Programs and window managers say yes to both before it has come true.
    base::Context waiting(ctx, focusLimit), telling(ctx, timeToTell);
    do {
        if (!inFront()) {
            if (windows.empty()) break;
            TRY(PerformOn(reader, app, windows.back(), {.Action = "raise"}));
        } else if (isSure && reader.Info(target.Object).Focused) {
            return {};
        } else if (!PerformOn(reader, app, target, {.Action = "focus"})) {
            break;
        } else if (telling.Cancelled() && !windows.empty() && !isElsewhere(reader, windows.front())) {
            return {};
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
