// Names and codes that nobody can guess.
#pragma once
#include "base/random.h"

namespace base {

// Each character with nearly the same chance: an alphabet is far smaller than a byte.
inline std::string RandomText(std::string_view alphabet, std::size_t size) {
    auto text = RandomBytes(size);
    for (char& c : text) c = alphabet[static_cast<unsigned char>(c) % alphabet.size()];
    return text;
}

}  // namespace base
