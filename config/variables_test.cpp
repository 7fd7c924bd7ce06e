#include "config/variables.h"

#include <gtest/gtest.h>

#include "testing/home.h"

using test::Variable;

TEST(Variables, LogLevel) {
    const struct {
        std::optional<std::string> set;
        int want;
    } cases[] = {
        {{}, 0},  {"1", -4},  {"true", -4}, {"'2'", -8}, {"-1", 4},
        {"0", 0}, {"yes", 0}, {"false", 0}, {"2.5", 0},  {"9223372036854775807", -4000},
    };
    for (const auto& c : cases) {
        Variable variable("KOVOWENLO_DEBUG", c.set);
        EXPECT_EQ(config::LogLevel(), c.want) << c.set.value_or("(unset)");
    }
}

TEST(Variables, ValuesAreWhatCounts) {
    Variable debug("KOVOWENLO_DEBUG", "2"), host("KOVOWENLO_HOST", "0.0.0.0"),
        cloud("KOVOWENLO_NO_CLOUD", "yes");
    Variable editor("KOVOWENLO_EDITOR", "vi scp://a:b@c");
    auto values = config::Values();
    EXPECT_EQ(values.size(), 14u);
    EXPECT_EQ(values["KOVOWENLO_DEBUG"], "DEBUG-4");
    EXPECT_EQ(values["KOVOWENLO_HOST"], "http://0.0.0.0:11434");
    EXPECT_EQ(values["KOVOWENLO_NO_CLOUD"], "true");
    EXPECT_EQ(values["KOVOWENLO_TELEMETRY"], "true");
    EXPECT_EQ(values["KOVOWENLO_EDITOR"], "vi scp://a:b@c");
}

TEST(Variables, ProxyPasswordsStaySecret) {
    const struct {
        std::string set, want;
    } cases[] = {
        {"http://me:secret@proxy:3128", "http://me:*****@proxy:3128"},
        {"me:secret@proxy:3128", "me:*****@proxy:3128"},
        {"http://me:sec/r@et@proxy:3128", "http://me:*****@proxy:3128"},
        {"http://me@proxy:3128", "http://me@proxy:3128"},
        {"http://proxy:3128", "http://proxy:3128"},
    };
    for (const auto& c : cases) {
        Variable variable("https_proxy", c.set);
        EXPECT_EQ(config::Values()["https_proxy"], c.want);
    }
}
