#include "assistant/screen/access/snapshot.h"

#include <fmt/format.h>

#include <algorithm>

#include "assistant/screen/access/menus.h"
#include "assistant/screen/access/walker.h"
#include "assistant/screen/words/lines.h"
#include "assistant/screen/words/matching.h"
#include "base/text.h"

namespace screen {
namespace {

constexpr std::size_t mostWindows = 6;
// The walker looks at its clock between elements. Many are asked at once, and each answer may be slow.
constexpr std::chrono::seconds longestWalk{5};

using windowObjects = std::map<int, AXRef>;

int rank(const AXWindow& window) {
    if (window.Focused) return 0;
    if (window.Main) return 1;
    return window.Minimized ? 3 : 2;
}

windowObjects listWindows(AXReader& reader, const AXRef& root, AXSnapshot& snapshot) {
    const auto listed = root->List(reader.Ctx, AXList::Windows);
    if (listed.empty()) return {};
    const auto focused = root->Linked(reader.Ctx, AXLink::FocusedWindow);
    windowObjects objects;
    reader.Each(listed, [&](const AXRef& object, const AXInfo& info) {
        if (!info.Readable() || info.Hidden) return true;
        auto window = WindowOf(reader.Registry.ID(object, snapshot.App.PID), info);
        reader.Registry.Note(window.ID, info.Role, window.Title);
        window.Focused = focused && focused->SameAs(*object);
        window.Main = info.Main;
        window.Minimized = info.Minimized;
        window.Modal = info.Modal;
        objects[window.ID] = object;
        snapshot.Windows.push_back(std::move(window));
        return true;
    });
    std::ranges::stable_sort(snapshot.Windows, {}, rank);
    return objects;
}

base::Result<std::vector<int>> chooseWindows(const AXSnapshot& snapshot, const AXQuery& query) {
    if (!text::Trim(query.Window).empty()) {
        if (auto* window = PickWindow(snapshot.Windows, query.Window)) return std::vector{window->ID};
        return base::Error(fmt::format("{} has no window {}; its windows: {}", snapshot.App.Name,
                                       text::Quote(query.Window), WindowList(snapshot.Windows)));
    }
    std::vector<int> chosen;
    for (const auto& window : snapshot.Windows) {
        const bool wanted = query.All ? chosen.size() < mostWindows : chosen.empty() || window.Kind == "dialog";
        if (wanted && !window.Minimized) chosen.push_back(window.ID);
    }
    return chosen;
}

// A sheet is read as a part of the window that it hangs on.
void putParentFirst(AXReader& reader, const AXSnapshot& snapshot, const windowObjects& objects,
                    std::vector<int>& chosen) {
    if (chosen.empty() || WindowNumbered(snapshot, chosen.front())->Kind != "sheet") return;
    const auto parent = objects.at(chosen.front())->Linked(reader.Ctx, AXLink::Parent);
    if (!parent) return;
    const int id = reader.Registry.ID(parent, snapshot.App.PID);
    if (objects.contains(id)) chosen.insert(chosen.begin(), id);
}

}  // namespace

base::Result<AXSnapshot> ReadSnapshot(AXReader reader, const AXApp& app, const AXQuery& query) {
    const auto root = TRY(reader.Application(app));
    AXSnapshot snapshot{.App = app};
    const auto objects = listWindows(reader, root, snapshot);
    const bool silent = objects.empty() && reader.Info(root).Role.empty();
    TRY(reader.Ctx.Check());
    if (silent)
        return base::Error(app.Name +
                           " does not answer through Accessibility (it may still be starting, or draw its own "
                           "interface): use screenshot and app_click or computer_click");

    auto chosen = TRY(chooseWindows(snapshot, query));
    putParentFirst(reader, snapshot, objects, chosen);
    base::Context walking(reader.Ctx, longestWalk);
    Walker walker({walking, reader.Port, reader.Registry}, snapshot);
    for (int id : chosen) walker.ReadWindow(id, objects.at(id));
    if (walking.Cancelled() && snapshot.Partial.empty()) snapshot.Partial = "the app was slow to answer";

    if (auto focused = root->Linked(reader.Ctx, AXLink::FocusedElement))
        snapshot.Focused = reader.Registry.ID(focused, app.PID, AXRegistry::Reached::Directly);
    if (!query.Menu.empty()) TRY(ReadMenus(reader, root, query.Menu, snapshot), app.Name);
    TRY(reader.Ctx.Check());
    return snapshot;
}

}  // namespace screen
