// The system's permissions for the page: how they stand, the way to their switches, and the person's "not now".
#pragma once
#include "base/threads.h"
#include "desktop/ui/computer/holds.h"
#include "desktop/ui/computer/permission_requests.h"

namespace screen {
struct Computer;
}

namespace ui {

// Safe to use from several threads.
struct PermissionRoutes {
    screen::Computer& Computer;
    PermissionRequests& Requests;
    PersonHolds& Holds;
    const std::function<void()> Relaunch;  // may be missing

    base::Threads Relaunching{1};

    base::Result<> PermissionsRoute(Call& call) const;
    base::Result<> PermissionOpenRoute(Call& call) const;
    base::Result<> PermissionDeclineRoute(Call& call) const;
    base::Result<> PermissionRelaunchRoute(Call& call);
};

}  // namespace ui
