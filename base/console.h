// The terminal that this process was started on, if it was.
#pragma once
#include <optional>
#include <string_view>

#include "base/process.h"

namespace base {

bool IsTerminal(int descriptor);
std::optional<Terminal::Size> TerminalSize(int descriptor);  // none when it is no terminal

// All of it, at once: nothing stays in a buffer. Waits while the reader does.
Result<> Print(int descriptor, std::string_view text);

}  // namespace base
