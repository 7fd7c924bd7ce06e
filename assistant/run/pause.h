// Holds a session's turn, and those of its agents, between two steps.
#pragma once
#include <condition_variable>
#include <mutex>

#include "base/context.h"

namespace assistant {

// Safe to use from several threads.
class Pause {
public:
    void Begin() {
        std::lock_guard lock(mutex);
        paused = true;
    }
    void End() {
        std::lock_guard lock(mutex);
        paused = false;
        ended.notify_all();
    }
    bool IsOn() const {
        std::lock_guard lock(mutex);
        return paused;
    }
    // An error: the Context has ended first.
    base::Result<> WaitForEnd(base::Context& ctx) {
        const auto wake = ctx.OnCancel([this] {
            std::lock_guard lock(mutex);
            ended.notify_all();
        });
        std::unique_lock lock(mutex);
        ended.wait_until(lock, ctx.Deadline(), [&] { return !paused || ctx.Cancelled(); });
        return paused ? ctx.Check() : base::Result<>();
    }

private:
    mutable std::mutex mutex;
    std::condition_variable ended;
    bool paused = false;  // guarded by mutex
};

}  // namespace assistant
