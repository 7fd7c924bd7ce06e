// GCC 12's thread checker does not know the call behind std::timed_mutex::try_lock_until, and would take all
// that such a lock guards for a race. In its build, every program has this in place of the C library's.
#include <pthread.h>

#include <algorithm>
#include <chrono>

namespace {

std::chrono::nanoseconds lengthOf(const timespec& time) {
    return std::chrono::seconds(time.tv_sec) + std::chrono::nanoseconds(time.tv_nsec);
}

std::chrono::nanoseconds now(clockid_t clock) {
    timespec time{};
    clock_gettime(clock, &time);
    return lengthOf(time);
}

}  // namespace

extern "C" int pthread_mutex_clocklock(pthread_mutex_t* mutex, clockid_t clock,
                                       const timespec* until) noexcept {
    const auto left = std::min<std::chrono::nanoseconds>(lengthOf(*until) - now(clock), std::chrono::days(1));
    const auto end = now(CLOCK_REALTIME) + left;
    const auto seconds = std::chrono::floor<std::chrono::seconds>(end);
    const timespec byTheWall{seconds.count(), (end - seconds).count()};
    return pthread_mutex_timedlock(mutex, &byTheWall);
}
