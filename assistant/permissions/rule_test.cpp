#include "assistant/permissions/rule.h"

#include <gtest/gtest.h>

namespace assistant {
namespace {

TEST(ParseRule, TakesAToolAndWhatItIsAbout) {
    const struct {
        std::string_view Text, Tool, Content;
    } cases[] = {
        {"Bash", "Bash", ""},           {" Bash(npm run test) ", "Bash", "npm run test"},
        {"Bash (ls)", "Bash", "ls"},    {"Bash()", "Bash", ""},
        {"Read(a(b))", "Read", "a(b)"}, {"Bash( a\nb )", "Bash", " a\nb "},
    };
    for (const auto& c : cases) {
        const auto rule = ParseRule(c.Text, RuleSource::Session, Behavior::Ask);
        ASSERT_TRUE(rule) << c.Text;
        EXPECT_EQ(rule->Tool, c.Tool);
        EXPECT_EQ(rule->Content, c.Content);
    }
    for (auto text : {"", "(x)", "Bash(ls", "Bash)", "Bash(", "Bash(ls) x"})
        EXPECT_FALSE(ParseRule(text, RuleSource::Session, Behavior::Ask)) << text;
    EXPECT_EQ(ParseRule("Bash(ls", RuleSource::Session, Behavior::Ask).error().Text(),
              "permission rule \"Bash(ls\" is not of the form tool or tool(content)");
}

TEST(MatchesContent, KnowsPrefixesStarsAndEscapes) {
    const struct {
        std::string_view Content, Text;
        bool Want;
    } cases[] = {
        {"", "anything", true},
        {"ls", " ls ", true},
        {"ls", "LS", false},
        {"git commit:*", "git commit", true},
        {"git commit:*", "git commit -m x", true},
        {"git commit :*", "git commit -m x", true},
        {"git commit:*", "git commits", false},
        {"ls*", "lsof", true},
        {"npm run *", "npm run", true},
        {"npm run *", "npm run a b", true},
        {"npm run *", "npm runner", false},
        {"* run *", "npm run", false},  // only a single star at the end takes its blank along
        {"a*b*c", "a--b-b--c", true},
        {"a*b*c", "a--c--b", false},
        {"/pub/*", "/pub/a/b\nc", true},
        {R"(a\*b)", "a*b", true},
        {R"(a\*b)", "axb", false},
        {R"(a\\*)", R"(a\x)", true},
        {R"(a\b)", R"(a\b)", true},
        {R"(a\\b)", R"(a\\b)", true},  // without a star there is nothing to escape
    };
    for (const auto& c : cases)
        EXPECT_EQ(MatchesContent(c.Content, c.Text), c.Want) << c.Content << " / " << c.Text;
    for (auto text : {"a", "a*", R"(a\*b)", R"(x\\ *)", "HEAD:*"}) {
        EXPECT_TRUE(MatchesContent(LiteralContent(text), text)) << text;
        EXPECT_FALSE(MatchesContent(LiteralContent(text), std::string(text) + " more")) << text;
    }
}

}  // namespace
}  // namespace assistant
