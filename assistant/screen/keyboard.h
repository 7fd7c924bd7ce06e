// Keys and text for whatever is in front. The gates, the input lock and the record are the caller's.
#pragma once
#include "assistant/screen/controller.h"

namespace screen {

// "enter", "a", "cmd+shift+z".
base::Result<> PressKeys(InputPort& input, std::string_view combination);

// Whether the desktop itself may take it, which it does also while no window has the focus: "super+d",
// "alt+f2".
bool MayBeDesktops(std::string_view combination);

// Travels in a base::Error.
struct TypingInterrupted {
    std::size_t Typed = 0, Of = 0;  // characters
    std::string App{};
    std::string Why{};

    std::string Text() const;
};

// Types 24 characters at a time, and stops when the task or control is stopped, the person clicks or takes
// over, or another application comes to the front. `place` names where the text goes; empty: the application in
// front.
base::Result<> TypeWatched(base::Context& ctx, Controller& control, std::string_view text,
                           std::string_view place = {});

}  // namespace screen
