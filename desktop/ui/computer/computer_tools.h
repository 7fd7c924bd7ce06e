// What a run in the window is given of the browser and the screen. A run that nobody watches gets none of it.
#pragma once
#include "assistant/event.h"
#include "desktop/ui/computer/permission_requests.h"
#include "desktop/ui/computer/scopes.h"
#include "desktop/ui/engine/cloud_models.h"

namespace browser {
class Host;
}

namespace tools {
class Browsing;
struct RegistryOptions;
}  // namespace tools

namespace ui {

// The functions may be called from any thread, also after the run has ended.
struct WatchedRun {
    std::string ChatID, Model;
    std::optional<bool> Vision;  // the page's word on whether the model takes pictures
    std::function<void(const assistant::Event&)> Emit;
    std::function<void()> RebuildTools;
};

// Safe to use from several threads.
struct ComputerTools {
    browser::Host& Browser;
    tools::Browsing& Browsing;
    screen::Computer& Computer;
    ComputerScopes& Scopes;
    PermissionRequests& Requests;
    CloudModels& Models;

    // As the chat's scope and the system's permissions stand now.
    void Offer(base::Context& ctx, const WatchedRun& run, tools::RegistryOptions& options) const;
};

}  // namespace ui
