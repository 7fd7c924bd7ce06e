#include "assistant/screen/system/linux/x_keyboard.h"

#include <xcb/xtest.h>
// A field of that header is called so.
#define explicit explicit_
#include <xcb/xkb.h>
#undef explicit

#include <algorithm>
#include <ranges>
#include <thread>

#include "assistant/screen/system/linux/x_windows.h"

namespace screen {
namespace {

constexpr xcb_keysym_t shiftKey = 0xffe1, controlKey = 0xffe3, altKey = 0xffe9, superKey = 0xffeb;
constexpr std::chrono::milliseconds keyPause{3};

}  // namespace

XKeyboard::XKeyboard(XServer& x) : x(x) {
    readLayout();
    if (!x.Has(xcb_xkb_id) || !x.Await(xcb_xkb_use_extension_reply, xcb_xkb_use_extension(x, 1, 0))) return;
    const auto state = x.Await(xcb_xkb_get_state_reply, xcb_xkb_get_state(x, XCB_XKB_ID_USE_CORE_KBD));
    if (!state) return;
    capsLock = state->lockedMods & XCB_MOD_MASK_LOCK;
    group = state->lockedGroup;
    if (capsLock || group) lock(0, 0);
}

XKeyboard::~XKeyboard() {
    letGoOfBound();
    if (capsLock || group) lock(capsLock, group);
}

void XKeyboard::readLayout() {
    const auto* setup = xcb_get_setup(x);
    if (!setup) return;
    const int count = setup->max_keycode - setup->min_keycode + 1;
    const auto map =
        x.Await(xcb_get_keyboard_mapping_reply, xcb_get_keyboard_mapping(x, setup->min_keycode, count));
    if (!map || map->keysyms_per_keycode < 2) return;
    for (int index = 0; index < count; index++) {
        const auto code = xcb_keycode_t(setup->min_keycode + index);
        const std::span symbols(xcb_get_keyboard_mapping_keysyms(map.get()) + index * map->keysyms_per_keycode,
                                map->keysyms_per_keycode);
        if (std::ranges::all_of(symbols, std::logical_not{})) spare.push_back(code);
        keys.try_emplace(symbols[0], key{code, false});
        keys.try_emplace(symbols[1], key{code, true});
    }
    std::erase(spare, 8);  // toolkits count keys from there, and take it for "none"
}

void XKeyboard::lock(std::uint8_t modifiers, std::uint8_t layout) {
    xcb_xkb_latch_lock_state(x, XCB_XKB_ID_USE_CORE_KBD, XCB_MOD_MASK_LOCK, modifiers, true, layout, 0, false,
                             0);
}

void XKeyboard::bind(xcb_keycode_t code, xcb_keysym_t symbol) {
    const xcb_keysym_t bothLevels[] = {symbol, symbol};  // one alone would be made lower case
    xcb_change_keyboard_mapping(x, 1, code, 2, bothLevels);
}

// A program looks a key up when it gets round to it: bound anew before that, it would give the wrong symbol.
void XKeyboard::letGoOfBound() {
    if (bound.empty()) return;
    AwaitProgram(x, ActiveWindow(x));
    for (std::size_t i = 0; i < bound.size(); i++) {
        bind(spare[i], XCB_NO_SYMBOL);
        keys.erase(bound[i]);
    }
    bound.clear();
}

// How many of the symbols, from the first on, now have a key.
base::Result<std::size_t> XKeyboard::bindSome(std::span<const xcb_keysym_t> symbols) {
    letGoOfBound();
    std::size_t ready = 0;
    for (auto symbol : symbols) {
        if (!keys.contains(symbol)) {
            if (bound.size() == spare.size()) break;
            keys[symbol] = {spare[bound.size()]};
            bind(spare[bound.size()], symbol);
            bound.push_back(symbol);
        }
        ready++;
    }
    if (ready == 0) return base::Error("the keyboard has no spare key for a character that its layout lacks");
    return ready;
}

base::Result<> XKeyboard::strike(xcb_keysym_t symbol, std::vector<xcb_keysym_t> modifiers) {
    if (keys.at(symbol).Shifted && !std::ranges::count(modifiers, shiftKey)) modifiers.push_back(shiftKey);
    std::vector<xcb_keycode_t> codes;
    for (auto modifier : modifiers) {
        if (!keys.contains(modifier)) return base::Error("the keyboard has no key for that modifier");
        codes.push_back(keys.at(modifier).Code);
    }
    codes.push_back(keys.at(symbol).Code);
    // In one write, so that no key stays down even if we are killed.
    for (auto code : codes) xcb_test_fake_input(x, XCB_KEY_PRESS, code, XCB_CURRENT_TIME, XCB_NONE, 0, 0, 0);
    for (auto code : codes | std::views::reverse)
        xcb_test_fake_input(x, XCB_KEY_RELEASE, code, XCB_CURRENT_TIME, XCB_NONE, 0, 0, 0);
    return x.Sync();
}

base::Result<> XKeyboard::Type(std::span<const xcb_keysym_t> symbols) {
    while (!symbols.empty()) {
        const auto ready = TRY(bindSome(symbols));
        for (auto symbol : symbols.first(ready)) {
            const auto next = std::chrono::steady_clock::now() + keyPause;
            TRY(strike(symbol, {}));
            std::this_thread::sleep_until(next);
        }
        symbols = symbols.subspan(ready);
    }
    return {};
}

base::Result<> XKeyboard::Press(const Chord& chord) {
    TRY(bindSome({&chord.Key.XSymbol, 1}));
    std::vector<xcb_keysym_t> modifiers;
    if (chord.Control) modifiers.push_back(controlKey);
    if (chord.Option) modifiers.push_back(altKey);
    if (chord.Command) modifiers.push_back(superKey);
    if (chord.Shift) modifiers.push_back(shiftKey);
    return strike(chord.Key.XSymbol, std::move(modifiers));
}

}  // namespace screen
