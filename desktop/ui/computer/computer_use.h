// The routes with which the person sets a chat's scope, takes the screen, and stops it all.
#pragma once
#include "desktop/ui/computer/live_views.h"
#include "desktop/ui/computer/scopes.h"
#include "desktop/ui/engine/cloud_models.h"

namespace ui {

// Safe to use from several threads.
struct ComputerUse {
    screen::Computer& Computer;
    ComputerScopes& Scopes;
    LiveViews& Views;
    CloudModels& Models;

    // Both end the chat's live view and have its controller refuse every action; false when it has none.
    bool Interrupt(const std::string& chatID) const;  // until its next run
    bool Stop(const std::string& chatID) const;       // until it is given a scope again

    base::Result<> ComputerUseStateRoute(Call& call) const;
    base::Result<> ComputerUseScopeRoute(Call& call) const;
    base::Result<> ComputerUseStopRoute(Call& call) const;
    base::Result<> ComputerUseTakeRoute(Call& call) const;
    base::Result<> ComputerUseKeepRoute(Call& call) const;  // a hold that would end by itself no longer does
};

}  // namespace ui
