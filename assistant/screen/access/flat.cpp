// The driver's light lookups: controls without numbers, and what lies under a point.
#include <fmt/format.h>

#include <algorithm>

#include "assistant/screen/access/applications.h"
#include "assistant/screen/access/driver.h"
#include "assistant/screen/access/reader.h"
#include "assistant/screen/words/names.h"
#include "base/text.h"

namespace screen {
namespace {

constexpr int deepest = 12;
constexpr int defaultLimit = 200, searchLimit = 400;
constexpr std::size_t longestChain = 8;
constexpr std::chrono::seconds budget{10};  // a tree may be endless and have no controls

constexpr std::string_view controlRoles[] = {
    "AXButton",      "AXTextField",          "AXTextArea",   "AXCheckBox", "AXRadioButton",
    "AXPopUpButton", "AXMenuButton",         "AXMenuItem",   "AXLink",     "AXComboBox",
    "AXSlider",      "AXTabGroup",           "AXRow",        "AXCell",     "AXSearchField",
    "AXIncrementor", "AXDisclosureTriangle", "AXStaticText",
};

// False when the walk is over.
bool gather(AXReader& reader, std::span<const AXRef> objects, int depth, std::size_t limit,
            std::vector<Element>& found) {
    bool goesOn = true;
    reader.Each(objects, [&](const AXRef& object, const AXInfo& info) {
        if (info.Hidden) return true;
        if (text::IsOneOf(info.Role, controlRoles) && HasArea(info))
            if (auto element = ElementOf(reader, object, info); !element.Label.empty())
                found.push_back(std::move(element));
        goesOn = found.size() < limit && info.Status != AXCode::NoAnswer &&
                 (depth == deepest || gather(reader, info.Children, depth + 1, limit, found));
        return goesOn;
    });
    return goesOn;
}

base::Error cannotRead(const Ports& ports) {
    if (auto obstacle = ports.Permissions->Obstacle(Ability::ReadControls); !obstacle.empty())
        return base::Error(obstacle);
    return base::Error(
        "reading an application's controls needs the Accessibility permission "
        "(System Settings → Privacy & Security → Accessibility)");
}

}  // namespace

base::Result<std::vector<Element>> AXDriver::AppElements(base::Context& ctx, std::string_view app, int limit) {
    if (!ports.Permissions->Allowed(Ability::ReadControls)) return cannotRead(ports);
    const auto name = text::Trim(app);
    if (name.empty()) return base::Error("name the application to inspect");
    const int pid = TRY(FindRunning(*ports.Applications, name)).PID;
    const auto root = ports.Accessibility->Application(pid);
    if (!root) return base::Error(text::Quote(name) + " is not running, or does not expose its controls");

    base::Context walking(ctx, budget);
    AXReader reader{walking, *ports.Accessibility, *registry};
    std::vector<Element> found;
    gather(reader, root->List(walking, AXList::Windows), 0, limit < 1 ? defaultLimit : limit, found);
    TRY(ctx.Check());
    if (found.empty())
        return base::Error(text::Quote(name) +
                           " exposes no interactive controls; it may draw its own interface (some games and "
                           "Electron apps do), so the screenshot path is the only option there");
    for (auto& element : found) element.PID = pid;
    return found;
}

base::Result<Element> AXDriver::FindElement(base::Context& ctx, std::string_view app, std::string_view label) {
    auto elements = TRY(AppElements(ctx, app, searchLimit));
    if (text::Trim(label).empty()) return base::Error("name the control to find");
    std::vector<std::string> labels;
    for (const auto& element : elements) labels.push_back(element.Label);
    auto found = Named(labels, label);
    // A control's caption is called as it is.
    const auto isText = [&](std::size_t at) { return elements[at].Role == "AXStaticText"; };
    if (!std::ranges::all_of(found, isText)) std::erase_if(found, isText);
    if (found.size() == 1) return elements[found.front()];
    if (found.empty()) {
        const auto near = Nearest(labels, label);
        return base::Error(
            fmt::format("no control called {} in {}; {}", text::Quote(label), app,
                        near.empty() ? "list them first to see what is there" : "the nearest: " + near));
    }
    std::vector<std::string> candidates;
    for (const auto at : found)
        candidates.push_back(fmt::format("{} ({})", text::Quote(labels[at]), elements[at].Role));
    return base::Error(
        fmt::format("{} matches {} controls in {}: {} — use the exact label, or the number "
                    "from app_snapshot",
                    text::Quote(label), found.size(), app, text::Join(candidates, ", ")));
}

base::Result<Hit> AXDriver::ElementAt(base::Context& ctx, Point point) {
    if (!ports.Permissions->Allowed(Ability::ReadControls)) return ErrPointUnreadable;
    auto [object, pid] = ports.Accessibility->At(ctx, point);
    if (!object) return base::Error(fmt::format("nothing accessible at {},{}", point.X, point.Y));

    AXReader reader{ctx, *ports.Accessibility, *registry};
    Hit hit{.PID = pid};
    for (; object && hit.Chain.size() < longestChain; object = object->Linked(ctx, AXLink::Parent)) {
        const auto info = reader.Info(object);
        if (!info.Readable()) break;
        const auto element = ElementOf(reader, object, info);
        hit.Chain.push_back({.Role = element.Role, .Label = element.Label});
    }
    return hit;
}

}  // namespace screen
