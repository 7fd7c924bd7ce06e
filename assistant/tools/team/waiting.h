// How long the tools of one round may wait, all together.
#pragma once
#include <algorithm>
#include <chrono>
#include <cstdint>

#include "assistant/tool_batch.h"

namespace tools {

using assistant::LongestWait;

struct GrantedWait {
    base::Context::Clock::duration Time;
    bool Cut;  // it is less than was asked for
};

inline GrantedWait GrantWait(const base::Context& ctx, std::int64_t seconds) {
    // Capped while they are seconds: as the clock's ticks they could overflow.
    const auto wanted = std::min(std::chrono::seconds(seconds), LongestWait);
    const auto time = assistant::ToolBatchFrom(ctx)->Wait(wanted, LongestWait);
    return {.Time = time, .Cut = time < wanted || seconds > LongestWait.count()};
}

}  // namespace tools
