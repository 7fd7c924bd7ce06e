// The threads of an object that starts one for each piece of work.
#pragma once
#include <atomic>
#include <cstddef>
#include <cstdint>
#include <functional>
#include <list>
#include <mutex>
#include <thread>

#include "base/error.h"

namespace base {

// Safe to use from several threads. It does not end the work: the owner cancels its Context first.
class Threads {
public:
    explicit Threads(std::size_t most = SIZE_MAX) : most(most) {}  // at the same time
    ~Threads() { Join(); }

    // Fails, and `work` does not run, when too many are running or after Join. What `work` throws is logged.
    Result<> Start(std::function<void()> work);
    // Waits for all of them, so none of them may call it.
    void Join();

private:
    struct running {
        std::atomic<bool> Done = false;
        std::jthread Thread;
    };
    const std::size_t most;

    // Guarded by mutex.
    std::mutex mutex;
    std::list<running> threads;
    bool joined = false;
};

}  // namespace base
