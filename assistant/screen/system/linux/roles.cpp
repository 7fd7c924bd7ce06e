#include "assistant/screen/system/linux/roles.h"

#include <algorithm>

#include "base/text.h"

namespace screen {
namespace {

using enum ValueFrom;

// What is not here is a group: never listed, but walked through.
constexpr std::pair<AtspiRole, Kind> kinds[] = {
    {ATSPI_ROLE_APPLICATION, {"AXApplication"}},
    {ATSPI_ROLE_PUSH_BUTTON, {"AXButton"}},
    {ATSPI_ROLE_PUSH_BUTTON_MENU, {"AXButton"}},
    {ATSPI_ROLE_TOGGLE_BUTTON, {"AXCheckBox", "AXToggle", Checked}},
    {ATSPI_ROLE_CHECK_BOX, {"AXCheckBox", "", Checked}},
    {ATSPI_ROLE_RADIO_BUTTON, {"AXRadioButton", "", Checked}},
    {ATSPI_ROLE_PAGE_TAB, {"AXRadioButton", "AXTabButton", Selected}},
    {ATSPI_ROLE_PAGE_TAB_LIST, {"AXTabGroup"}},
    {ATSPI_ROLE_COMBO_BOX, {"AXPopUpButton", "", Choice}},
    {ATSPI_ROLE_SLIDER, {"AXSlider", "", Number}},
    {ATSPI_ROLE_DIAL, {"AXSlider", "", Number}},
    {ATSPI_ROLE_SPIN_BUTTON, {"AXIncrementor", "", Number}},
    {ATSPI_ROLE_LINK, {"AXLink"}},
    {ATSPI_ROLE_CALENDAR, {"AXDateTimeArea"}},
    {ATSPI_ROLE_DATE_EDITOR, {"AXDateTimeArea"}},
    {ATSPI_ROLE_PASSWORD_TEXT, {"AXTextField", "AXSecureTextField"}},
    {ATSPI_ROLE_ENTRY, {"AXTextField", "", Text}},
    {ATSPI_ROLE_TEXT, {"AXTextField", "", Text}},
    {ATSPI_ROLE_EDITBAR, {"AXTextField", "", Text}},
    {ATSPI_ROLE_TERMINAL, {"AXTextArea", "AXTerminal", Text}},
    {ATSPI_ROLE_LABEL, {"AXStaticText", "", Name}},
    {ATSPI_ROLE_STATIC, {"AXStaticText", "", Text}},
    {ATSPI_ROLE_PARAGRAPH, {"AXStaticText", "", Text}},
    {ATSPI_ROLE_HEADING, {"AXStaticText", "", Text}},
    {ATSPI_ROLE_CAPTION, {"AXStaticText", "", Text}},
    {ATSPI_ROLE_IMAGE, {"AXImage"}},
    {ATSPI_ROLE_ICON, {"AXImage"}},
    {ATSPI_ROLE_MENU_BAR, {"AXMenuBar"}},
    {ATSPI_ROLE_MENU, {"AXMenu"}},
    {ATSPI_ROLE_POPUP_MENU, {"AXMenu"}},
    {ATSPI_ROLE_MENU_ITEM, {"AXMenuItem"}},
    {ATSPI_ROLE_CHECK_MENU_ITEM, {"AXMenuItem", "", Checked}},
    {ATSPI_ROLE_RADIO_MENU_ITEM, {"AXMenuItem", "", Checked}},
    {ATSPI_ROLE_TABLE, {"AXTable"}},
    {ATSPI_ROLE_TREE, {"AXOutline"}},
    {ATSPI_ROLE_TREE_TABLE, {"AXOutline"}},
    {ATSPI_ROLE_LIST, {"AXList"}},
    {ATSPI_ROLE_LIST_BOX, {"AXList"}},
    {ATSPI_ROLE_TABLE_ROW, {"AXRow"}},
    {ATSPI_ROLE_LIST_ITEM, {"AXRow"}},
    {ATSPI_ROLE_TREE_ITEM, {"AXRow"}},
    {ATSPI_ROLE_TABLE_CELL, {"AXStaticText", "", Text}},
    {ATSPI_ROLE_SCROLL_PANE, {"AXScrollArea"}},
    {ATSPI_ROLE_SCROLL_BAR, {"AXScrollBar", "", Number}},
    {ATSPI_ROLE_DOCUMENT_WEB, {"AXWebArea"}},
    {ATSPI_ROLE_TOOL_BAR, {"AXToolbar"}},
    {ATSPI_ROLE_RULER, {"AXRuler"}},
};

constexpr std::string_view pressWords[] = {"click",   "press",  "toggle", "jump",     "check",
                                           "uncheck", "select", "open",   "dodefault"};

bool isOneOf(AtspiRole role, std::initializer_list<AtspiRole> roles) {
    return std::ranges::count(roles, role) > 0;
}

Kind windowKind(AtspiRole role) {
    if (role == ATSPI_ROLE_FRAME) return {"AXWindow", "AXStandardWindow"};
    const bool dialog =
        isOneOf(role, {ATSPI_ROLE_DIALOG, ATSPI_ROLE_ALERT, ATSPI_ROLE_FILE_CHOOSER, ATSPI_ROLE_COLOR_CHOOSER,
                       ATSPI_ROLE_FONT_CHOOSER, ATSPI_ROLE_OPTION_PANE});
    return {"AXWindow", dialog ? "AXDialog" : "AXFloatingWindow"};
}

}  // namespace

Kind KindOf(AtspiRole role, States states, Within within) {
    if (within == Within::Application) return windowKind(role);
    if (within == Within::PopupList) return {"AXMenuItem"};
    if (within == Within::Popup && role == ATSPI_ROLE_LIST) return {"AXMenu"};
    if (within == Within::Menu && role == ATSPI_ROLE_MENU) return {"AXMenuItem"};  // in GTK it is its own menu
    if (within == Within::Row && isOneOf(role, {ATSPI_ROLE_TREE_ITEM, ATSPI_ROLE_LIST_ITEM}))
        role = ATSPI_ROLE_TABLE_CELL;
    if (isOneOf(role, {ATSPI_ROLE_TEXT, ATSPI_ROLE_ENTRY}) && states.Has(ATSPI_STATE_MULTI_LINE))
        return {"AXTextArea", "", Text};
    if (role == ATSPI_ROLE_PARAGRAPH && states.Has(ATSPI_STATE_EDITABLE)) return {"AXTextArea", "", Text};
    const auto* found = std::ranges::find(kinds, role, &std::pair<AtspiRole, Kind>::first);
    return found == std::end(kinds) ? Kind{"AXGroup"} : found->second;
}

bool IsHidden(AtspiRole role, States states, Within within) {
    if (role == ATSPI_ROLE_TOOL_TIP) return true;
    if (role == ATSPI_ROLE_APPLICATION || states.Has(ATSPI_STATE_SHOWING)) return false;
    const bool visible = states.Has(ATSPI_STATE_VISIBLE);
    switch (within) {
    // GTK's items are selectable, and visible even in a closed menu. Qt's are neither. LibreOffice's are
    // only selectable, like a hidden one of GTK's, and opaque.
    case Within::Menu:
    case Within::PopupList:
        return !visible && states.Has(ATSPI_STATE_SELECTABLE) && !states.Has(ATSPI_STATE_OPAQUE);
    case Within::Scrolling:
    case Within::Row:
        return !visible && !states.Has(ATSPI_STATE_TRANSIENT);  // Qt's cells out of view are that
    case Within::Application:
        return !states.Has(ATSPI_STATE_ICONIFIED);
    default:
        return true;
    }
}

Within WithinOfChildren(AtspiRole role, Within within) {
    if (role == ATSPI_ROLE_APPLICATION && within != Within::Scrolling) return Within::Application;
    if (role == ATSPI_ROLE_COMBO_BOX) return Within::Popup;
    if (within == Within::Popup && isOneOf(role, {ATSPI_ROLE_MENU, ATSPI_ROLE_POPUP_MENU, ATSPI_ROLE_LIST}))
        return Within::PopupList;
    if (within == Within::Menu || isOneOf(role, {ATSPI_ROLE_MENU_BAR, ATSPI_ROLE_MENU, ATSPI_ROLE_POPUP_MENU}))
        return Within::Menu;
    if (role == ATSPI_ROLE_PAGE_TAB)
        return Within::Window;  // a closed page looks like one that is scrolled away
    if (within == Within::Scrolling || within == Within::Row ||
        isOneOf(role, {ATSPI_ROLE_SCROLL_PANE, ATSPI_ROLE_DOCUMENT_WEB, ATSPI_ROLE_LIST}))
        return Within::Scrolling;
    return Within::Window;
}

bool IsGridOfCells(AtspiRole role, States states) {
    return isOneOf(role, {ATSPI_ROLE_TABLE, ATSPI_ROLE_TREE, ATSPI_ROLE_TREE_TABLE}) &&
           states.Has(ATSPI_STATE_MANAGES_DESCENDANTS);
}

std::optional<AXAction> ActionNamed(std::string_view name, AtspiRole role) {
    const auto word = text::Lower(name);
    if (text::IsOneOf(word, pressWords)) return AXAction::Press;
    if (word == "showmenu" || word == "menu") return AXAction::ShowMenu;
    if (word != "activate") return std::nullopt;
    const bool field =
        isOneOf(role, {ATSPI_ROLE_TEXT, ATSPI_ROLE_ENTRY, ATSPI_ROLE_PASSWORD_TEXT, ATSPI_ROLE_SPIN_BUTTON});
    return field ? AXAction::Confirm : AXAction::Press;
}

AXMenuMarks ShortcutOf(std::string_view binding) {
    constexpr std::pair<std::string_view, int> prefixes[] = {
        {"<Primary>", AXMenuMarks::Control}, {"<Control>", AXMenuMarks::Control},
        {"Ctrl+", AXMenuMarks::Control},     {"<Shift>", AXMenuMarks::Shift},
        {"Shift+", AXMenuMarks::Shift},      {"<Alt>", AXMenuMarks::Option},
        {"Alt+", AXMenuMarks::Option},       {"<Super>", AXMenuMarks::NoCommand},
        {"Meta+", AXMenuMarks::NoCommand},
    };
    if (const auto parts = text::Split(binding, ";"); parts.size() >= 3) binding = parts[2];
    AXMenuMarks marks{.Modifiers = AXMenuMarks::NoCommand};
    for (bool more = true; more;) {
        more = false;
        for (const auto& [prefix, bit] : prefixes) {
            if (!binding.starts_with(prefix)) continue;
            binding.remove_prefix(prefix.size());
            marks.Modifiers ^= bit;
            more = true;
        }
    }
    marks.Key = text::CutBytes(binding, 32);
    return marks;
}

}  // namespace screen
