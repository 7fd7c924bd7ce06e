/*
 * Checks that variables last within one repl tool without reaching another, and that the summary
 * is cut between characters.
 */
#include <gtest/gtest.h>

#include "assistant/tools/args/test_workspace.h"
#include "assistant/tools/service/service.h"
#include "testing/server.h"

namespace tools {
namespace {

TEST(Repl, EachToolHasAnInterpreterOfItsOwn) {
    const test::Workspace at;
    const script::Options options{.Helper = SCRIPT_HELPER, .TimeLimit = test::Limit};
    const auto one = NewReplTool(options), other = NewReplTool(options);
    EXPECT_EQ(at.Call(*one, R"({"code":"var a = 1"})"), "=> undefined");
    EXPECT_EQ(at.Call(*one, R"({"code":"a + 1"})"), "=> 2");
    // typeof gives the string "undefined" for an unknown name, where reading `a` itself would
    // throw.
    EXPECT_EQ(at.Call(*other, R"({"code":"typeof a"})"), "=> undefined");
}

TEST(Repl, ItsSummaryCutsNoCharacterInTwo) {
    // One more letter makes exactly 60 bytes and is kept. The "ü" takes two bytes in UTF-8, which
    // makes 61, so it is dropped whole.
    const std::string start(59, 'x');
    EXPECT_EQ(assistant::Classify(*NewReplTool(), {}, {{"code", start + "x"}}).Summary, "repl " + start + "x");
    EXPECT_EQ(assistant::Classify(*NewReplTool(), {}, {{"code", start + "ü"}}).Summary, "repl " + start + "…");
}

}  // namespace
}  // namespace tools
