// Rarely needed tools, in groups that the model is offered when the person's words call for them.
#pragma once
#include "assistant/registry.h"

namespace tools {

// Of the tools that the registry has by now. A group without any is not defined.
void DefineToolGroups(assistant::Registry& registry);

}  // namespace tools
