// The terminal that this process was started on, if it was, and what is said there.
#pragma once
#include <fmt/format.h>

#include <cstdio>
#include <optional>
#include <string_view>
#include <utility>

#include "base/process/process.h"
#include "base/text.h"

namespace base {

bool IsTerminal(int descriptor);
std::optional<Terminal::Size> TerminalSize(int descriptor);  // none when it is no terminal

// All of it, as it is and at once: nothing stays in a buffer. Waits while the reader does.
Result<> Print(int descriptor, std::string_view text);

// For people: whatever the values hold, no control character reaches the terminal alive (text::Visible). Unlike
// fmt::print it doesn't throw when nobody takes the text: the stream keeps the error, and the program's end can
// ask for it.
template <typename... Values>
void Print(std::FILE* to, fmt::format_string<Values...> format, Values&&... values) {
    const auto shown = text::Visible(fmt::format(format, std::forward<Values>(values)...));
    std::fwrite(shown.data(), 1, shown.size(), to);
}

}  // namespace base
