// The layout of the keyboard that programs type on (XTest's). The person's own keyboards are never changed.
#pragma once
#include "assistant/screen/system/linux/x11/x_server.h"
#include "assistant/screen/system/linux/x11/xkb.h"

namespace screen {

// Symbols that it lacks are put on spare keys: many in one change, and they stay there. Every program reads the
// layout anew at each change, and a window manager takes a tenth of a second for that.
class XLayout {
public:
    struct Key {
        xcb_keycode_t Code = 0;
        bool Shifted = false;
        bool Spare = false;
    };
    enum class Levels { Plain, Both };  // of the spare keys; Shift would make a shortcut another one

    static base::Result<XLayout> Read(XServer& x);

    std::optional<Key> Find(xcb_keysym_t symbol) const;
    // How many of the symbols, from the first on, have a key now: one at least.
    base::Result<std::size_t> Provide(XServer& x, std::span<const xcb_keysym_t> symbols, Levels levels);

private:
    struct row {
        xcb_keycode_t Code;
        xcb_xkb_key_sym_map_t Shape;
        std::vector<xcb_keysym_t> Symbols;
        bool Spare;
    };
    std::vector<xcb_keysym_t*> places(Levels levels);
    base::Result<> write(XServer& x);

    int device = 0;
    std::vector<row> rows;  // one for each key code
};

}  // namespace screen
