// The tools that look at the person's screen and work it. Begin with RegisterScreenTools.
#pragma once
#include "assistant/registry.h"
#include "assistant/tools/screen/options.h"

namespace tools {

// Those of pointer and keyboard only when the chat's scope is "full" at this moment.
void RegisterScreenTools(assistant::Registry& registry, const ScreenCaptureOptions& options);
// Only when the asker knows of any permission.
void RegisterPermissionTool(assistant::Registry& registry, std::shared_ptr<PermissionAsker> asker);

std::shared_ptr<assistant::Tool> NewScreenshotTool(const ScreenCaptureOptions& options);
std::shared_ptr<assistant::Tool> NewListWindowsTool(std::shared_ptr<screen::Controller> control);

std::shared_ptr<assistant::Tool> NewComputerMoveTool(std::shared_ptr<screen::Controller> control);
std::shared_ptr<assistant::Tool> NewComputerClickTool(std::shared_ptr<screen::Controller> control);
std::shared_ptr<assistant::Tool> NewComputerDragTool(std::shared_ptr<screen::Controller> control);
std::shared_ptr<assistant::Tool> NewComputerScrollTool(std::shared_ptr<screen::Controller> control);
std::shared_ptr<assistant::Tool> NewComputerTypeTool(std::shared_ptr<screen::Controller> control);
std::shared_ptr<assistant::Tool> NewComputerKeyTool(std::shared_ptr<screen::Controller> control);
std::shared_ptr<assistant::Tool> NewOpenAppTool(std::shared_ptr<screen::Controller> control);
std::shared_ptr<assistant::Tool> NewRaiseWindowTool(std::shared_ptr<screen::Controller> control);

std::shared_ptr<assistant::Tool> NewRequestPermissionTool(std::shared_ptr<PermissionAsker> asker);

}  // namespace tools
