/*
 * Checks the order of versions and which texts count as releases, through the public functions
 * only. The ordering cases are a table that runs in both directions.
 */
#include "internal/updatecheck/versions.h"

#include <gtest/gtest.h>

namespace updatecheck {
namespace {

TEST(Versions, InOrder) {
    const struct {
        const char *a, *b;
        int want;
    } cases[] = {
        {"1.2.3", "1.2.10", -1},
        {"1.10.0", "1.9.9", 1},
        {"v2.0.0", " 2.0.0 ", 0},
        {"1.0.0", "1.0.0-beta", 1},
        {"1.0.0-alpha.1", "1.0.0-alpha.beta", -1},
        {"1.0.0-alpha", "1.0.0-alpha.1", -1},
        {"1.0.0-rc.2", "1.0.0-rc.10", -1},
        {"1.0.0-rc.01", "1.0.0-rc.1", 0},
        {"1.0.0-a.b", "1.0.0-a.c", -1},
        {"1.0.18446744073709551617", "1.0.18446744073709551616", 1},  // beyond 64 bits
        {"1.0", "9.9.9", 0},
        {"1.0.0+build", "2.0.0", 0},
        {"", "1.0.0", 0},
    };
    // Swapping the sides has to flip the sign, and texts that are no version give 0 both ways.
    // Newer must be true exactly where 1 is wanted.
    for (const auto& c : cases) {
        EXPECT_EQ(Compare(c.a, c.b), c.want) << c.a << " / " << c.b;
        EXPECT_EQ(Compare(c.b, c.a), -c.want) << c.b << " / " << c.a;
        EXPECT_EQ(Newer(c.a, c.b), c.want == 1) << c.a << " / " << c.b;
    }
    EXPECT_FALSE(Newer("1.2.3", "0.0.0"));  // a development build is offered nothing
}

TEST(Versions, Releases) {
    for (auto version : {"1.4.0", "v1.4.0-beta.2", " 0.0.1 "}) EXPECT_TRUE(IsRelease(version)) << version;
    // "1.4.0\n2" shows that the whole text has to match, "vv1.4.0" that just one "v" is dropped.
    for (auto version : {"0.0.0", "v0.0.0", "1.4", "1.4.0-dirty", "1.4.0\n2", "vv1.4.0", "latest", ""})
        EXPECT_FALSE(IsRelease(version)) << version;
}

}  // namespace
}  // namespace updatecheck
