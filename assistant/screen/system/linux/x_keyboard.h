// Presses keys by the symbols that they give, whatever the person's layout.
#pragma once
#include "assistant/screen/system/linux/x_server.h"

namespace screen {

// While it lives, Caps Lock is off, the first layout is on, and spare keys may stand for symbols that the
// layout lacks. Its end puts all that back.
class XKeyboard {
public:
    explicit XKeyboard(XServer& x);
    ~XKeyboard();
    XKeyboard(const XKeyboard&) = delete;

    base::Result<> Type(std::span<const xcb_keysym_t> symbols);
    base::Result<> Press(const Chord& chord);

private:
    struct key {
        xcb_keycode_t Code = 0;
        bool Shifted = false;
    };
    void readLayout();
    void lock(std::uint8_t modifiers, std::uint8_t group);
    base::Result<std::size_t> bindSome(std::span<const xcb_keysym_t> symbols);
    void bind(xcb_keycode_t code, xcb_keysym_t symbol);
    void letGoOfBound();
    base::Result<> strike(xcb_keysym_t symbol, std::vector<xcb_keysym_t> modifiers);

    XServer& x;
    std::map<xcb_keysym_t, key> keys;
    std::vector<xcb_keycode_t> spare;
    std::vector<xcb_keysym_t> bound;       // to the first spare keys
    std::uint8_t capsLock = 0, group = 0;  // as they were
};

}  // namespace screen
