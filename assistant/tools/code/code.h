// Tools for work on a project: questions to language servers, notebooks, watched files, worktrees, and showing
// what was made.
#pragma once
#include <memory>
#include <string>
#include <vector>

#include "assistant/tool.h"

namespace assistant {
class TaskManager;
}
namespace lsp {
class Manager;
}

namespace tools {

// A front end that can open files beside the conversation.
class Viewer {
public:
    virtual ~Viewer() = default;
    // The paths count from the working folder; it opens on the first.
    virtual base::Result<> Show(const std::vector<std::string>& paths, const std::string& caption) = 0;
};

std::shared_ptr<assistant::Tool> NewLSPTool(std::shared_ptr<lsp::Manager> servers);
std::shared_ptr<assistant::Tool> NewNotebookEditTool();
std::shared_ptr<assistant::Tool> NewMonitorTool(assistant::TaskManager* tasks);  // which outlives the tool
std::shared_ptr<assistant::Tool> NewViewTool(std::shared_ptr<Viewer> viewer);
std::shared_ptr<assistant::Tool> NewEnterWorktreeTool();
std::shared_ptr<assistant::Tool> NewExitWorktreeTool();

}  // namespace tools
