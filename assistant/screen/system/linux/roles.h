// AT-SPI's roles, states, actions and shortcuts in the Mac's words. Plain tables: nothing here asks a program.
#pragma once
#include <atspi/atspi-constants.h>

#include "assistant/screen/ports/accessibility.h"

namespace screen {

struct States {
    std::uint64_t Bits = 0;
    bool Has(AtspiStateType state) const { return Bits >> state & 1; }
};

// What an element lies in. The same role and states mean different things there.
enum class Within {
    Application,  // it is a window
    Window,
    Scrolling,  // what is not showing is only out of view
    Row,        // it is a cell
    Menu,       // of the menu bar: closed ones can be read and pressed
    Popup,      // it is the pop-up's list, or its text field
    PopupList,
};

enum class ValueFrom { Nothing, Name, Text, Number, Checked, Selected, Choice };

struct Kind {
    std::string_view Role{}, Subrole{};
    ValueFrom Value = ValueFrom::Nothing;
};

Kind KindOf(AtspiRole role, States states, Within within);
bool IsHidden(AtspiRole role, States states, Within within);
Within WithinOfChildren(AtspiRole role, Within within);
// Its children are cells, far too many perhaps, and the rows are ours to make.
bool IsGridOfCells(AtspiRole role, States states);

std::optional<AXAction> ActionNamed(std::string_view name, AtspiRole role);
// GTK's "s;<Alt>f:s;<Primary>s" and Qt's "Ctrl+S".
AXMenuMarks ShortcutOf(std::string_view binding);

}  // namespace screen
