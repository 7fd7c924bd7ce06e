// Options, the think setting and the metrics.
#include <gtest/gtest.h>

#include "sdk/metrics.h"
#include "sdk/options.h"
#include "sdk/think.h"

namespace sdk {
namespace {

// Each value tests one liberty: top_p is a whole number for a float, num_predict loses its
// fraction, and the seed, 2^53 + 1, must arrive without a detour through a double. The null top_k
// and the unknown x must not make the call fail.
TEST(Options, TakeAMapOfLooseValues) {
    Options options;
    auto map = json::Read<json::Object>(
        R"({"temperature":0.7,"top_p":1,"num_predict":128.9,"seed":9007199254740993,"stop":["a"],"top_k":null,"x":1})");
    ASSERT_TRUE(options.FromMap(*map));
    EXPECT_EQ(options.Temperature, 0.7f);
    EXPECT_EQ(options.TopP, 1.0f);
    EXPECT_EQ(options.NumPredict, 128);
    EXPECT_EQ(options.Seed, 9007199254740993);
    EXPECT_EQ(options.Stop, std::vector<std::string>{"a"});
}

TEST(Options, RefuseWrongTypes) {
    // 1e300 is a number but beyond 64 bits, so it gets the same message as a text. In the last
    // case the list itself is fine and its second element is at fault, hence the other wording.
    const std::pair<json::Object, std::string_view> cases[] = {
        {{{"top_k", "40"}}, R"(option "top_k" must be of type integer)"},
        {{{"seed", 1e300}}, R"(option "seed" must be of type integer)"},
        {{{"min_p", "1"}}, R"(option "min_p" must be of type float32)"},
        {{{"stop", "a"}}, R"(option "stop" must be of type array)"},
        {{{"stop", {"a", 1}}}, R"(option "stop" must be of an array of strings)"},
    };
    for (const auto& [map, want] : cases) {
        auto result = Options().FromMap(map);
        ASSERT_FALSE(result) << want;
        EXPECT_EQ(result.error().Text(), want);
    }
}

TEST(Options, ReadWhatAPersonTyped) {
    // The second temperature, "9", is ignored, while stop takes both its words. The result is in
    // order of name, and 0.7 shows none of the digits that a float widened to a double would
    // bring.
    auto options = FormatParams({{"temperature", {"0.7", "9"}}, {"seed", {"-3"}}, {"stop", {"a", "b"}}});
    ASSERT_TRUE(options);
    EXPECT_EQ(json::Write(*options), R"({"seed":-3,"stop":["a","b"],"temperature":0.7})");
    // 1e40 is a valid double but too large for a float. The first case shows that the message
    // repeats all the words, not just the one that was parsed.
    const std::tuple<const char*, std::vector<std::string>, std::string_view> cases[] = {
        {"seed", {"abc", "d"}, "invalid int value [abc d]"},
        {"temperature", {"1e40"}, "invalid float value [1e40]"},
        {"temperature", {"nan"}, "invalid float value [nan]"},
        {"heat", {"1"}, "unknown parameter 'heat'"},
        {"seed", {}, "invalid int value []"},
    };
    for (const auto& [name, typed, want] : cases) EXPECT_EQ(FormatParams({{name, typed}}).error().Text(), want);
}

// A plain true reads as the effort "medium" but is written back as true, so String() is not the
// form that is sent.
TEST(ThinkValue, IsABooleanOrAnEffort) {
    const struct {
        const char* json;
        bool think;
        const char* effort;
    } cases[] = {
        {"true", true, "medium"}, {"false", false, ""}, {R"("max")", true, "max"}, {"null", false, ""}};
    for (const auto& c : cases) {
        auto value = json::Read<ThinkValue>(c.json);
        ASSERT_TRUE(value) << c.json;
        EXPECT_EQ(value->Bool(), c.think) << c.json;
        EXPECT_EQ(value->String(), c.effort) << c.json;
        EXPECT_EQ(json::Write(*value), c.json);
    }
    // Effort words are matched by exact case. A wrong word and a wrong kind of value get different
    // messages.
    EXPECT_EQ(json::Read<ThinkValue>(R"("High")").error().Text(),
              R"(invalid think value: "High" (must be "high", "medium", "low", "max", true, or false))");
    EXPECT_EQ(json::Read<ThinkValue>("1").error().Text(),
              R"(think must be a boolean or string ("high", "medium", "low", "max", true, or false))");
    // The constructor does not check the word, unlike ReadJson. The value then counts as not
    // thinking, yet String() still returns the word as it was given.
    ThinkValue other = "hard";
    EXPECT_FALSE(other.IsValid());
    EXPECT_FALSE(other.Bool());
    EXPECT_EQ(other.String(), "hard");
}

TEST(Metrics, SummaryShowsWhatWasCounted) {
    using namespace std::chrono_literals;
    // 10 tokens in 2 seconds make 5.00 a second. The extra parentheses are needed because the
    // macro would otherwise split its argument at the commas inside the braces.
    EXPECT_EQ((Metrics{.EvalCount = 10, .EvalDuration = 2s}).SummaryText(),
              "eval count:           10 token(s)\n"
              "eval duration:        2s\n"
              "eval rate:            5.00 tokens/s\n");
    EXPECT_EQ(
        (Metrics{.TotalDuration = 1500ms, .LoadDuration = 1ms, .PromptEvalCount = 3, .PromptEvalDuration = 1s})
            .SummaryText(),
        "total duration:       1.5s\n"
        "load duration:        1ms\n"
        "prompt eval count:    3 token(s)\n"
        "prompt eval duration: 1s\n"
        "prompt eval rate:     3.00 tokens/s\n");
    // Zero counts and durations get no line, so empty metrics give an empty text and not a table
    // of zeros.
    EXPECT_EQ(Metrics().SummaryText(), "");
}

}  // namespace
}  // namespace sdk
