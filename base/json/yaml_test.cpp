/*
 * Checks yaml::Parse and yaml::Write against JSON texts, which make whole values easy to compare.
 * One test covers how words and block texts are read, one the refusals, and one the way out and
 * back again.
 */
#include "base/json/yaml.h"

#include <gtest/gtest.h>

namespace base {
namespace {

TEST(Yaml, ReadsFrontMatter) {
    // The wanted texts have their keys sorted, since json::Write sorts them: description comes
    // before name.
    const std::pair<std::string_view, std::string_view> cases[] = {
        {"name: a-b\ndescription: \"12\"\nmetadata:\n  kind: x\n  tags: [a, 1, 1.5, yes]",
         R"({"description":"12","metadata":{"kind":"x","tags":["a",1,1.5,"yes"]},"name":"a-b"})"},
        {"a: >\n  one\n  two\nb: |\n  one\n  two\n", R"({"a":"one two\n","b":"one\ntwo\n"})"},
        {"a: true\nb:\nc: 'null'\nd: 1.2.3\ne: nan", R"({"a":true,"b":null,"c":"null","d":"1.2.3","e":"nan"})"},
        {"", "null"},
    };
    for (const auto& [text, want] : cases) {
        const auto value = yaml::Parse(text);
        ASSERT_TRUE(value) << text << value.error().Text();
        EXPECT_EQ(json::Write(*value), want);
    }
}

TEST(Yaml, RefusesWhatIsWrongOrTooMuch) {
    // Each level names the one below ten times, so a11 stands for more than 10^12 values in a very
    // short text.
    std::string bomb = "a0: &a0 [x, x, x, x, x, x, x, x, x, x]\n";
    for (int i = 1; i < 12; i++) {
        const auto last = std::to_string(i - 1), next = std::to_string(i);
        bomb += "a" + next + ": &a" + next + " [";
        for (int k = 0; k < 10; k++) bomb += "*a" + last + ", ";
        bomb += "x]\n";
    }
    // The 84th copy of 200,000 bytes passes the 16,777,216 allowed, long before the number of
    // values does.
    std::string longTexts = "a: &a " + std::string(200'000, 'x') + "\nb: [";
    for (int i = 0; i < 1000; i++) longTexts += "*a, ";
    longTexts += "x]";
    for (const std::string& text : {std::string("a: [1"), std::string("a: b: c"), bomb, longTexts,
                                    std::string("a: &a [*a]"), std::string(100'000, '[')})
        EXPECT_FALSE(yaml::Parse(text)) << text.substr(0, 50);
}

TEST(Yaml, WritesTextsThatStayTexts) {
    const auto value = *json::Parse(
        R"({"name":"a-b","words":"plain words","b":["true","12","no","~",12,true,null,"","a: b","# x","two\nlines","é"],)"
        R"("steps":[{"do":"open","where":{"x":1}},{"do":"wait","list":[[1,2],[]]}],"none":{}})");
    const auto text = yaml::Write(value);
    const auto again = yaml::Parse(text);
    ASSERT_TRUE(again) << text << again.error().Text();
    // Both sides come out sorted, so this doesn't check the order of keys; the beginning compared
    // below does.
    EXPECT_EQ(json::Write(*again), json::Write(value)) << text;
    EXPECT_TRUE(text.starts_with("name: \"a-b\"\nwords: plain words\nb:\n    - \"true\"\n")) << text;
}

}  // namespace
}  // namespace base
