// A text in the form that its place takes: on one line, no longer than there is room for, as a name.
#pragma once
#include <string>
#include <string_view>

#include "base/text.h"

namespace base::text {

// The words of the text, with one blank between them.
std::string OneLine(std::string_view text);

// A file's name where each has its line: a line feed in it, or a code for the terminal, would pass for
// something else.
std::string VisibleName(std::string_view name);

// The first `runes` characters, and `mark` behind them when there were more.
std::string Abridge(std::string_view text, std::size_t runes, std::string_view mark = "…");
std::string AbridgeBytes(std::string_view text, std::size_t bytes, std::string_view mark = "…");
// The same where the mark has to fit in too. `most` must leave room for it.
std::string Fit(std::string_view text, std::size_t most, std::string_view mark = "…");
std::string FitBytes(std::string_view text, std::size_t most);  // no blank stays before its "…"

// With `instead` for each character but ASCII's letters and digits, "-" and "_".
std::string PlainName(std::string_view text, char instead = '_');
// Keeps every byte in its place, and makes no "k" of the Kelvin sign: Lower promises neither.
std::string LowerAscii(std::string_view text);

}  // namespace base::text
