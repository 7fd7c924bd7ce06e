#include "assistant/screen/access/walker.h"

#include <fmt/format.h>

#include <algorithm>
#include <climits>

#include "assistant/screen/words/labels.h"
#include "assistant/screen/words/lines.h"
#include "base/text.h"

namespace screen {
namespace {

constexpr int mostVisited = 3000;
constexpr int mostTexts = 400;
constexpr int mostRowsOutOfView = 8;
constexpr std::size_t mostRows = 50;
constexpr std::size_t textAreaCharacters = 200, comparedCharacters = 100'000;
constexpr std::size_t textsInRowName = 3;
constexpr std::chrono::seconds budget{2};
constexpr Rect unbounded{-1e6, -1e6, 2e6, 2e6};

constexpr std::string_view listedRoles[] = {
    "AXButton",      "AXTextField",  "AXTextArea", "AXSearchField", "AXCheckBox",     "AXRadioButton",
    "AXPopUpButton", "AXMenuButton", "AXComboBox", "AXSlider",      "AXIncrementor",  "AXDisclosureTriangle",
    "AXLink",        "AXRow",        "AXMenuItem", "AXColorWell",   "AXDateTimeArea", "AXStaticText",
    "AXTable",       "AXOutline",    "AXList",
};
constexpr std::string_view valueRoles[] = {
    "AXTextField",   "AXTextArea", "AXSearchField", "AXComboBox",           "AXCheckBox",   "AXRadioButton",
    "AXPopUpButton", "AXSlider",   "AXIncrementor", "AXDisclosureTriangle", "AXStaticText",
};
constexpr std::string_view skippedRoles[] = {
    "AXScrollBar", "AXGrowArea", "AXColumn", "AXMenuBar", "AXValueIndicator", "AXRuler", "AXRulerMarker",
};
constexpr std::string_view windowButtonSubroles[] = {
    "AXCloseButton",
    "AXMinimizeButton",
    "AXZoomButton",
    "AXFullScreenButton",
};
constexpr std::string_view tableRoles[] = {"AXTable", "AXOutline", "AXList", "AXBrowser", "AXGrid"};
constexpr std::string_view subWindowRoles[] = {"AXSheet", "AXDrawer", "AXPopover"};

std::string kindOf(const AXInfo& info) {
    if (info.Role == "AXSheet") return "sheet";
    if (info.Role == "AXPopover") return "popover";
    if (info.Role == "AXDrawer") return "drawer";
    if (info.Subrole == "AXDialog" || info.Subrole == "AXSystemDialog") return "dialog";
    if (info.Subrole == "AXFloatingWindow" || info.Subrole == "AXSystemFloatingWindow") return "panel";
    return "window";
}

bool isListed(const AXInfo& info) {
    return text::IsOneOf(info.Role, listedRoles) && (!info.Frame || HasArea(info));
}

}  // namespace

AXWindow WindowOf(int id, const AXInfo& info) {
    return {.ID = id, .Title = FirstText({info.Title, info.Description}), .Kind = kindOf(info)};
}

void Walker::ReadWindow(int id, const AXRef& window) {
    if (std::ranges::count(snapshot.Scope, id)) return;
    snapshot.Scope.push_back(id);
    if (full()) return;
    const auto info = reader.Info(window);
    if (info.Status == AXCode::NoAnswer) snapshot.Partial = "the app stopped answering";
    const auto from = snapshot.Nodes.size();
    walkChildren(info, info.Children.size(), {.Window = id, .Clip = info.Frame.value_or(unbounded)});
    for (const auto* field : NameByLabels(std::span(snapshot.Nodes).subspan(from), calledByTip))
        if (const auto known = reader.Registry.Get(field->ID))
            reader.Registry.Note(field->ID, known->Role, field->Name);
}

bool Walker::full() {
    if (!snapshot.Partial.empty()) return true;
    if (visited >= mostVisited)
        snapshot.Partial = fmt::format("the first {} elements", mostVisited);
    else if (base::Context::Clock::now() - started > budget)
        snapshot.Partial = "the app was slow to answer";
    return !snapshot.Partial.empty();
}

void Walker::walkChildren(const AXInfo& parent, std::size_t count, place at) {
    if (count == 0 || ++at.Depth > DeepestControl || full()) return;
    const auto children = std::span(parent.Children).first(count);
    const auto visit = [&](const AXRef& child, const AXInfo& info) {
        if (info.Status == AXCode::NoAnswer) snapshot.Partial = "the app stopped answering";
        visited++;
        walk(child, info, at);
        return &child == &children.back() || !full();
    };
    if (parent.ReadAhead.empty()) return reader.Each(children, visit);
    for (std::size_t i = 0; i < count && visit(children[i], parent.ReadAhead[i]); i++) continue;
}

void Walker::walk(const AXRef& object, const AXInfo& info, place at) {
    if (!info.Readable() || info.Hidden) return;
    if (text::IsOneOf(info.Role, skippedRoles) || text::IsOneOf(info.Subrole, windowButtonSubroles)) return;
    if (text::IsOneOf(info.Role, subWindowRoles) && !enterSubWindow(object, info, at)) return;
    if ((info.Role == "AXWebArea" || info.Role == "AXScrollArea") && info.Frame)
        at.Clip = at.Clip.Intersect(*info.Frame);
    if (leavesOutRow(info, at)) return;

    const auto index = snapshot.Nodes.size();
    if (isListed(info)) addNode(object, info, at);

    auto count = info.Children.size();
    int rowsOutOfView = 0;
    if (text::IsOneOf(info.Role, tableRoles)) {
        at.RowsOutOfView = &rowsOutOfView;
        count = std::min(count, mostRows);
        const auto more = std::max(info.ChildCount, count) - count;
        snapshot.More = int(std::min<std::size_t>(snapshot.More + more, INT_MAX / 2));
    }
    walkChildren(info, count, at);
    if (info.Role == "AXRow" && snapshot.Nodes.size() > index) nameRow(index);
    if (info.Role == "AXSheet" || info.Role == "AXPopover") titleFromText(at.Window, index);
}

// False when it has been read already.
bool Walker::enterSubWindow(const AXRef& object, const AXInfo& info, place& at) {
    const int id = reader.Registry.ID(object, snapshot.App.PID);
    if (std::ranges::count(snapshot.Scope, id)) return false;
    snapshot.Scope.push_back(id);
    auto window = std::ranges::find(snapshot.Windows, id, &AXWindow::ID);
    if (window == snapshot.Windows.end()) {
        window = snapshot.Windows.insert(window, WindowOf(id, info));
        window->Modal = info.Role == "AXSheet";
    }
    window->Parent = std::exchange(at.Window, id);
    at.Clip = info.Frame.value_or(unbounded);
    return true;
}

bool Walker::leavesOutRow(const AXInfo& info, const place& at) {
    if (info.Role != "AXRow" || !at.RowsOutOfView || !info.Frame || info.Frame->Overlaps(at.Clip)) return false;
    if (++*at.RowsOutOfView <= mostRowsOutOfView) return false;
    snapshot.More++;
    return true;
}

void Walker::addNode(const AXRef& object, const AXInfo& info, const place& at) {
    const bool isText = info.Role == "AXStaticText";
    if (isText && ++texts > mostTexts) return;
    const auto frame = info.Frame.value_or(Rect{});
    AXNode node{
        .ID = reader.Registry.ID(object, snapshot.App.PID),
        .Role = info.Role == "AXTextField" && info.Subrole == "AXSearchField" ? "AXSearchField" : info.Role,
        .Subrole = info.Subrole,
        .Name = reader.Name(info),
        .Enabled = info.Enabled,
        .Focused = info.Focused,
        .Selected = info.Selected,
        .Secure = info.Secure(),
        .InView = !info.Frame || frame.Overlaps(at.Clip),
        .Window = at.Window,
        .X = int(frame.X),
        .Y = int(frame.Y),
        .Width = int(frame.Width),
        .Height = int(frame.Height)};
    if (node.Name.empty() && !isText) {
        node.Name = FirstText({info.Help, info.Placeholder});
        if (!text::Trim(info.Help).empty()) calledByTip.insert(node.ID);
    }
    if (text::IsOneOf(info.Role, valueRoles)) {
        const auto value =
            reader.Value(object, info, info.Role == "AXTextArea" ? textAreaCharacters : ShortValueBytes);
        node.HasValue = !std::holds_alternative<std::monostate>(value);
        node.Value = ValueText(value);
        if (info.Role == "AXTextArea" && text::CountRunes(node.Value) >= textAreaCharacters)
            node.Whole = std::hash<std::string>{}(ValueText(reader.Value(object, info, comparedCharacters)));
        node.Value.resize(text::CutBytes(node.Value, ShortValueBytes).size());
    }
    if (isText) {
        if (node.Value.empty()) node.Value = node.Name;
        node.Name.clear();
    }
    // The role that it will be read with again: a search field is a text field there.
    reader.Registry.Note(node.ID, info.Role, node.Name);
    snapshot.Nodes.push_back(std::move(node));
}

void Walker::nameRow(std::size_t index) {
    auto& row = snapshot.Nodes[index];
    const auto inside = std::span(snapshot.Nodes).subspan(index + 1);
    if (row.Name.empty() && row.Role == "AXRow") {
        std::vector<std::string> words;
        for (const auto& node : inside)
            if (words.size() < textsInRowName && text::IsOneOf(node.Role, RowTextRoles) &&
                !text::Trim(node.Value).empty())
                words.push_back(Clip(node.Value, ClippedCell));
        row.Name = text::Join(words, RowTextSeparator);
        reader.Registry.Note(row.ID, row.Role, row.Name);
    }
    for (auto& node : inside)
        if (!node.IsText() && node.Context.empty()) node.Context = row.Name;
}

void Walker::titleFromText(int window, std::size_t index) {
    auto& title = std::ranges::find(snapshot.Windows, window, &AXWindow::ID)->Title;
    if (!title.empty() && title != "alert") return;
    for (const auto& node : std::span(snapshot.Nodes).subspan(index)) {
        if (!node.IsText() || node.Window != window || text::Trim(node.Value).empty()) continue;
        title = Clip(node.Value, 80);
        return;
    }
}

}  // namespace screen
