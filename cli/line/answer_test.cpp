/*
 * Checks word wrapping by what a terminal of a given width shows in the end, not by the bytes
 * written. screenOf puts a test console in the place of standard output, feeds an Answer one rune
 * per frame and reads the screen back, where "|" marks the cursor. Feeding it so finely makes the
 * wrapping state carry over between all pieces.
 */
#include "cli/line/answer.h"

#include <gmock/gmock.h>
#include <unistd.h>

#include <cstdio>

#include "base/descriptor.h"
#include "base/text.h"
#include "testing/console.h"

namespace cli {
namespace {

// What stands on a terminal after the answer has come character by character.
std::string screenOf(std::string_view answer, int columns) {
    test::Console console({.Columns = columns, .Rows = 50}, test::Console::Emoji::Parts);
    // What stdio still holds would otherwise come out on the test console.
    std::fflush(stdout);
    const base::Descriptor before(::dup(STDOUT_FILENO));
    ::dup2(console.Descriptor(), STDOUT_FILENO);
    // Built after the switch, because the constructor asks whether standard output is a terminal.
    Answer shown({.WordWrap = true});
    while (!answer.empty()) {
        const auto piece = answer.substr(0, text::FirstRune(answer).Size);
        EXPECT_TRUE(shown.Show(sdk::GenerateResponse{.Response = std::string(piece)}));
        answer.remove_prefix(piece.size());
    }
    ::dup2(before.Number(), STDOUT_FILENO);
    return console.Screen();
}

TEST(Answer, BreaksItsLinesBetweenWords) {
    const struct {
        std::string_view answer, screen;
    } cases[] = {
        {"The quick brown fox jumps over", "The quick\nbrown fox\njumps over|"},
        {"Up to the margin\nand on", "Up to the\nmargin\nand on|"},
        {"Just fifteen ok\nand on", "Just fifteen ok\nand on|"},
        // A word that is too long for any line stays whole for who copies it.
        {"See https://x.test/internationally/renowned in a",
         "See https://x.test/i\nnternationally/renow\nned in a|"},
        {"internationally renowned", "internationally\nrenowned|"},
        {"你好世界，这是一个很长的 answer", "你好世界，这是一\n个很长的 answer|"},
        {"a\tif x {\n\treturn all", "a       if x {\n        return\nall|"},
        {"red \x1b[31m \x1b]0;title\x07", "red ^[[31m\n^[]0;title^G|"},
    };
    for (const auto& c : cases) EXPECT_EQ(screenOf(c.answer, 20), c.screen) << c.answer;
    // At 9 columns, below the limit of 10, nothing is wrapped, and the terminal cuts "fox" in two.
    EXPECT_EQ(screenOf("The quick brown fox", 9), "The quick\n brown fo\nx|");
}

}  // namespace
}  // namespace cli
