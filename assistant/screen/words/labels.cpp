#include "assistant/screen/words/labels.h"

#include <algorithm>
#include <cstdlib>

#include "base/text_forms.h"

namespace screen {
namespace {

constexpr int tallestLine = 48;  // of a text area, a label stands beside the first line
constexpr int touching = 2;
constexpr int farthestLeft = 400, farthestAbove = 14, mostIndented = 20;
constexpr std::size_t longestLabel = 60;

constexpr std::string_view fieldRoles[] = {
    "AXTextField", "AXTextArea",    "AXSearchField", "AXComboBox",
    "AXSlider",    "AXIncrementor", "AXPopUpButton", "AXDateTimeArea",
};

int rightOf(const AXNode& node) { return node.X + node.Width; }
int bottomOf(const AXNode& node) { return node.Y + node.Height; }
bool hasPlace(const AXNode& node) { return node.InView && node.Width > 0 && node.Height > 0; }

// Empty for what is no label.
std::string labelIn(const AXNode& node) {
    const bool box = (node.Role == "AXCheckBox" || node.Role == "AXRadioButton") && node.Subrole.empty();
    const bool icon = node.Width < node.Height * 3 / 2;  // a tool bar's, with a caption that nobody sees
    if (!node.IsText() && (!box || icon)) return "";
    auto words = text::OneLine(node.IsText() ? node.Value : node.Name);
    if (words.ends_with(':')) words.pop_back();
    return text::CountRunes(words) > longestLabel ? "" : std::string(text::Trim(words));
}

class labelling {
public:
    labelling(std::span<AXNode> nodes, const std::set<int>& calledByTip)
        : nodes(nodes), calledByTip(calledByTip) {}

    std::vector<const AXNode*> Run() {
        for (auto& field : nodes) {
            const bool nameless = field.Name.empty();
            if (!isField(field) || !hasPlace(field) || !(nameless || calledByTip.contains(field.ID))) continue;
            const auto* label = beside(field);
            if (!label && nameless) label = above(field);
            if (label) name(field, *label);
        }
        nameByTree();
        return named;
    }

private:
    static bool isField(const AXNode& node) {
        return node.Context.empty() && text::IsOneOf(node.Role, fieldRoles);
    }

    void name(AXNode& field, const AXNode& label) {
        field.Name = labelIn(label);
        named.push_back(&field);
        before += &label + 1 == &field;
        after += &label == &field + 1;
    }

    // Whatever stands between the two keeps the text for itself.
    const AXNode* beside(const AXNode& field) const {
        const AXNode* nearest = nullptr;
        for (const auto& other : nodes) {
            const int middle = other.Y + other.Height / 2;
            const bool onLine = middle >= field.Y && middle <= field.Y + std::min(field.Height, tallestLine);
            if (other.Window != field.Window || !hasPlace(other) || !onLine) continue;
            if (rightOf(other) > field.X + touching || rightOf(other) < field.X - farthestLeft) continue;
            if (!nearest || rightOf(other) > rightOf(*nearest)) nearest = &other;
        }
        return nearest && !labelIn(*nearest).empty() ? nearest : nullptr;
    }

    bool isBesideField(const AXNode& label) const {
        return std::ranges::any_of(nodes, [&](const AXNode& field) {
            return isField(field) && hasPlace(field) && beside(field) == &label;
        });
    }

    const AXNode* above(const AXNode& field) const {
        const AXNode* nearest = nullptr;
        for (const auto& other : nodes) {
            const int gap = field.Y - bottomOf(other);
            if (!other.IsText() || other.Window != field.Window || !hasPlace(other)) continue;
            if (gap < -touching || gap > farthestAbove || std::abs(other.X - field.X) > mostIndented) continue;
            if (labelIn(other).empty() || isBesideField(other)) continue;
            if (!nearest || bottomOf(other) > bottomOf(*nearest)) nearest = &other;
        }
        return nearest;
    }

    // GTK 3 lists a grid's last child first. So which neighbour is the label is learnt from those in view.
    void nameByTree() {
        if (before == 0 && after == 0 && std::ranges::none_of(nodes, hasPlace)) before = 1;
        if ((before > 0) == (after > 0)) return;
        for (std::size_t i = 0; i < nodes.size(); i++) {
            const std::size_t at = before > 0 ? i - 1 : i + 1;
            if (at >= nodes.size() || !isField(nodes[i]) || !nodes[i].Name.empty() || hasPlace(nodes[i]))
                continue;
            const auto& label = nodes[at];
            if (label.IsText() && label.Window == nodes[i].Window && !labelIn(label).empty())
                name(nodes[i], label);
        }
    }

    const std::span<AXNode> nodes;
    const std::set<int>& calledByTip;
    std::vector<const AXNode*> named;
    int before = 0, after = 0;  // how often the label came before its field in the tree, and after
};

}  // namespace

std::vector<const AXNode*> NameByLabels(std::span<AXNode> nodes, const std::set<int>& calledByTip) {
    return labelling(nodes, calledByTip).Run();
}

}  // namespace screen
