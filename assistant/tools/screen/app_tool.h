// What the application tools share. app_tools.h registers them.
#pragma once
#include "assistant/tools/screen/tool.h"

namespace tools {

// Calls that name the same application run in their order, beside those that name others.
class InAppLane : public assistant::ConcurrencyLane {
public:
    std::string Lane(const Arguments& arguments) const override;
};

std::shared_ptr<Tool> NewListAppsTool(std::shared_ptr<screen::Controller> control);
std::shared_ptr<Tool> NewAppSnapshotTool(std::shared_ptr<screen::Controller> control);
std::shared_ptr<Tool> NewAppActTool(std::shared_ptr<screen::Controller> control);
std::shared_ptr<Tool> NewAppClickTool(std::shared_ptr<screen::Controller> control);
std::shared_ptr<Tool> NewQuitAppTool(std::shared_ptr<screen::Controller> control);

}  // namespace tools
