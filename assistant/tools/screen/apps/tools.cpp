/*
 * Holds what the app tools share: the lane that orders calls, the wording of a control's number
 * and the registration.
 */
#include "assistant/tools/screen/apps/tools.h"

#include <fmt/format.h>

#include "assistant/screen/words/matching.h"

namespace tools {

// " Numbers.app " becomes "app:numbers". The spaces must go first, or the ending would not be
// found. A name of which nothing is left, such as "...", gets no lane.
std::string InAppLane::Lane(const Arguments& arguments) const {
    auto app = TrimmedString(arguments, "app");
    if (app.ends_with(".app")) app.resize(app.size() - 4);
    const auto name = screen::NormalizeAppName(app);
    return name.empty() ? "" : "app:" + name;
}

std::string InWords(screen::Controller& control, int element) {
    const auto shown = control.Computer.Driver.Shown(element);
    return shown.empty() ? fmt::format("[{}]", element) : shown;
}

void RegisterAppTools(assistant::Registry& registry, const std::shared_ptr<screen::Controller>& control) {
    registry.Register(NewListAppsTool(control));
    registry.Register(NewAppSnapshotTool(control));
    registry.Register(NewAppActTool(control));
    registry.Register(NewQuitAppTool(control));
}

}  // namespace tools
