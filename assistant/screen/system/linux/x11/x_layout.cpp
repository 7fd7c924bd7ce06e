/*
 * Keeps the XTest keyboard's symbols as one row for each key code, finds the key for a symbol and
 * lends spare keys to symbols that have none. Read fills the rows; Provide changes them and sends
 * the whole table back through write. A property on the root window lists the spare keys, so that
 * a later Read can tell our symbols from the layout's own. Keys found before a Provide may stand
 * for something else after it.
 */
#include "assistant/screen/system/linux/x11/x_layout.h"

#include <algorithm>
#include <array>
#include <bit>
#include <set>

namespace screen {
namespace {

// On the root window: the spare keys that have symbols from us, so that the next call and the next run know
// them.
constexpr const char* takenKeys = "_KOVOWENLO_KEYS";
constexpr xcb_keycode_t noKey = 8;  // toolkits count from there, and take it for "none"
// One group with a plain and a Shift level. Type 1 is XKB's standard TWO_LEVEL, which Caps Lock
// does not affect.
constexpr xcb_xkb_key_sym_map_t twoLevels{.kt_index = {1}, .groupInfo = 1, .width = 2, .nSyms = 2};

}  // namespace

base::Result<XLayout> XLayout::Read(XServer& x) {
    const base::Error unreadable("the keyboard's layout cannot be read");
    const auto keyboards = x.TestDevices("keyboard");
    if (keyboards.empty() || !x.Has(xcb_xkb_id)) return unreadable;
    XLayout layout;
    layout.device = keyboards.front();
    const auto map =
        x.Await(xcb_xkb_get_map_reply, xcb_xkb_get_map(x, layout.device, XCB_XKB_MAP_PART_KEY_SYMS, 0, 0, 0, 0,
                                                       0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0));
    if (!map || map->nKeySyms == 0) return unreadable;
    const auto taken = x.Numbers(x.AskProperty(x.Root(), takenKeys));
    xcb_xkb_key_sym_map_iterator_t at{static_cast<xcb_xkb_key_sym_map_t*>(xcb_xkb_get_map_map(map.get())),
                                      map->nKeySyms};
    // The reply has an entry for every code from firstKeySym on, without gaps, so counting along
    // gives the code.
    for (auto code = map->firstKeySym; at.rem; xcb_xkb_key_sym_map_next(&at), code++) {
        const std::span symbols(xcb_xkb_key_sym_map_syms(at.data), at.data->nSyms);
        // Also true for a key that has no symbols at all.
        const bool empty = std::ranges::all_of(symbols, std::logical_not{});
        auto& key = layout.rows.emplace_back(code, *at.data, std::vector(symbols.begin(), symbols.end()),
                                             code != noKey && (empty || std::ranges::count(taken, code)));
        if (!key.Spare) continue;
        key.Shape = twoLevels;
        // Room for both levels, which places and write count on. Symbols that we put there earlier
        // are kept, so they can be used again.
        key.Symbols.resize(2);
    }
    return layout;
}

// Plain levels of all keys come before Shift levels, so Shift is used only where it must be. The
// width keeps the search in the first group: with two layouts of width 1, Symbols[1] belongs to
// the second layout and is not a shifted symbol.
std::optional<XLayout::Key> XLayout::Find(xcb_keysym_t symbol) const {
    for (std::size_t level : {0, 1})
        for (const auto& key : rows)
            if (level < key.Shape.width && level < key.Symbols.size() && key.Symbols[level] == symbol)
                return Key{key.Code, level == 1, key.Spare};
    return std::nullopt;
}

// The empty ones first.
std::vector<xcb_keysym_t*> XLayout::places(Levels levels) {
    // These point into the rows, so they hold only while no row is added or resized.
    std::vector<xcb_keysym_t*> all;
    for (int level = 0; level < (levels == Levels::Both ? 2 : 1); level++)
        for (auto& key : rows)
            if (key.Spare) all.push_back(&key.Symbols[level]);
    // Symbols from earlier calls are thus overwritten only when the empty places run out.
    std::ranges::stable_partition(all, [](auto* place) { return *place == XCB_NO_SYMBOL; });
    return all;
}

base::Result<std::size_t> XLayout::Provide(XServer& x, std::span<const xcb_keysym_t> symbols, Levels levels) {
    const auto all = places(levels);
    std::set<xcb_keysym_t> wanted;  // on spare keys
    std::size_t ready = 0;
    // Counts how far the places reach. Symbols on ordinary keys cost nothing and repeated ones
    // cost one place: with three places, 日本日語字 stops at 字 and gives 4.
    for (; ready < symbols.size(); ready++) {
        const auto key = Find(symbols[ready]);
        if ((key && !key->Spare) || wanted.contains(symbols[ready])) continue;
        if (wanted.size() == all.size()) break;
        wanted.insert(symbols[ready]);
    }
    if (ready == 0) return base::Error("the keyboard has no spare key for a character that its layout lacks");

    std::vector<xcb_keysym_t*> free;
    // A symbol that already has a place keeps it and leaves the set; what remains in it still
    // needs one.
    for (auto* place : all)
        if (wanted.erase(*place) == 0) free.push_back(place);
    if (wanted.empty()) return ready;
    // The free places suffice, because the set never grew beyond the number of places.
    for (auto place = free.begin(); auto symbol : wanted) **place++ = symbol;
    TRY(write(x));
    return ready;
}

base::Result<> XLayout::write(XServer& x) {
    std::vector<std::uint32_t> words, taken;
    std::size_t symbols = 0;
    for (const auto& key : rows) {
        // The request wants the eight bytes of a key's shape, then its symbols, key after key.
        const auto shape = std::bit_cast<std::array<std::uint32_t, 2>>(key.Shape);
        words.insert(words.end(), shape.begin(), shape.end());
        words.insert(words.end(), key.Symbols.begin(), key.Symbols.end());
        symbols += key.Symbols.size();
        if (key.Spare) taken.push_back(key.Code);
    }
    // Sent ahead of the map: if we stop in between, no symbol of ours is left on a key that is not
    // listed. Listing keys that are still empty does no harm, as they count as spare anyway.
    xcb_change_property(x, XCB_PROP_MODE_REPLACE, x.Root(), x.Atom(takenKeys), XCB_ATOM_CARDINAL, 32,
                        taken.size(), taken.data());
    // There is a first and a last row, since Read refuses a map without symbols.
    const auto first = rows.front().Code, last = rows.back().Code;
    const auto sent =
        xcb_xkb_set_map_checked(x, device, XCB_XKB_MAP_PART_KEY_SYMS, 0, first, last, 0, 0, first, rows.size(),
                                symbols, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, words.data());
    // Waits for the server's verdict, so the new symbols are in force before a key is struck.
    if (XAnswer<xcb_generic_error_t>(xcb_request_check(x, sent)))
        return base::Error("the keyboard's layout cannot be changed");
    return {};
}

}  // namespace screen
