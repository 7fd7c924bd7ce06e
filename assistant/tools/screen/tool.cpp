#include "assistant/tools/screen/tool.h"

#include <algorithm>

namespace tools {

int ScreenInt(const Arguments& arguments, std::string_view key, int fallback) {
    constexpr std::int64_t limit = 1'000'000'000;  // leaves room to add a window's place
    return static_cast<int>(std::clamp(OptionalInt(arguments, key, fallback), -limit, limit));
}

}  // namespace tools
