// What keys do: the built-in ones, and those that the person binds in ~/.kovowenlo/keybindings.json.
#pragma once
#include <map>
#include <optional>
#include <string>
#include <vector>

#include "cli/term/keys.h"

namespace cli::tui::chat {

enum class KeyAction {
    Submit,
    Newline,
    HistoryPrevious,
    HistoryNext,
    CursorLeft,
    CursorRight,
    CursorWordLeft,
    CursorWordRight,
    CursorLineStart,
    CursorLineEnd,
    DeleteBackward,
    DeleteForward,
    DeleteWordBackward,
    Clear,
    Complete,
    ScrollUp,
    ScrollDown,
    ToggleTranscript,
    CyclePermissionMode,
    ToggleVim,

    // These have no name by which they could be bound.
    CompleteOrSubmit,
    Interrupt,
    Exit,
    Escape,
};

std::optional<KeyAction> BuiltInAction(const term::Key& key);

struct Keybindings {
    std::map<std::string, KeyAction> Overrides;  // by chord
    std::vector<std::string> Diagnostics;        // of what was left out

    std::optional<KeyAction> Find(const term::Key& key) const;
};
Keybindings LoadKeybindings();  // none when there is no file

}  // namespace cli::tui::chat
