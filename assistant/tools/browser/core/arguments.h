// Numbers as the browser takes them.
#pragma once
#include <algorithm>
#include <chrono>

#include "assistant/tools/args/arguments.h"

namespace tools {

// Cut toward zero. A huge one stays huge: wrapped around, a mark would mean another element.
inline int SmallInt(const Arguments& arguments, std::string_view key, int fallback = 0) {
    constexpr std::int64_t most = 1'000'000'000;
    return static_cast<int>(std::clamp(OptionalInt(arguments, key, fallback), -most, most));
}

inline constexpr std::chrono::seconds LongestWait{280};

// How long to wait for something to appear, of the seconds that the model gave.
inline std::chrono::seconds WaitOf(double seconds) {
    if (!(seconds >= 1)) return std::chrono::seconds(15);
    return std::chrono::seconds(static_cast<int>(std::min<double>(seconds, LongestWait.count())));
}

}  // namespace tools
