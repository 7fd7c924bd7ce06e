// Runs that wait for a permission which only the person can give, in the system's settings.
#pragma once
#include <functional>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "assistant/tool_batch.h"
#include "assistant/tools/screen/options.h"
#include "desktop/ui/computer/permission_records.h"

namespace screen {
class Permissions;
}

namespace ui {

struct PermissionPatience {
    std::chrono::milliseconds Limit = assistant::LongestWait;
    std::chrono::milliseconds BetweenProbes = std::chrono::seconds(1);
};

// Safe to use from several threads. It must outlive what it gives out.
class PermissionRequests {
public:
    explicit PermissionRequests(screen::Permissions& permissions, PermissionPatience patience = {})
        : permissions(permissions), patience(patience) {}

    // `onGranted` is called before the tool hears of it; it may be missing.
    std::shared_ptr<tools::PermissionAsker> AskerFor(std::string chatID, std::function<void()> onGranted);

    // `answered`: the person has written to the run. False when no such request waits.
    bool Decline(const std::string& chatID, const std::string& id, bool answered);
    std::vector<PermissionWaiter> Waiting(const std::string& id) const;  // the oldest first

private:
    struct request;
    class asker;
    base::Result<tools::PermissionAnswer> wait(base::Context& ctx, const std::string& chatID,
                                               const std::string& id, const std::string& reason);

    screen::Permissions& permissions;
    const PermissionPatience patience;

    // Guarded by mutex.
    mutable std::mutex mutex;
    std::vector<request*> requests;  // the oldest first; one for each chat and permission
};

}  // namespace ui
