// What the monitor tool does in the background.
#pragma once
#include "assistant/tools/code/snapshot.h"

namespace tools {

struct Watch {
    std::string WorkingDir, Pattern;
    Snapshot Start;
    base::Context::Clock::duration Interval, Limit;
};

// The report for the model: what differs from the start, or that nothing did in time.
base::Result<std::string> WaitForChange(base::Context& ctx, const Watch& watch);

}  // namespace tools
