// The styles of the terminal chat. The colours are the terminal's own, so they suit any background.
#pragma once
#include "cli/term/row.h"

namespace cli::tui::theme {

inline constexpr term::Style Bold{.Bold = true};
inline constexpr term::Style Faint{.Faint = true};  // details and frames
inline constexpr term::Style User{.Bold = true, .Colour = 4};
inline constexpr term::Style Assistant{.Bold = true, .Colour = 3};
inline constexpr term::Style Tool{.Bold = true, .Colour = 2};
inline constexpr term::Style Notice{.Bold = true, .Faint = true};
inline constexpr term::Style Hint{.Colour = 8};
inline constexpr term::Style Failure{.Colour = 1};
inline constexpr term::Style Removed{.Colour = 1};
inline constexpr term::Style Added{.Colour = 2};
inline constexpr term::Style Cursor{.Reverse = true};

}  // namespace cli::tui::theme
