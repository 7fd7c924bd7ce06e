// Files that are not in UTF-8, as the model reads and writes them.
#pragma once
#include <string>
#include <string_view>

#include "base/text_encoding.h"

namespace tools {

// To follow what was read of such a file: its letters are a guess. Empty for plain UTF-8.
std::string NoteOn(text::Encoding encoding);

// Whether programs refuse such a file in other letters: it names none of its own, as a Python script may.
bool IsAlwaysUtf8(std::string_view path, std::string_view text);

// The text as the file is to hold it, which was in `encoding` and said `before`. An error when that lacks a
// letter.
base::Result<std::string> InLettersOf(std::string_view path, text::Encoding encoding, std::string_view before,
                                      std::string_view text);

}  // namespace tools
