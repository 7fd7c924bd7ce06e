// The web for the model, by way of the engine.
#pragma once
#include <memory>

#include "assistant/tool.h"

namespace tools {

std::shared_ptr<assistant::Tool> NewWebSearchTool();
// Where the engine can't fetch, it does so itself, from public addresses only.
std::shared_ptr<assistant::Tool> NewWebFetchTool();

}  // namespace tools
