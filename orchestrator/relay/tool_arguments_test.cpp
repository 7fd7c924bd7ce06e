#include "orchestrator/relay/tool_arguments.h"

#include <gtest/gtest.h>

namespace orchestrator {
namespace {

TEST(ToolArguments, KeepTheirOrderAndSurviveRawControlCharacters) {
    const struct {
        std::string_view text, want;
    } cases[] = {
        {R"({"path":"a","limit":3})", R"({"path":"a","limit":3})"},
        {"{\"text\":\"one\ntwo\tthree\r\",\"a\":1}", R"({"text":"one\ntwo\tthree\r","a":1})"},
        {"{\"b\":\"\x01\",\n\"a\":\"\\\"\n\"}", R"({"b":"\u0001","a":"\"\n"})"},
        {"{\n \"a\": 1\n}", R"({"a":1})"},
    };
    for (const auto& c : cases) {
        auto arguments = unmarshalToolArguments(c.text);
        ASSERT_TRUE(arguments) << c.text << ": " << arguments.error().Text();
        EXPECT_EQ(arguments->String(), c.want);
    }
}

TEST(ToolArguments, ThatWereCutOffAreToldFromWrongOnes) {
    for (auto text : {"{", R"({"a":1)", R"({"a":1,"b":"half)", "{\"a\":1  \n", R"({"a":tr)", R"({"a":"\u00)"}) {
        auto arguments = unmarshalToolArguments(text);
        ASSERT_FALSE(arguments) << text;
        EXPECT_TRUE(arguments.error().Is(errArgumentsEndEarly)) << text;
        EXPECT_TRUE(arguments.error().Text().starts_with("the arguments end before the JSON value does: "))
            << text;
    }
    for (auto text : {R"({"a":1,,"b":2)", R"({"a":1}})", "[1]", "path=a", "\"text\""}) {
        auto arguments = unmarshalToolArguments(text);
        ASSERT_FALSE(arguments) << text;
        EXPECT_FALSE(arguments.error().Is(errArgumentsEndEarly)) << text;
    }
}

TEST(ToolArguments, OfASingleAnswerAreAllGoodOrNoneIsUsed) {
    oaiToolCall good{.id = "1", .function = {.name = "read", .arguments = R"({"path":"x"})"}};
    auto calls = fromOAIToolCalls({good});
    ASSERT_TRUE(calls);
    EXPECT_EQ(json::Write(*calls),
              R"([{"id":"1","function":{"index":0,"name":"read","arguments":{"path":"x"}}}])");

    calls = fromOAIToolCalls({{.id = "2", .function = {.name = "now"}}});
    ASSERT_TRUE(calls);
    EXPECT_EQ(calls->front().Function.Arguments.String(), "{}");

    calls = fromOAIToolCalls({good, {.id = "2", .function = {.name = "read", .arguments = "{,}"}}});
    ASSERT_FALSE(calls);
    EXPECT_EQ(calls.error().Text(), "invalid tool call arguments");
}

}  // namespace
}  // namespace orchestrator
