// Tool servers write their schemas by hand, and strict providers refuse a whole request for one that isn't
// complete.
#pragma once
#include "sdk/tool.h"

namespace orchestrator {

// Gives the arguments what such providers ask for. The tool itself still checks them.
void repairToolSchema(sdk::Tool& tool);
// The tool by names, types and descriptions alone: providers differ in all else that a schema may hold.
sdk::Tool plainTool(const sdk::Tool& tool);

}  // namespace orchestrator
