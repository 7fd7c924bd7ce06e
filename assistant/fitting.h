// A call's arguments as the tool's schema wants them. Models write "true" for true, and one entry for a list.
#pragma once
#include <string>
#include <vector>

#include "assistant/tool.h"

namespace assistant {

// Each value becomes one of the kind that the schema names, where it can mean only that. The others stay, for
// the tool to refuse.
Arguments FittedArguments(const sdk::ToolFunction& schema, Arguments arguments);
// One line for the model about the arguments that the schema doesn't know; empty when it knows all.
std::string UnknownArguments(const sdk::ToolFunction& schema, const Arguments& arguments);

}  // namespace assistant
