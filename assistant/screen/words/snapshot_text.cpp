/*
 * Writes a snapshot out as lines of text, with hints about what was left out. FormatSnapshot has
 * its helpers append to one string, so the order of its calls is the order of the text. The
 * windows come first, chosen by snapshot.Scope; controlsOf picks and sorts what a window shows,
 * and appendWindows spends one limit across all of them. The number of controls it printed decides
 * whether the closing line about app_act appears.
 */
#include "assistant/screen/words/snapshot_text.h"

#include <fmt/format.h>

#include <algorithm>

#include "assistant/screen/words/lines.h"
#include "assistant/screen/words/matching.h"
#include "base/text.h"

namespace screen {
namespace {

constexpr std::int64_t defaultLimit = 60;

// Windows of these kinds list their static texts unasked and are left out of "Other windows".
bool isAttached(const AXWindow& window) { return window.Kind == "sheet" || window.Kind == "popover"; }

std::string firstLine(const AXSnapshot& snapshot) {
    return fmt::format(
        "{} ({}).{}", snapshot.App.Name,
        snapshot.Front ? "in front" : "behind other apps: acting here does not disturb the person",
        snapshot.Windows.empty() ? " No windows open." : "");
}

std::string heading(const AXWindow& window, const AXSnapshot& snapshot) {
    // Null when Parent is no window of the snapshot; the "on …" part is then left out.
    const auto* parent = WindowNumbered(snapshot, window.Parent);
    const auto states = StateWords({
        parent ? "on " + QuoteClipped(parent->Title, 40) : "",
        window.Focused ? "focused" : "",
        window.Modal ? "modal" : "",
        window.Minimized ? "minimized" : "",
    });
    return Capitalize(WindowLabel(window)) + states + ":";
}

// Those in view first.
std::vector<const AXNode*> controlsOf(const AXWindow& window, const AXView& view, const AXSnapshot& snapshot) {
    // Filter and words are normalized alike, so "NAME:" finds a control called "Name". A filter
    // that comes down to nothing, such as "…", lets everything through.
    const auto filter = NormalizeLabel(view.Filter);
    const bool withTexts = view.Text || isAttached(window) || window.Kind == "dialog";
    const auto passes = [&](const AXNode& node) {
        const auto words = text::Join({node.Name, node.Value, node.Context, RoleWord(node)}, " ");
        return NormalizeLabel(words).contains(filter);
    };
    // These point into snapshot.Nodes, so they are good only as long as the snapshot is.
    std::vector<const AXNode*> controls;
    for (const auto& node : snapshot.Nodes)
        if (node.Window == window.ID && (withTexts || !node.IsText()) && (filter.empty() || passes(node)))
            controls.push_back(&node);
    // A stable partition keeps the snapshot's order within each half. The limit cuts from the end,
    // so within a window the controls out of view are the first to go.
    std::ranges::stable_partition(controls, &AXNode::InView);
    return controls;
}

// Static texts count too. That lets appendWindows tell a window whose texts were held back from
// one in which nothing was seen.
bool holdsControls(const AXWindow& window, const AXSnapshot& snapshot) {
    return std::ranges::count(snapshot.Nodes, window.ID, &AXNode::Window) > 0;
}

// Answers how many controls it printed.
std::int64_t appendWindows(std::string& out, const AXView& view, const AXSnapshot& snapshot) {
    const auto limit = view.Limit > 0 ? view.Limit : defaultLimit;
    std::int64_t count = 0;
    for (const int id : snapshot.Scope) {
        const auto* window = WindowNumbered(snapshot, id);
        // An ID in Scope that has no window is passed over without a heading.
        if (!window) continue;
        out += "\n" + heading(*window, snapshot);
        const auto controls = controlsOf(*window, view, snapshot);
        // The window has nodes but none was chosen. Without a filter these can only be static
        // texts; with one, the filter is given as the cause.
        if (controls.empty() && holdsControls(*window, snapshot))
            out += view.Filter.empty()
                       ? " only text (text=true lists it)."
                       : fmt::format(" nothing in it fits the filter {}.", text::Quote(view.Filter));
        else if (controls.empty())
            out +=
                " no controls Accessibility can see. It may draw its own (a canvas, a game): "
                "use screenshot and app_click or computer_click there.";
        // Counting goes on past the limit so that the rest can be reported: four controls under a
        // limit of 3 print three lines and "…and 1 more". The headings of later windows still
        // appear.
        for (const auto* control : controls)
            if (++count <= limit) out += "\n" + NodeLine(*control);
    }
    if (count > limit)
        out += fmt::format("\n…and {} more (narrow with filter or window, or raise limit).", count - limit);
    // `count` also holds the controls that were cut, hence the minimum.
    return std::min(count, limit);
}

void appendWhatIsNotListed(std::string& out, const AXSnapshot& snapshot) {
    if (snapshot.More > 0)
        out += fmt::format(
            "\n({} more list rows not listed: "
            "choose one with app_act element=<its list> action=pick value=<its text>.)",
            snapshot.More);

    // A copy, so that the windows already printed can be struck from it.
    auto others = snapshot.Windows;
    std::erase_if(others, [&](const AXWindow& window) {
        return isAttached(window) || std::ranges::count(snapshot.Scope, window.ID) > 0;
    });
    if (!others.empty())
        out += fmt::format("\nOther windows: {} (read one with window=<number>).", WindowList(others));

    // A Focused of 0 gives no note. The lookup is in the snapshot's nodes and not in the printed
    // lines, so a focused control that the limit or the filter has cut gives none either.
    if (snapshot.Focused != 0 && !NodeNumbered(snapshot, snapshot.Focused))
        out += "\n(The keyboard focus is outside what is listed.)";
}

void appendMenus(std::string& out, const AXSnapshot& snapshot) {
    std::vector<std::string> titles;
    for (const auto& title : snapshot.Menus) titles.push_back(text::Quote(title));
    if (!titles.empty())
        out += fmt::format("\nMenus: {} (list one with menu=\"File\"; choose with app_act menu=\"File > …\").",
                           text::Join(titles, ", "));

    if (snapshot.MenuTitle.empty()) return;
    // MenuTitle goes in without added quotes, unlike the titles of the items.
    out += fmt::format("\nMenu {}:{}", snapshot.MenuTitle,
                       snapshot.MenuItems.empty() ? " no items that Accessibility can see." : "");
    for (const auto& item : snapshot.MenuItems) {
        out += fmt::format("\n[{}] {}", item.ID, text::Quote(item.Title));
        if (!item.Shortcut.empty()) out += " " + item.Shortcut;
        if (item.Submenu) out += " ▸";
        out += StateWords({item.Checked ? "checked" : "", item.Enabled ? "" : "disabled"});
    }
}

}  // namespace

std::string FormatSnapshot(const AXView& view, const AXSnapshot& snapshot) {
    auto out = firstLine(snapshot);
    const auto printed = appendWindows(out, view, snapshot);
    appendWhatIsNotListed(out, snapshot);
    appendMenus(out, snapshot);
    if (!snapshot.Partial.empty()) out += fmt::format("\n(Read in part: {}.)", snapshot.Partial);
    // Without a printed control there is no number to act on, so the hint would mislead.
    if (printed > 0) out += "\nAct with app_act element=<number>.";
    return out;
}

}  // namespace screen
