// What arrives from the terminal: keys, pastes and its reports. Begin with Keyboard::Read.
#pragma once
#include <memory>
#include <string>
#include <variant>
#include <vector>

#include "base/context.h"

namespace cli::term {

class Terminal;

struct Key {
    // "enter", "tab", "space", "backspace", "delete", "insert", "esc", "up", "down", "left", "right", "home",
    // "end", "pgup", "pgdown"; else the one character that was typed. Ctrl+H is "backspace".
    std::string Name;
    bool Ctrl = false, Alt = false, Shift = false;  // Shift only with named keys

    std::string Chord() const;  // "ctrl+alt+shift+up", "ctrl+c", "alt+enter", "A"
    std::string Text() const;   // what it would type, Alt or not: "a", " "; empty for other keys and with Ctrl
    bool operator==(const Key&) const = default;
};

struct Paste {
    std::string Text;  // its lines end with "\n"; control characters are still in it
    bool operator==(const Paste&) const = default;
};

struct Wheel {
    bool Up = false;
    bool operator==(const Wheel&) const = default;
};

struct Focus {
    bool Gained = false;
    bool operator==(const Focus&) const = default;
};

struct Background {
    bool Dark = true;
    bool operator==(const Background&) const = default;
};

using Input = std::variant<Key, Paste, Wheel, Focus, Background>;

inline constexpr base::ErrorKind ErrTerminalGone{"the terminal is gone"};

// Turns bytes into inputs; what it does not know is dropped. For one thread at a time.
class Keyboard {
public:
    Keyboard();
    ~Keyboard();

    // Waits for one input at least, and gives all that have arrived.
    base::Result<std::vector<Input>> Read(base::Context& ctx, Terminal& terminal);

    std::vector<Input> Add(std::string_view bytes);
    // The Esc key and the start of a longer sequence look alike: Flush says that nothing more has come.
    std::vector<Input> Flush();

private:
    struct decoder;
    const std::unique_ptr<decoder> self;
};

}  // namespace cli::term
