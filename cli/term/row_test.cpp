/*
 * Checks what rows make of control characters, where they wrap, and how styles survive a cut,
 * mostly by comparing the plain or written text.
 */
#include "cli/term/row.h"

#include <gtest/gtest.h>

namespace cli::term {
namespace {

TEST(Row, LetsNothingLiveReachTheTerminal) {
    const Row row("a\x1b]0;x\x07\n\xc2\x9b\xff\u202Eb\tc");
    EXPECT_EQ(Write(row, true), "a^[]0;x^G^J\\x9b\uFFFD\\u202eb c");
    // 23 columns up to the b, so the tab gives one blank, and then the c.
    EXPECT_EQ(row.Width(), 25);
}

TEST(Row, WrapsAtBlanksAndKeepsCharactersWhole) {
    const struct {
        std::string_view Text, Want;
    } cases[] = {
        {"", ""},
        {"one two three", "one two\nthree"},
        {"exactly8 and", "exactly8\nand"},
        {"a longerthanarow b", "a\nlongerth\nanarow b"},
        {"  indentedword", "  indent\nedword"},
        {"a 你好你好你好", "a 你好你\n好你好"},
        {"1234567⚠️e\u0301", "1234567\n⚠️e\u0301"},
        {"one\r\n\ntwo", "one\n\ntwo"},
    };
    for (const auto& c : cases) EXPECT_EQ(Text(WrapText(c.Text, 8)), c.Want) << c.Text;
    EXPECT_EQ(Text(BreakText("rm -r a  b", 8)), "rm -r a \n b");
    // Each character is wider than the row, yet gets one of its own.
    EXPECT_EQ(Text(WrapText("你好", 1)), "你\n好");
}

TEST(Row, KeepsItsStylesWhenCut) {
    // The ending takes over the bold style and colours of the last character kept.
    const auto row = Cut(Row("ab").Add("你好吗", {.Bold = true, .Colour = 8, .Background = 236}), 6, "…");
    EXPECT_EQ(Write(row, true), "ab\x1b[1;90;48;5;236m你…\x1b[0m");
    EXPECT_EQ(Write(row, false), "ab\x1b[1m你…\x1b[0m");
}

}  // namespace
}  // namespace cli::term
