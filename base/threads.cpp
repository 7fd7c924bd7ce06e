#include "base/threads.h"

#include <system_error>

#include "base/log.h"

namespace base {

Result<> Threads::Start(std::function<void()> work) {
    std::lock_guard lock(mutex);
    if (joined) return Error("no more work is taken");
    threads.remove_if([](const running& each) { return each.Done.load(); });
    if (threads.size() >= most) return Error("too much work at once");

    auto& added = threads.emplace_back();
    try {
        added.Thread = std::jthread([&done = added.Done, work = std::move(work)]() mutable {
            try {
                work();
            } catch (const std::exception& failure) {
                log::Error("a task failed", {{"error", failure.what()}});
            }
            work =
                nullptr;  // what it holds may take long to go, and a thread that is done is joined in the lock
            done = true;
        });
    } catch (const std::system_error& refused) {
        threads.pop_back();
        return Error(std::string("start a thread: ") + refused.what());
    }
    return {};
}

void Threads::Join() {
    std::list<running> left;  // joined when the lock is gone: they may still try to start others
    std::lock_guard lock(mutex);
    joined = true;
    left.swap(threads);
}

}  // namespace base
