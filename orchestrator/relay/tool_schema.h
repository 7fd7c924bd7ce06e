// Tool servers write their schemas by hand, and strict providers refuse a whole request for one that isn't
// complete.
#pragma once
#include "sdk/tool.h"

namespace orchestrator {

// Gives the arguments what such providers ask for. The tool itself still checks them.
void repairToolSchema(sdk::Tool& tool);
// Leaves only what the arguments are called, mean and hold. Limits, patterns and examples are refused in the
// form of any draft but the newest.
void simplifyToolSchema(sdk::Tool& tool);

}  // namespace orchestrator
