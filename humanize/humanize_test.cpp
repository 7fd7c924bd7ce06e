#include "humanize/humanize.h"

#include <gtest/gtest.h>

namespace humanize {
namespace {

TEST(Humanize, Bytes) {
    const std::pair<std::int64_t, const char*> cases[] = {
        {0, "0 B"},
        {999, "999 B"},
        {-5000, "-5000 B"},
        {1000, "1 KB"},
        {1500, "1.5 KB"},
        {9960, "10.0 KB"},
        {10'500, "10 KB"},
        {999'999, "999 KB"},
        {2'000'000, "2 MB"},
        {15'900'000'000, "15 GB"},
        {2'500'000'000'000, "2.5 TB"},
    };
    for (const auto& [count, text] : cases) EXPECT_EQ(HumanBytes(count), text);
}

TEST(Humanize, Numbers) {
    const std::pair<std::uint64_t, const char*> cases[] = {
        {999, "999"},      {1500, "2K"},         {2500, "2K"},          {999'999, "1000K"},
        {1'000'000, "1M"}, {1'234'567, "1.23M"}, {7'000'000'000, "7B"}, {7'500'000'000, "7.5B"},
    };
    for (const auto& [count, text] : cases) EXPECT_EQ(HumanNumber(count), text);
}

}  // namespace
}  // namespace humanize
