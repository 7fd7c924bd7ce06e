// Clocks, and the one figure that stands for many rounds.
#pragma once
#include <algorithm>
#include <chrono>
#include <ctime>
#include <vector>

namespace bench {

// Reads the processor time used by the calling thread or the whole process, times a piece of work
// by the steady clock, and picks the middle of several figures.
inline double SecondsOn(clockid_t clock) {
    std::timespec now{};
    ::clock_gettime(clock, &now);
    return static_cast<double>(now.tv_sec) + static_cast<double>(now.tv_nsec) / 1e9;
}
inline double ThreadSeconds() { return SecondsOn(CLOCK_THREAD_CPUTIME_ID); }
inline double ProcessSeconds() { return SecondsOn(CLOCK_PROCESS_CPUTIME_ID); }

template <typename Work>
double MillisecondsOf(const Work& work) {
    const auto started = std::chrono::steady_clock::now();
    work();
    return std::chrono::duration<double, std::milli>(std::chrono::steady_clock::now() - started).count();
}

inline double Median(std::vector<double> values) {
    std::ranges::sort(values);
    // Needs at least one value; an even number gives the upper of the two in the middle, so 1, 2,
    // 3, 4 gives 3.
    return values[values.size() / 2];
}

}  // namespace bench
