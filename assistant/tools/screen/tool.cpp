/*
 * Fits screen tools to the computer at hand: descriptions name the keys of its system, and
 * whole-number arguments stay within a bounded range.
 */
#include "assistant/tools/screen/tool.h"

#include <algorithm>

#include "base/text.h"

namespace tools {

std::string WithSystemsKeys(const screen::Controller& control, std::string_view description) {
    if (control.Computer.Ports.System == screen::System::Mac) return std::string(description);
    return text::ReplaceAll(description, "cmd+s", "ctrl+s") +
           " This computer runs Linux: shortcuts take ctrl, and cmd is the Super key.";
}

int ScreenInt(const Arguments& arguments, std::string_view key, int fallback) {
    // Clamped before the cast, so 5000000000 becomes 1000000000 and not a wrapped int.
    constexpr std::int64_t limit = 1'000'000'000;  // leaves room to add a window's place
    return static_cast<int>(std::clamp(OptionalInt(arguments, key, fallback), -limit, limit));
}

}  // namespace tools
