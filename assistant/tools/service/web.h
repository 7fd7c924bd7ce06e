// The web for the model, by way of the engine.
#pragma once
#include <memory>

#include "assistant/tool.h"

namespace tools {

enum class Browsing { No, Yes };  // whether the model has a browser too, which can search when the engine can't
std::shared_ptr<assistant::Tool> NewWebSearchTool(Browsing browsing = Browsing::No);
// Where the engine can't fetch, it does so itself, from public addresses only.
std::shared_ptr<assistant::Tool> NewWebFetchTool();

}  // namespace tools
