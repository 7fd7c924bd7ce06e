// Points in time as the wire and the files show them, and durations as people read them.
#pragma once
#include <chrono>
#include <compare>
#include <cstdint>
#include <string>
#include <string_view>

#include "base/error.h"

namespace base {

// A point in time with the zone offset it was written in. Unset, it is the first instant of year 1.
// For measuring how long something takes, use std::chrono::steady_clock instead.
class Time {
public:
    Time() = default;
    static Time Now();  // UTC
    static Time Unix(std::int64_t seconds, std::int64_t nanoseconds = 0);
    static Result<Time> Parse(std::string_view rfc3339);
    // "Sun, 06 Nov 1994 08:49:37 GMT" and the two older forms of HTTP.
    static Result<Time> ParseHttp(std::string_view text);

    bool IsZero() const { return seconds == zeroSeconds && nanoseconds == 0; }
    std::int64_t UnixSeconds() const { return seconds; }
    std::int64_t UnixMillis() const { return seconds * 1000 + nanoseconds / 1'000'000; }
    Time Local() const;  // the same instant in this machine's zone
    Time Utc() const;

    // "2026-01-02T15:04:05.25Z": the fraction that is needed, the offset it carries.
    std::string Text() const;
    void AppendTo(std::string& out) const;  // the same, without a string of its own
    // By strftime's letters, in its own zone.
    std::string Format(const char* format) const;

    // The same instant, whatever the zones.
    friend bool operator==(const Time& a, const Time& b) {
        return a.seconds == b.seconds && a.nanoseconds == b.nanoseconds;
    }
    friend std::strong_ordering operator<=>(const Time& a, const Time& b) {
        if (auto order = a.seconds <=> b.seconds; order != 0) return order;
        return a.nanoseconds <=> b.nanoseconds;
    }
    // Durations reach 292 years; a longer distance is clamped to that.
    friend std::chrono::nanoseconds operator-(const Time& a, const Time& b);
    friend Time operator+(const Time& a, std::chrono::nanoseconds b);

private:
    static constexpr std::int64_t zeroSeconds = -62135596800;
    std::int64_t seconds = zeroSeconds;  // since 1970
    std::int32_t nanoseconds = 0;        // 0 to 999,999,999
    std::int32_t offset = 0;             // seconds east of UTC
};

// "0s", "350ms", "1.5s", "1h0m5s".
std::string DurationText(std::chrono::nanoseconds duration);
// The same form, "1h30m", "-1.5h", "250µs"; a number needs its unit, except 0.
Result<std::chrono::nanoseconds> ParseDuration(std::string_view text);

}  // namespace base
