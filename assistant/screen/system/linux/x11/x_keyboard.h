// Presses keys by the symbols that they give, whatever the person's layout.
#pragma once
#include "assistant/screen/system/linux/x11/x_layout.h"

namespace screen {

// While it lives, Caps Lock is off and the first of the person's layouts is on.
class XKeyboard {
public:
    explicit XKeyboard(XServer& x);
    ~XKeyboard();
    XKeyboard(const XKeyboard&) = delete;

    base::Result<> Type(std::span<const xcb_keysym_t> symbols);
    base::Result<> Press(const Chord& chord);

private:
    void lock(std::uint8_t modifiers, std::uint8_t group);
    base::Result<> strike(const XLayout& layout, xcb_keysym_t symbol, std::vector<xcb_keysym_t> modifiers);

    XServer& x;
    std::uint8_t capsLock = 0, group = 0;  // as they were
};

bool IsKeyboardHeld(XServer& x);  // by a program that lets no other have the keys, as an open menu does

}  // namespace screen
