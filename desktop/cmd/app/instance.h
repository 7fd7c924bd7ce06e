// Only one copy runs for one home folder: the one that holds a lock beside the database. The system releases it
// however that copy ends.
#pragma once
#include <optional>
#include <string>
#include <vector>

#include "base/context.h"
#include "base/descriptor.h"

namespace app {

// These three are for a copy that has no Instance: closing the file would give up its lock.
bool AnotherCopyRuns();
bool SameProgramRuns();  // and not an older or newer one
bool HandToRunningCopy(const std::string& address);  // false when none takes it

class Instance {
public:
    // Sends the running copy the hand-off signal, and waits until it has gone with its engine and its ports.
    static base::Result<Instance> TakeOver(base::Context& ctx);

    base::Result<std::string> NextAddress(base::Context& ctx);  // that a later start has handed over

private:
    base::Descriptor lock, addresses;
    std::string unread;
};

}  // namespace app
