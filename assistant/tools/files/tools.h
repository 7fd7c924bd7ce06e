// The tools that look at and change the files of the working folder.
#pragma once
#include <memory>

#include "assistant/tool.h"

namespace tools {

std::shared_ptr<assistant::Tool> NewListTool();
std::shared_ptr<assistant::Tool> NewSearchTool();
std::shared_ptr<assistant::Tool> NewReadTool();
std::shared_ptr<assistant::Tool> NewReadFilesTool();
std::shared_ptr<assistant::Tool> NewWriteTool();
std::shared_ptr<assistant::Tool> NewEditTool();
std::shared_ptr<assistant::Tool> NewMoveTool();
std::shared_ptr<assistant::Tool> NewCopyTool();
std::shared_ptr<assistant::Tool> NewDeleteTool();

}  // namespace tools
