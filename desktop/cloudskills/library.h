// The skills that the account keeps for the selected workspace, with a copy on this device. Begin with Sync.
#pragma once
#include <memory>
#include <mutex>

#include "desktop/cloudskills/service.h"

namespace cloudskills {

// One for the whole program: each new key ends the one before it. Safe to use from several threads.
class Library {
public:
    ~Library();

    // When the copy is older than 15 minutes, waits for a new one until the Context ends; then it is what there
    // is, and the refresh goes on for the next caller.
    std::vector<Skill> Sync(base::Context& ctx);
    std::vector<Skill> Cached() const;  // whatever their age, without the network
    base::Result<> Forget();            // the key and the copy

private:
    struct refresh;
    void stopLocked();

    std::mutex mutex;
    std::shared_ptr<refresh> latest;  // guarded by mutex
};

}  // namespace cloudskills
