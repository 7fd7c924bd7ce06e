#include "orchestrator/relay/text_event.h"

#include <gtest/gtest.h>

namespace orchestrator {
namespace {

std::string event(std::string_view word, std::string_view rest = "") {
    return R"({"id":"1","choices":[{"delta":{"content":")" + std::string(word) + "\"}}]" + std::string(rest) +
           "}";
}

TEST(TextEvent, KnowsTheWordByWhatStandsAroundIt) {
    textEventShape shape;
    EXPECT_FALSE(shape.Match(event("a")));
    shape.Learn(event("one"), "one");
    for (auto word : {"two", " ", "}]", "é", "a,\u00a0b"}) EXPECT_EQ(shape.Match(event(word)), word);
    for (auto word : {"", "a\\nb", "a\"", "<b>", "a&b", "\xff", "tab\t"})
        EXPECT_FALSE(shape.Match(event(word))) << word;
    EXPECT_FALSE(shape.Match(event("two", R"(,"usage":{})")));
    EXPECT_FALSE(shape.Match(R"({"id":"2","choices":[{"delta":{"content":"a"}}]})"));
    EXPECT_FALSE(shape.Match(R"({"id":"1","choices":[{"delta":{"content":")"));
}

TEST(TextEvent, LearnsNothingThatIsInDoubt) {
    for (std::string unclear : {event("a", R"(,"x":{"content":"a"})"), event("a\\u0062"), event("b")}) {
        textEventShape shape;
        shape.Learn(unclear, "a");
        EXPECT_FALSE(shape.Match(event("c"))) << unclear;
    }
}

}  // namespace
}  // namespace orchestrator
