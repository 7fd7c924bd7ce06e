#include "assistant/screen/words/change.h"

#include <fmt/format.h>

#include <algorithm>
#include <set>
#include <unordered_map>

#include "assistant/screen/words/lines.h"
#include "assistant/screen/words/matching.h"
#include "base/text.h"

namespace screen {
namespace {

constexpr std::size_t listedNewControls = 25;
constexpr std::size_t listedChangedControls = 10;
constexpr std::size_t charactersOfOneText = 120;
constexpr std::size_t charactersOfAllTexts = 300;

bool has(const std::vector<int>& numbers, int id) { return std::ranges::find(numbers, id) != numbers.end(); }

bool stateDiffers(const AXNode& a, const AXNode& b) {
    return a.Value != b.Value || a.Whole != b.Whole || a.Enabled != b.Enabled || a.Selected != b.Selected;
}

class nodeIndex {
public:
    explicit nodeIndex(const AXSnapshot& snapshot) {
        for (const auto& node : snapshot.Nodes) nodes[node.ID] = &node;
    }
    const AXNode* Find(int id) const {
        const auto found = nodes.find(id);
        return found == nodes.end() ? nullptr : found->second;
    }

private:
    std::unordered_map<int, const AXNode*> nodes;
};

// The nodes of `mine` that lie beyond where the other reading stopped. That it lacks them means nothing.
std::set<int> unreadByOther(const AXSnapshot& mine, const AXSnapshot& other, const nodeIndex& others) {
    std::set<int> unread;
    if (other.Partial.empty()) return unread;
    for (auto node = mine.Nodes.rbegin(); node != mine.Nodes.rend() && !others.Find(node->ID); ++node)
        unread.insert(node->ID);
    return unread;
}

class comparison {
public:
    comparison(const std::vector<int>& touched, const AXSnapshot& before, const AXSnapshot& after)
        : touched(touched), before(before), after(after) {}

    std::string Describe() {
        for (const auto& window : after.Windows)
            if (opened(window.ID)) tellOpened(window);
        for (const auto& window : before.Windows)
            if (!WindowNumbered(after, window.ID) && !has(touched, window.ID))
                lines.push_back(fmt::format("Closed {}.", WindowLabel(window)));
        tellFrontWindow();
        tellTitles();
        std::set<int> told;
        for (const int id : touched)
            if (told.insert(id).second) tellTouched(id);
        tellFocus();
        tellOtherChanges();
        tellWhatWentAway();
        return text::Join(lines, "\n");
    }

private:
    bool opened(int window) const { return WindowNumbered(after, window) && !WindowNumbered(before, window); }

    // Only in a window that was read both times does a difference mean a change.
    bool isBystander(const AXNode& node) const {
        return has(before.Scope, node.Window) && has(after.Scope, node.Window) && !has(touched, node.ID) &&
               !unreadBefore.contains(node.ID) && !unreadAfter.contains(node.ID);
    }

    void tellOpened(const AXWindow& window) {
        auto head = "Opened " + WindowLabel(window);
        if (const auto* parent = WindowNumbered(after, window.Parent))
            head += " on " + QuoteClipped(parent->Title, 40);

        std::vector<const AXNode*> controls;
        std::vector<std::string> texts;
        for (const auto& node : after.Nodes) {
            if (node.Window != window.ID) continue;
            if (!node.IsText()) controls.push_back(&node);
            if (node.IsText() && node.Value != window.Title) texts.push_back(node.Value);
        }
        std::ranges::stable_partition(controls, &AXNode::InView);
        lines.push_back(head + (controls.empty() && texts.empty() ? "." : ":"));
        listTexts("Text: ", texts);
        listNodes(controls, listedNewControls);
    }

    void tellFrontWindow() {
        if (before.Windows.empty() || after.Windows.empty()) return;
        const auto& front = after.Windows.front();
        if (front.ID == before.Windows.front().ID || opened(front.ID) || has(touched, front.ID)) return;
        lines.push_back(fmt::format("{} is now the app's front window.", Capitalize(WindowLabel(front))));
    }

    // A viewer's next picture, a document saved under another name.
    void tellTitles() {
        for (const auto& now : after.Windows) {
            const auto was = std::ranges::find(before.Windows, now.ID, &AXWindow::ID);
            if (was != before.Windows.end() && was->Title != now.Title && !now.Title.empty())
                lines.push_back(fmt::format("{} is now called {}.", Capitalize(WindowLabel(*was)),
                                            QuoteClipped(now.Title, 80)));
        }
    }

    void tellTouched(int id) {
        const auto* was = nodesBefore.Find(id);
        const auto* now = nodesAfter.Find(id);
        if (now && (!was || stateDiffers(*was, *now))) lines.push_back("Now: " + NodeLine(*now));
        if (!now && was && has(after.Scope, was->Window) && !unreadAfter.contains(id))
            lines.push_back(fmt::format("{} is gone.", DescribeNode(*was)));
    }

    void tellFocus() {
        if (after.Focused == before.Focused || has(touched, after.Focused)) return;
        const auto* node = nodesAfter.Find(after.Focused);
        if (node && !opened(node->Window)) lines.push_back("Focus: " + NodeLine(*node));
    }

    void tellOtherChanges() {
        std::vector<std::string> texts;
        std::vector<const AXNode*> changed, added;
        // Qt makes its cells anew, and they get other numbers.
        std::multiset<std::string> gone;
        for (const auto& node : before.Nodes)
            if (node.IsText() && isBystander(node) && !nodesAfter.Find(node.ID))
                gone.insert(node.Value + node.Name);
        for (const auto& node : after.Nodes) {
            // The focus line has told of a control that took the focus.
            const bool told = node.ID == after.Focused && after.Focused != before.Focused;
            if (!isBystander(node) || told) continue;
            const auto* was = nodesBefore.Find(node.ID);
            if (node.IsText()) {
                auto words = node.Value + node.Name;
                if (was ? was->Value + was->Name != words : !gone.extract(words))
                    texts.push_back(std::move(words));
            } else if (!was) {
                added.push_back(&node);
            } else if (was->Name != node.Name || stateDiffers(*was, node)) {
                changed.push_back(&node);
            }
        }
        listTexts("New text: ", texts);
        if (!changed.empty()) lines.push_back("Changed:");
        listNodes(changed, listedChangedControls);
        if (!added.empty()) lines.push_back("New controls (earlier numbers still work):");
        listNodes(added, listedNewControls);
    }

    void tellWhatWentAway() {
        const auto count = std::ranges::count_if(before.Nodes, [&](const AXNode& node) {
            return isBystander(node) && !node.IsText() && !nodesAfter.Find(node.ID);
        });
        if (count > 0) lines.push_back(fmt::format("{} control(s) went away.", count));
    }

    void listNodes(const std::vector<const AXNode*>& nodes, std::size_t most) {
        for (std::size_t i = 0; i < std::min(nodes.size(), most); i++) lines.push_back(NodeLine(*nodes[i]));
        if (nodes.size() > most)
            lines.push_back(fmt::format("…and {} more (app_snapshot lists them).", nodes.size() - most));
    }

    void listTexts(const std::string& lead, const std::vector<std::string>& texts) {
        std::vector<std::string> quoted;
        std::size_t characters = 0;
        for (const auto& whole : texts) {
            const auto clipped = Clip(whole, charactersOfOneText);
            if (clipped.empty()) continue;
            quoted.push_back(text::Quote(clipped));
            characters += text::CountRunes(clipped);
            if (characters >= charactersOfAllTexts) break;
        }
        if (!quoted.empty()) lines.push_back(lead + text::Join(quoted, " · "));
    }

    const std::vector<int>& touched;
    const AXSnapshot& before;
    const AXSnapshot& after;
    const nodeIndex nodesBefore{before};
    const nodeIndex nodesAfter{after};
    const std::set<int> unreadBefore = unreadByOther(after, before, nodesBefore);
    const std::set<int> unreadAfter = unreadByOther(before, after, nodesAfter);
    std::vector<std::string> lines;
};

}  // namespace

std::string DescribeChange(const std::vector<int>& touched, const AXSnapshot& before, const AXSnapshot& after) {
    return comparison(touched, before, after).Describe();
}

}  // namespace screen
