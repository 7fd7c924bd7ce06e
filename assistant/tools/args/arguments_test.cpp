#include "assistant/tools/args/arguments.h"

#include <gmock/gmock.h>

#include "assistant/tools/args/test_workspace.h"

namespace tools {
namespace {

using testing::ElementsAre;

TEST(Schema, KeepsTheOrderOfProperties) {
    const auto function =
        Function("write", "Writes.", {},
                 {{"path", schema::OneOf("Where.", {"a"})}, {"content", schema::Array("", schema::String())}});
    EXPECT_EQ(function.Parameters.String(),
              R"({"type":"object","properties":{"path":{"type":"string","description":"Where.","enum":["a"]},)"
              R"("content":{"type":"array","items":{"type":"string"}}}})");
    // Providers refuse a null here.
    EXPECT_EQ(Function("pwd", "", {}, {}).Parameters.String(), R"({"type":"object","properties":{}})");
}

TEST(Arguments, RequiredStringTellsWhatIsWrong) {
    const auto arguments = test::Args(R"({"word":" a ","number":1,"blank":" ","null":null})");
    EXPECT_EQ(RequiredString(arguments, "word").value(), " a ");
    EXPECT_EQ(RequiredString(arguments, "number").error().Text(), "number must be a string");
    for (std::string key : {"blank", "null", "missing"})
        EXPECT_EQ(RequiredString(arguments, key).error().Text(), key + " parameter is required");
}

TEST(Arguments, OptionalOnesFallBack) {
    const auto arguments = test::Args(
        R"({"list":["a"," ",1," b"],"text":" 2.5 ","nan":"nan","yes":true,"huge":1e300,"half":-2.5})");
    EXPECT_THAT(OptionalStringSlice(arguments, "list"), ElementsAre("a", " b"));
    EXPECT_THAT(OptionalStringSlice(arguments, "text"), ElementsAre(" 2.5 "));
    EXPECT_THAT(OptionalStringSlice(arguments, "yes"), ElementsAre());
    EXPECT_EQ(OptionalFloat(arguments, "text", 7), 2.5);
    for (auto key : {"nan", "yes", "missing"}) EXPECT_EQ(OptionalFloat(arguments, key, 7), 7) << key;
    EXPECT_EQ(OptionalInt(arguments, "half"), -2);
    EXPECT_GT(OptionalInt(arguments, "huge"), 1'000'000'000'000);
    EXPECT_GT(SmallInt(arguments, "huge"), 100'000'000);
    EXPECT_FALSE(OptionalBool(arguments, "text"));
}

TEST(Arguments, ShortPathCutsThroughNoCharacter) {
    EXPECT_EQ(ShortPath(" a/b "), "a/b");
    EXPECT_EQ(ShortPath("xxé" + std::string(58, 'a')), "…" + std::string(58, 'a'));
}

}  // namespace
}  // namespace tools
