#include "base/time.h"

#include <gtest/gtest.h>

#include "testing/home.h"

namespace base {
namespace {

using namespace std::chrono_literals;

TEST(Time, ReadsAndWritesRfc3339) {
    const struct {
        const char* text;
        std::int64_t seconds;
        // Null means that the text must come back as it was read. The third case differs, as
        // digits past the nanosecond are dropped and closing zeros are not written.
        const char* written = nullptr;
    } cases[] = {
        {"1970-01-01T00:00:00Z", 0},
        {"2026-01-02T15:04:05.25Z", 1767366245},
        {"2026-01-02T15:04:05.250000000999Z", 1767366245, "2026-01-02T15:04:05.25Z"},
        {"2026-01-02T15:04:05+02:00", 1767359045},
        {"2024-02-29T23:30:00-03:30", 1709262000},
        {"1969-12-31T23:59:59.999999999Z", -1},
        {"0001-01-01T00:00:00Z", -62135596800},
    };
    for (const auto& c : cases) {
        auto time = Time::Parse(c.text);
        ASSERT_TRUE(time) << time.error().Text();
        // Seconds count in UTC and round down: 15:04:05+02:00 is 7200 less than 15:04:05Z, and a
        // nanosecond before 1970 is -1, not 0.
        EXPECT_EQ(time->UnixSeconds(), c.seconds) << c.text;
        EXPECT_EQ(time->Text(), c.written ? c.written : c.text);
    }
    for (auto text :
         {"", "2026-01-02", "2026-02-29T00:00:00Z", "2026-01-02T24:00:00Z", "2026-01-02T15:04:05",
          "2026-01-02T15:04:05.Z", "2026-01-02T15:04:05+0200", "2026-1-2T15:04:05Z", "2026-01-02T15:04:05Z "})
        EXPECT_FALSE(Time::Parse(text)) << text;
    EXPECT_TRUE(Time().IsZero());
    EXPECT_EQ(Time().Text(), "0001-01-01T00:00:00Z");
}

TEST(Time, ReadsHttpDates) {
    for (auto text :
         {"Sun, 06 Nov 1994 08:49:37 GMT", "Sunday, 06-Nov-94 08:49:37 GMT", "Sun Nov  6 08:49:37 1994"})
        EXPECT_EQ(Time::ParseHttp(text).value_or(Time()).Text(), "1994-11-06T08:49:37Z") << text;
    EXPECT_EQ(Time::ParseHttp("Sunday, 06-Nov-22 08:49:37 GMT").value_or(Time()).Text(),
              "2022-11-06T08:49:37Z");
    // "anF" lies across the border of Jan and Feb, so a plain search in a joined list of month
    // names would find it.
    for (auto text : {"", "soon", "Sun, 31 Nov 1994 08:49:37 GMT", "Sun, 06 Nov 1994 8:49:37 GMT", "a b c d e",
                      "Sun, 06 anF 1994 08:49:37 GMT", "Sun, 06 Nov 1994 08:49:37"})
        EXPECT_FALSE(Time::ParseHttp(text)) << text;
}

TEST(Time, ComparesInstantsAndClampsDistances) {
    auto time = *Time::Parse("2026-01-02T15:04:05+02:00");
    EXPECT_EQ(time, time.Utc());
    EXPECT_EQ(time.Utc().Text(), "2026-01-02T13:04:05Z");
    EXPECT_EQ((time + -5500ms).Text(), "2026-01-02T15:03:59.5+02:00");
    EXPECT_EQ((time + 1500ms) - time, 1500ms);
    // Some 2025 years lie between the two, but 64 bits of nanoseconds hold about 292, so the
    // distance stops at the limit.
    EXPECT_EQ(time - Time(), std::chrono::nanoseconds::max());
    EXPECT_EQ(Time() - time, std::chrono::nanoseconds::min());
    EXPECT_LT(Time(), time);
}

TEST(Time, FormatsInItsOwnZone) {
    test::Variable zone("TZ", "Europe/Berlin");
    // The C library has to read TZ anew before local times follow it.
    tzset();
    auto time = *Time::Parse("2026-07-02T13:04:05Z");
    EXPECT_EQ(time.Format("%Y-%m-%d %H:%M %Z"), "2026-07-02 13:04 GMT");
    EXPECT_EQ(time.Local().Format("%a %H:%M %Z %z"), "Thu 15:04 CEST +0200");
    EXPECT_EQ(time.Format(""), "");
}

TEST(Duration, ReadsAndWritesItsText) {
    // The last case has no positive counterpart in 64 bits, so simply turning its sign around
    // would overflow.
    const std::pair<std::chrono::nanoseconds, const char*> cases[] = {
        {0ns, "0s"},
        {1ns, "1ns"},
        {1100ns, "1.1µs"},
        {350ms, "350ms"},
        {1500ms, "1.5s"},
        {65s, "1m5s"},
        {3605s, "1h0m5s"},
        {-90min, "-1h30m0s"},
        {100h, "100h0m0s"},
        {1s + 1ns, "1.000000001s"},
        {std::chrono::nanoseconds::min(), "-2562047h47m16.854775808s"},
    };
    for (const auto& [duration, text] : cases) {
        EXPECT_EQ(DurationText(duration), text);
        EXPECT_EQ(ParseDuration(text).value_or(-1ns), duration) << text;
    }
    EXPECT_EQ(*ParseDuration("1h30m"), 90min);
    EXPECT_EQ(*ParseDuration("-1.5h"), -90min);
    EXPECT_EQ(*ParseDuration("+.5s"), 500ms);
    EXPECT_EQ(*ParseDuration("0"), 0s);
    for (auto text : {"", "5", "-", ".s", "1 s", "1x", "s", "9999999h", "1h-5m", "99999999999999999999ns"})
        EXPECT_FALSE(ParseDuration(text)) << text;
}

}  // namespace
}  // namespace base
