// The keys that can be pressed, and what each system calls them.
#pragma once
#include <cstdint>
#include <string_view>

namespace screen {

struct KeyCode {
    std::string_view Word;
    std::uint16_t Mac;  // the virtual key: a place on the US keyboard
    std::uint32_t XSymbol;
};

// By a word in lower case: "return", "f5". Null when there is none.
const KeyCode* FindNamedKey(std::string_view word);
// The characters that a shortcut may have: "a", "7", "/".
const KeyCode* FindCharacterKey(std::string_view character);

struct Chord {
    KeyCode Key{};
    bool Shift = false, Control = false, Option = false, Command = false;
};

}  // namespace screen
