// Puts the work on one application in order, whichever chat it comes from.
#pragma once
#include <map>
#include <mutex>

#include "base/turn.h"

namespace screen {

// One for the process. Safe to use from several threads. Who also needs the input lock takes this one first.
class AppLocks {
public:
    base::Result<base::Turn::Held> Take(base::Context& ctx, int pid) { return turnOf(pid).Take(ctx); }

private:
    base::Turn& turnOf(int pid) {
        std::lock_guard lock(mutex);
        return turns[pid];
    }

    // Guarded by mutex. None is ever removed: somebody may be waiting for it.
    std::mutex mutex;
    std::map<int, base::Turn> turns;
};

}  // namespace screen
