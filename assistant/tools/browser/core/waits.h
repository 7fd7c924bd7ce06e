// How long the browser waits.
#pragma once
#include <algorithm>
#include <chrono>

#include "assistant/tool_batch.h"

namespace tools {

using assistant::LongestWait;

// How long to wait for something to appear, of the seconds that the model gave.
inline std::chrono::seconds WaitOf(double seconds) {
    if (!(seconds >= 1)) return std::chrono::seconds(15);
    return std::chrono::seconds(static_cast<int>(std::min<double>(seconds, LongestWait.count())));
}

}  // namespace tools
