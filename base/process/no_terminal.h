// For who has to tell the two failures of Terminal::Start apart.
#pragma once
#include "base/error.h"

namespace base {

inline constexpr ErrorKind ErrNoTerminal{"no pseudo-terminal"};  // any other is the program's

}  // namespace base
