// Puts the staged update in the running bundle's place. Wherever this is killed, a whole bundle stands there.
#pragma once
#include "desktop/updater/staging.h"

namespace updater {

inline constexpr base::ErrorKind ErrNeedsPermission{"installing this update needs your permission"};

struct RestartRequest {
    bool Interactive = false;  // an administrator may be asked
    bool ShowWindow = false;   // at the new version's first start
    bool operator==(const RestartRequest&) const = default;
};

// Of an archive that has passed VerifyDownload. The caller starts the new version.
base::Result<> DoUpgrade(base::Context& ctx, const Installation& own, RestartRequest request);
base::Result<> DoUpgradeAtStartup(base::Context& ctx, const Installation& own);  // verifies it first

// For the new version's first start, which the marker tells.
bool UpgradeShowsWindow(const Installation& own);
base::Result<> DoPostUpgradeCleanup(const Installation& own);

// What an installation that was killed has left behind. Only while no other copy runs.
void RemoveLeftovers(const Installation& own);

}  // namespace updater
