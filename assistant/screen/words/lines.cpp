#include "assistant/screen/words/lines.h"

#include <fmt/format.h>

#include "base/text_forms.h"

namespace screen {
namespace {

struct wordFor {
    std::string_view Role, Word;
};

constexpr wordFor subroleWords[] = {
    {"AXSwitch", "switch"},
    {"AXToggle", "toggle"},
    {"AXTabButton", "tab"},
    {"AXSearchField", "search field"},
    {"AXSecureTextField", "password field"},
    {"AXTerminal", "terminal"},
};

constexpr wordFor roleWords[] = {
    {"AXButton", "button"},
    {"AXTextField", "text field"},
    {"AXTextArea", "text area"},
    {"AXSearchField", "search field"},
    {"AXCheckBox", "checkbox"},
    {"AXRadioButton", "radio button"},
    {"AXPopUpButton", "pop-up"},
    {"AXMenuButton", "menu button"},
    {"AXComboBox", "combo box"},
    {"AXSlider", "slider"},
    {"AXIncrementor", "stepper"},
    {"AXDisclosureTriangle", "disclosure"},
    {"AXLink", "link"},
    {"AXRow", "row"},
    {"AXCell", "cell"},
    {"AXMenuItem", "menu item"},
    {"AXMenuBarItem", "menu"},
    {"AXColorWell", "color well"},
    {"AXDateTimeArea", "date field"},
    {"AXStaticText", "text"},
    {"AXSegmentedControl", "segments"},
    {"AXRadioGroup", "radio group"},
    {"AXTable", "table"},
    {"AXOutline", "outline"},
    {"AXList", "list"},
    {"AXTabGroup", "tabs"},
};

constexpr std::string_view switchRoles[] = {"AXCheckBox", "AXRadioButton", "AXDisclosureTriangle"};

}  // namespace

std::string RoleWord(const AXNode& node) {
    for (const auto& [subrole, word] : subroleWords)
        if (node.Subrole == subrole) return std::string(word);
    for (const auto& [role, word] : roleWords)
        if (node.Role == role) return std::string(word);
    return text::Lower(std::string_view(node.Role).substr(node.Role.starts_with("AX") ? 2 : 0));
}

std::string ValueWord(const AXNode& node) {
    if (!node.HasValue || node.Secure) return {};
    if (text::IsOneOf(node.Role, switchRoles)) {
        if (node.Value == "0") return "off";
        if (node.Value == "1") return "on";
        if (node.Value == "2") return "mixed";
    }
    if (node.Subrole == "AXTerminal") return text::Quote(ClipStart(node.Value, 80));
    return QuoteClipped(node.Value, 80);
}

std::string DescribeNode(const AXNode& node) {
    if (node.Role.empty()) return fmt::format("[{}]", node.ID);
    if (node.Name.empty()) return fmt::format("[{}] {}", node.ID, RoleWord(node));
    return fmt::format("[{}] {} {}", node.ID, RoleWord(node), QuoteClipped(node.Name, 80));
}

std::string NodeLine(const AXNode& node) {
    auto line = fmt::format("[{}] {}", node.ID, RoleWord(node));
    if (!node.Name.empty()) line += " " + QuoteClipped(node.Name, 80);
    if (!node.Context.empty() && node.Context != node.Name) line += " — " + Clip(node.Context, 60);
    const auto value = ValueWord(node);
    if (!value.empty() && (node.Value != node.Name || node.Role == "AXCheckBox")) line += " = " + value;
    return line + StateWords({
                      node.Enabled ? "" : "disabled",
                      node.Focused ? "focused" : "",
                      node.Selected ? "selected" : "",
                      node.InView ? "" : "out of view",
                  });
}

std::string QuoteName(const AXNode& node) {
    if (!node.Name.empty()) return QuoteClipped(node.Name, 60);
    if (!node.Role.empty()) return "a " + RoleWord(node);
    return fmt::format("element {}", node.ID);
}

std::string WindowName(const Window& window) {
    return window.Title.empty() ? window.App
                                : fmt::format("{} ({})", QuoteClipped(window.Title, 60), window.App);
}

std::string WindowLabel(const AXWindow& window) {
    auto label = fmt::format("{} [{}]", window.Kind.empty() ? "window" : window.Kind, window.ID);
    if (!window.Title.empty()) label += " " + QuoteClipped(window.Title, 80);
    return label;
}

std::string WindowList(const std::vector<AXWindow>& windows) {
    std::vector<std::string> items;
    for (const auto& window : windows)
        items.push_back(fmt::format("[{}] {}{}", window.ID, QuoteClipped(window.Title, 60),
                                    window.Minimized ? " (minimized)" : ""));
    return text::Join(items, ", ");
}

std::string Clip(std::string_view text, std::size_t characters) {
    return text::Abridge(text::OneLine(text), characters);
}

std::string ClipStart(std::string_view text, std::size_t characters) {
    const auto line = text::OneLine(text);
    const auto count = text::CountRunes(line);
    if (count <= characters) return line;
    return "…" + line.substr(text::CutRunes(line, count - characters).size());
}

std::string QuoteClipped(std::string_view text, std::size_t characters) {
    return text::Quote(Clip(text, characters));
}

std::string Capitalize(std::string_view text) {
    const auto first = text::CutRunes(text, 1);
    return text::Upper(first).append(text.substr(first.size()));
}

std::string StateWords(std::vector<std::string> words) {
    std::erase(words, "");
    return words.empty() ? "" : " (" + text::Join(words, ", ") + ")";
}

}  // namespace screen
