// The tools that work other applications by their numbered controls.
#pragma once
#include "assistant/registry.h"
#include "assistant/tools/screen/tool.h"

namespace tools {

// Whatever the chat's scope is: the Controller refuses at each call what that does not allow.
void RegisterAppTools(assistant::Registry& registry, const std::shared_ptr<screen::Controller>& control);

}  // namespace tools
