// How the routes that configure tool servers tell the running chats to look again.
#pragma once
#include <memory>
#include <mutex>
#include <vector>

#include "base/queue.h"
#include "desktop/ui/http/call.h"

namespace ui {

// Safe to use from several threads.
class ChangeHub {
public:
    // Holds one signal at most, however many were published. Letting go of it ends the subscription.
    using Signal = std::shared_ptr<base::Queue<bool>>;
    Signal Subscribe();
    void Publish();  // never waits

private:
    std::mutex mutex;
    std::vector<Signal::weak_type> subscribers;  // guarded by mutex
};

// Publishes when `route` has succeeded.
Handler AnnouncesMCPChange(ChangeHub& hub, Handler route);

}  // namespace ui
