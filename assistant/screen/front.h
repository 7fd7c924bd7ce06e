// Keys go to whichever application is in front: this brings the one that is meant there.
#pragma once
#include "assistant/screen/computer.h"

namespace screen {

std::string FrontName(Computer& computer);    // for a refusal; never empty
std::string FrontWindow(Computer& computer);  // `"Draft" (Notes)`; empty when that cannot be told

// Both tell whether it is in front by then, and say yes where the front cannot be told. With a `pid` below 1
// the name decides.
bool BringForward(base::Context& ctx, Computer& computer, std::string_view name, int pid = 0);
bool WaitFront(base::Context& ctx, Computer& computer, std::string_view name, int pid,
               base::Context::Clock::duration limit);

}  // namespace screen
