#include "config/environment.h"

#include <gtest/gtest.h>

#include <vector>

#include "base/log.h"
#include "config/services.h"
#include "testing/home.h"

using test::Variable;

TEST(Environment, ValuesLoseBlanksThenQuotes) {
    const struct {
        std::optional<std::string> set;
        std::string want;
    } cases[] = {
        {{}, ""},          {"  plain\t", "plain"},     {" 'a \"b\" c' ", "a \"b\" c"},
        {"'\"'\"'\"", ""}, {"' spaced '", " spaced "}, {"\"mixed'", "mixed"},
    };
    for (const auto& c : cases) {
        Variable variable("KOVOWENLO_EDITOR", c.set);
        EXPECT_EQ(config::Editor(), c.want) << c.set.value_or("(unset)");
    }
}

TEST(Environment, WhateverIsNoWordForOffMeansOn) {
    const struct {
        std::optional<std::string> set;
        bool otherwise, want;
    } cases[] = {
        {{}, true, true},       {{}, false, false},    {"", true, true},     {"0", true, false},
        {"False", true, false}, {"F", true, false},    {"t", false, true},   {"maybe", false, true},
        {"no", false, true},    {"' 0'", false, true}, {"'0'", true, false},
    };
    for (const auto& c : cases) {
        Variable variable("KOVOWENLO_TELEMETRY", c.set);
        EXPECT_EQ(config::Telemetry(c.otherwise), c.want) << c.set.value_or("(unset)");
    }
}

TEST(Environment, FindsTheEngine) {
    const std::string domain(config::ServiceDomain);
    const struct {
        std::optional<std::string> set;
        std::string host, connectable;
    } cases[] = {
        {{}, "http://127.0.0.1:11434", "http://127.0.0.1:11434"},
        {"   ", "http://127.0.0.1:11434", "http://127.0.0.1:11434"},
        {"'127.0.0.1:9000'", "http://127.0.0.1:9000", "http://127.0.0.1:9000"},
        {"0.0.0.0", "http://0.0.0.0:11434", "http://127.0.0.1:11434"},
        {"[::]:8080", "http://[::]:8080", "http://[::1]:8080"},
        {"[::ffff:0.0.0.0]:1", "http://[::ffff:0.0.0.0]:1", "http://127.0.0.1:1"},
        {"::1", "http://[::1]:11434", "http://[::1]:11434"},
        {"[::1]", "http://[::1]:11434", "http://[::1]:11434"},
        {"https://myhost", "https://myhost:443", "https://myhost:443"},
        {"http://myhost", "http://myhost:80", "http://myhost:80"},
        {"http://", "http://127.0.0.1:80", "http://127.0.0.1:80"},
        {"ftp://myhost", "ftp://myhost:11434", "ftp://myhost:11434"},
        {"HTTP://myhost", "HTTP://myhost:11434", "HTTP://myhost:11434"},
        {"myhost:", "http://myhost:11434", "http://myhost:11434"},
        {"myhost:99999", "http://myhost:11434", "http://myhost:11434"},
        {"myhost:-1", "http://myhost:11434", "http://myhost:11434"},
        {":8080", "http://:8080", "http://127.0.0.1:8080"},
        {"myhost:8080/api/v1", "http://myhost:8080/api/v1", "http://myhost:8080/api/v1"},
        {"myhost/", "http://myhost:11434", "http://myhost:11434"},
        {domain, "https://" + domain + ":443", "https://" + domain + ":443"},
        {domain + "/x", "http://" + domain + ":11434/x", "http://" + domain + ":11434/x"},
    };
    for (const auto& c : cases) {
        Variable variable("KOVOWENLO_HOST", c.set);
        EXPECT_EQ(config::Host().Text(), c.host) << c.set.value_or("(unset)");
        EXPECT_EQ(config::ConnectableHost().Text(), c.connectable) << c.set.value_or("(unset)");
    }
}

TEST(Environment, SaysWhichPortItDidNotTake) {
    std::vector<std::string> lines;
    base::log::Configure({.Sink = [&](std::string_view line) { lines.emplace_back(line); }});
    Variable variable("KOVOWENLO_HOST", "https://myhost:99999");
    config::Host();
    base::log::Configure({});
    ASSERT_EQ(lines.size(), 1u);
    EXPECT_TRUE(lines[0].contains("level=WARN msg=\"invalid port, using default\" port=99999 default=443"))
        << lines[0];
}

TEST(Services, AddressesCanBeOverridden) {
    Variable account("KOVOWENLO_ACCOUNT_HOST", " 'http://127.0.0.1:1//' ");
    EXPECT_EQ(config::AccountHost(), "http://127.0.0.1:1/");
    Variable feed("KOVOWENLO_UPDATE_URL", "  http://127.0.0.1:1/latest.json\n");
    EXPECT_EQ(config::ReleaseFeed(), "http://127.0.0.1:1/latest.json");
    Variable blank("KOVOWENLO_CONFIG_URL", "  ");
    EXPECT_TRUE(config::RemoteConfig().ends_with(".example/api/kovo-wenlo/config")) << config::RemoteConfig();
}
