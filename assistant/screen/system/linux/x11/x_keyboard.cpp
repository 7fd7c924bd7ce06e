/*
 * Types text and presses chords by sending fake key events through XTest. Type and Press both read
 * the layout, let it put missing symbols on spare keys, and hand single symbols to strike. Type
 * works in batches, because a text may need more spare keys than there are. The constructor puts
 * Caps Lock and the layout group into a known state before that, and the destructor restores them.
 */
#include "assistant/screen/system/linux/x11/x_keyboard.h"

#include <xcb/xtest.h>

#include <algorithm>
#include <ranges>
#include <thread>

#include "assistant/screen/system/linux/x11/x_windows.h"

namespace screen {
namespace {

constexpr xcb_keysym_t shiftKey = 0xffe1, controlKey = 0xffe3, altKey = 0xffe9, superKey = 0xffeb;
// X writes a Unicode character as 0x01000000 plus its code point, so U+1F600 is 0x0101f600 and
// lies above this bound.
constexpr xcb_keysym_t firstEmojiKey = 0x01010000;  // and whatever else lies beyond U+FFFF

// LibreOffice gathers letters for a fifth of a second and takes an emoji at once, which would overtake them.
void makeWayForEmoji(XServer& x) {
    const auto window = ActiveWindow(x);
    if (!x.Text(x.AskProperty(window, "WM_CLASS")).contains("office")) return;
    AwaitProgram(x, window);
    // Longer than the fifth of a second, and counted only after the wait for the program.
    std::this_thread::sleep_for(std::chrono::milliseconds(300));
}

}  // namespace

XKeyboard::XKeyboard(XServer& x) : x(x) {
    // The server wants this request before others of the extension. On an early return both fields
    // stay 0, so the destructor changes nothing.
    if (!x.Has(xcb_xkb_id) || !x.Await(xcb_xkb_use_extension_reply, xcb_xkb_use_extension(x, 1, 0))) return;
    const auto state = x.Await(xcb_xkb_get_state_reply, xcb_xkb_get_state(x, XCB_XKB_ID_USE_CORE_KBD));
    if (!state) return;
    capsLock = state->lockedMods & XCB_MOD_MASK_LOCK;
    group = state->lockedGroup;
    if (capsLock || group) lock(0, 0);
}

XKeyboard::~XKeyboard() {
    if (capsLock || group) lock(capsLock, group);
}

// The mask names Caps Lock alone, so Num Lock and other locked modifiers stay as they are.
void XKeyboard::lock(std::uint8_t modifiers, std::uint8_t layout) {
    xcb_xkb_latch_lock_state(x, XCB_XKB_ID_USE_CORE_KBD, XCB_MOD_MASK_LOCK, modifiers, true, layout, 0, false,
                             0);
}

// The symbol must have a key already, since the result of Find is used unchecked; both callers run
// Provide first. A missing modifier key ends it before anything is pressed.
base::Result<> XKeyboard::strike(const XLayout& layout, xcb_keysym_t symbol,
                                 std::vector<xcb_keysym_t> modifiers) {
    const auto key = *layout.Find(symbol);
    if (key.Shifted && !std::ranges::count(modifiers, shiftKey)) modifiers.push_back(shiftKey);
    std::vector<xcb_keycode_t> codes;
    for (auto modifier : modifiers) {
        const auto held = layout.Find(modifier);
        if (!held) return base::Error("the keyboard has no key for that modifier");
        codes.push_back(held->Code);
    }
    // The key comes last: it goes down after its modifiers and, in the reversed loop, up before
    // them.
    codes.push_back(key.Code);
    // In one write, so that no key stays down even if we are killed.
    for (auto code : codes) xcb_test_fake_input(x, XCB_KEY_PRESS, code, XCB_CURRENT_TIME, XCB_NONE, 0, 0, 0);
    for (auto code : codes | std::views::reverse)
        xcb_test_fake_input(x, XCB_KEY_RELEASE, code, XCB_CURRENT_TIME, XCB_NONE, 0, 0, 0);
    return x.Sync();
}

base::Result<> XKeyboard::Type(std::span<const xcb_keysym_t> symbols) {
    auto layout = TRY(XLayout::Read(x));
    while (!symbols.empty()) {
        const auto ready = symbols.first(TRY(layout.Provide(x, symbols, XLayout::Levels::Both)));
        // Starting from 0 makes an emoji at the head of a batch wait as well, as letters of the
        // batch before may still be gathering.
        for (xcb_keysym_t last = 0; auto symbol : ready) {
            if (std::exchange(last, symbol) < firstEmojiKey && symbol >= firstEmojiKey) makeWayForEmoji(x);
            // Taken before the stroke, so the time that the stroke needs is part of the pause and
            // not added to it.
            const auto next = std::chrono::steady_clock::now() + KeyPause;
            TRY(strike(layout, symbol, {}));
            std::this_thread::sleep_until(next);
        }
        // A program looks a key up when it gets round to it. By then the key must not stand for something else.
        if (std::ranges::any_of(ready, [&](auto symbol) { return layout.Find(symbol)->Spare; }))
            AwaitProgram(x, ActiveWindow(x));
        // Provide gives one symbol at least or an error, so the rest shrinks and the loop ends.
        symbols = symbols.subspan(ready.size());
    }
    return {};
}

base::Result<> XKeyboard::Press(const Chord& chord) {
    auto layout = TRY(XLayout::Read(x));
    TRY(layout.Provide(x, {&chord.Key.XSymbol, 1}, XLayout::Levels::Plain));
    std::vector<xcb_keysym_t> modifiers;
    if (chord.Control) modifiers.push_back(controlKey);
    if (chord.Option) modifiers.push_back(altKey);
    if (chord.Command) modifiers.push_back(superKey);
    if (chord.Shift) modifiers.push_back(shiftKey);
    return strike(layout, chord.Key.XSymbol, std::move(modifiers));
}

// Finds out by trying: a grab that succeeds shows that nobody holds the keyboard, and is given
// back at once. No answer, or a refusal for another reason, counts as not held.
bool IsKeyboardHeld(XServer& x) {
    const auto taken = x.Await(
        xcb_grab_keyboard_reply,
        xcb_grab_keyboard(x, true, x.Root(), XCB_CURRENT_TIME, XCB_GRAB_MODE_ASYNC, XCB_GRAB_MODE_ASYNC));
    if (taken && taken->status == XCB_GRAB_STATUS_SUCCESS) xcb_ungrab_keyboard(x, XCB_CURRENT_TIME);
    return taken && taken->status == XCB_GRAB_STATUS_ALREADY_GRABBED;
}

}  // namespace screen
