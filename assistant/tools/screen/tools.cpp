/*
 * Chooses which screen tools a registry gets by the model's vision, the availability of captures
 * and the chat's scope. The scope is read during registration, so changing it later adds and
 * removes nothing here.
 */
#include "assistant/tools/screen/tools.h"

#include "assistant/screen/controller.h"
#include "assistant/tools/screen/apps/tools.h"

namespace tools {

void RegisterScreenTools(assistant::Registry& registry, const ScreenCaptureOptions& options) {
    const auto& control = options.Control;
    if (!options.VisionModel || !control) return;
    // Without captures, screenshot, list_windows, app_click and the pointer and keyboard tools are
    // left out; open_app still needs full scope.
    if (!options.Captures) {
        if (control->Scope() == screen::ScopeFull) registry.Register(NewOpenAppTool(control));
        return RegisterAppTools(registry, control);
    }
    registry.Register(NewScreenshotTool(options));
    registry.Register(NewListWindowsTool(control));
    if (control->Scope() == screen::ScopeFull) {
        registry.Register(NewComputerMoveTool(control));
        registry.Register(NewComputerClickTool(control));
        registry.Register(NewComputerDragTool(control));
        registry.Register(NewComputerScrollTool(control));
        registry.Register(NewComputerTypeTool(control));
        registry.Register(NewComputerKeyTool(control));
        registry.Register(NewOpenAppTool(control));
        registry.Register(NewRaiseWindowTool(control));
    }
    RegisterAppTools(registry, control);
    registry.Register(NewAppClickTool(control));
}

void RegisterPermissionTool(assistant::Registry& registry, std::shared_ptr<PermissionAsker> asker) {
    // Registration belongs to no call, so the question gets a context of its own. The asker is
    // moved only after it has answered.
    base::Context background;
    if (!asker->Permissions(background).empty()) registry.Register(NewRequestPermissionTool(std::move(asker)));
}

}  // namespace tools
