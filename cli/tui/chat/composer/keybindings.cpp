/*
 * Turns keys into actions by comparing chords, strings such as "ctrl+a". One table gives each
 * action its name for the file and its built-in chords. LoadKeybindings normalises the chords of
 * the person's file and collects the usable ones as overrides, with a message for most that are
 * refused. Find looks only at these overrides and BuiltInAction only at the table, so a caller has
 * to ask both.
 */
#include "cli/tui/chat/composer/keybindings.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/json/json.h"
#include "base/text.h"
#include "config/terminal.h"

namespace cli::tui::chat {
namespace {

using enum KeyAction;

constexpr std::uint64_t largestFile = 1 << 20;

// Chords are separated by blanks and must be spelled as Key::Chord() spells them. An action
// without a name can't be bound in the file, and one without chords has no built-in key.
constexpr struct {
    KeyAction Action;
    std::string_view Name;
    std::string_view Chords;  // built in
} actions[] = {
    {Submit, "input:submit", ""},
    {Newline, "input:newline", "ctrl+j alt+enter shift+enter"},
    {HistoryPrevious, "input:historyPrevious", "up ctrl+p"},
    {HistoryNext, "input:historyNext", "down ctrl+n"},
    {CursorLeft, "input:cursorLeft", "left ctrl+b"},
    {CursorRight, "input:cursorRight", "right ctrl+f"},
    {CursorWordLeft, "input:cursorWordLeft", "alt+left ctrl+left alt+b alt+B"},
    {CursorWordRight, "input:cursorWordRight", "alt+right ctrl+right alt+f alt+F"},
    {CursorLineStart, "input:cursorLineStart", "home ctrl+a"},
    {CursorLineEnd, "input:cursorLineEnd", "end ctrl+e"},
    {DeleteBackward, "input:deleteBackward", "backspace ctrl+h"},
    {DeleteForward, "input:deleteForward", "delete ctrl+k"},
    {DeleteWordBackward, "input:deleteWordBackward", "ctrl+w alt+backspace"},
    {Clear, "input:clear", "ctrl+u"},
    {Complete, "input:complete", "tab"},
    {ScrollUp, "view:scrollUp", "pgup"},
    {ScrollDown, "view:scrollDown", "pgdown"},
    {ToggleTranscript, "view:toggleTranscript", "ctrl+o"},
    {CyclePermissionMode, "app:cyclePermissionMode", "shift+tab"},
    {ToggleVim, "app:toggleVim", ""},
    {CompleteOrSubmit, "", "enter"},
    {Interrupt, "", "ctrl+c"},
    {Exit, "", "ctrl+d"},
    {Escape, "", "esc"},
};

// Builds a key and lets it spell itself, so the order of modifiers, their aliases, capitals and
// blanks don't matter: "Control + Y" becomes "ctrl+y".
std::string normaliseChord(std::string_view written) {
    term::Key key;
    const auto lower = text::Lower(written);
    for (auto part : text::Split(lower, "+")) {
        part = text::Trim(part);
        if (part == "alt" || part == "opt" || part == "option" || part == "meta")
            key.Alt = true;
        else if (part == "ctrl" || part == "control")
            key.Ctrl = true;
        else if (part == "shift")
            key.Shift = true;
        else
            key.Name = part;
    }
    return key.Chord();
}

// Empty for a key that can't be bound.
std::string keyChord(const term::Key& key) {
    // Alt is disregarded next to Ctrl, so ctrl+alt+a finds what is bound to ctrl+a. With Ctrl only
    // the listed letters can be looked up.
    if (key.Ctrl)
        return key.Name.size() == 1 && std::string_view("abefgjknoprtuvwy").contains(key.Name)
                   ? "ctrl+" + key.Name
                   : "";
    if (key.Shift || key.Name == "esc" || key.Name == "space" || key.Name == "insert") return "";
    // Chords from the file are in lower case, so a typed "Q" has to become "q" to find its
    // binding.
    return text::Lower(key.Chord());
}

void addBinding(Keybindings& bindings, const std::string& chord, std::string_view name) {
    // An empty name would match the first nameless action, CompleteOrSubmit, which is why it is
    // refused separately below.
    const auto* known = std::ranges::find(actions, name, [](const auto& action) { return action.Name; });
    // Tested first, so these two chords get this message whatever action they were given.
    if (chord == "ctrl+c" || chord == "ctrl+d")
        bindings.Diagnostics.push_back(fmt::format("{} cannot be rebound (it is {}); ignoring", chord,
                                                   chord == "ctrl+c" ? "interrupt" : "exit"));
    else if (name.empty() || known == std::end(actions))
        bindings.Diagnostics.push_back(
            fmt::format("unknown action {} for {}; ignoring", text::Quote(name), chord));
    else if (!chord.empty())
        bindings.Overrides[chord] = known->Action;
}

}  // namespace

std::optional<KeyAction> BuiltInAction(const term::Key& key) {
    // The exact chord is tried first: alt+left has its own action, while alt+up isn't listed and
    // falls back to up. The fallback key has no Alt, so it recurses just once. Case counts here,
    // hence both alt+b and alt+B in the table.
    const auto chord = key.Chord();
    for (const auto& action : actions)
        if (text::IsOneOf(chord, text::Words(action.Chords))) return action.Action;
    // An Esc right before another key reads as Alt.
    if (key.Alt && key.Text().empty())
        return BuiltInAction({.Name = key.Name, .Ctrl = key.Ctrl, .Shift = key.Shift});
    return std::nullopt;
}

std::optional<KeyAction> Keybindings::Find(const term::Key& key) const {
    // An unbindable key gives an empty chord, which addBinding never stores, so it isn't found.
    const auto found = Overrides.find(keyChord(key));
    if (found == Overrides.end()) return std::nullopt;
    return found->second;
}

Keybindings LoadKeybindings() {
    const auto path = config::KeybindingsFile.Path().value_or("");
    const auto content = files::ReadRegular(path, largestFile);
    // A file that can't be read leaves the overrides empty without a message.
    if (!content) return {};
    // All values must be strings; a single number among them rejects the whole file.
    const auto written = json::Read<std::map<std::string, std::string>>(*content);
    if (!written) return {.Diagnostics = {path + " is not valid JSON; using the default keybindings"}};
    Keybindings bindings;
    // The map goes through the chords in byte order, capitals first. When two spellings mean the
    // same chord the later one wins, so "ctrl+a" beats "Ctrl+A".
    for (const auto& [chord, action] : *written)
        addBinding(bindings, normaliseChord(chord), text::Trim(action));
    return bindings;
}

}  // namespace cli::tui::chat
