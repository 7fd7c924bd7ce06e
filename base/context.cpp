/*
 * Ends work by cancellation or by the clock. Cancel stores the cause before it requests the stop,
 * so whoever is woken finds one; a passed deadline is noticed only when somebody asks.
 */
#include "base/context.h"

#include <algorithm>
#include <condition_variable>

namespace base {

Context::Context(Context& parent, Clock::time_point deadline)
    : parent(&parent), deadline(std::min(deadline, parent.deadline)) {
    // Runs at once if the parent was already cancelled.
    link.emplace(parent.source.get_token(), [this] { Cancel(*this->parent->Cause()); });
}

Context::Clock::time_point Context::after(Clock::duration time) {
    auto now = Clock::now();
    // Adding a huge duration to now would overflow.
    return time > Clock::time_point::max() - now ? Clock::time_point::max() : now + time;
}

void Context::Cancel(Error why) {
    if (!why.Is(ErrCancelled) && !why.Is(ErrDeadline)) why = why.WithKind(ErrCancelled);
    {
        std::lock_guard lock(mutex);
        // Past the deadline, ErrDeadline is stored whatever reason was given.
        if (!cause) cause = Clock::now() < deadline ? std::move(why) : ErrDeadline;
    }
    source.request_stop();
}

bool Context::Cancelled() const {
    return source.stop_requested() || (deadline != Clock::time_point::max() && Clock::now() >= deadline);
}

std::optional<Error> Context::Cause() const {
    std::lock_guard lock(mutex);
    if (!cause && Clock::now() >= deadline) return ErrDeadline;
    return cause;
}

Result<> Context::Check() const {
    if (!Cancelled()) return {};
    return *Cause();
}

Result<> Context::Sleep(Clock::duration time) {
    std::mutex waiting;
    // Nobody notifies it: only the stop token or the time ends the wait.
    std::condition_variable_any never;
    std::unique_lock lock(waiting);
    never.wait_until(lock, source.get_token(), std::min(after(time), deadline), [] { return false; });
    return Check();
}

}  // namespace base
