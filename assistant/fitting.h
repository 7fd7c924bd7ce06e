// A call's arguments as the tool's schema wants them. Models write "true" for true, and one entry for a list.
#pragma once
#include <string>
#include <vector>

#include "assistant/tool.h"

namespace assistant {

// Each value becomes one of the kind that the schema names, where it can mean only that. The others stay, for
// the tool to refuse.
Arguments FittedArguments(const sdk::ToolFunction& schema, Arguments arguments);
// What the model has to know of fitted arguments: which of them the tool doesn't take, or not so. Empty: it
// takes all.
std::string IgnoredArguments(const sdk::ToolFunction& schema, const Arguments& arguments);

}  // namespace assistant
