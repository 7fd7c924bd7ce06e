// The page's update settings. Every answer is the status.
#pragma once
#include "desktop/store/store.h"
#include "desktop/ui/http/call.h"
#include "desktop/ui/runs/registry.h"

namespace updater {
class Updater;
}

namespace ui {

// Safe to use from several threads. Without an updater it tells of a development build.
class Updates {
public:
    Updates(updater::Updater* updater, store::Store& store, const RunRegistry& runs)
        : updater(updater), store(store), runs(runs) {}

    base::Result<> UpdateStatus(Call& call);
    base::Result<> UpdateCheck(Call& call);
    base::Result<> UpdateInstall(Call& call);
    base::Result<> UpdateLater(Call& call);
    base::Result<> UpdateAuto(Call& call);

    // For settings that were saved by another route.
    void AutoInstallChanged(bool enabled);
    void ChannelChanged();

private:
    updater::Updater* const updater;
    store::Store& store;
    const RunRegistry& runs;
};

}  // namespace ui
