/*
 * Draws inputs on a test console and compares its screen, where "|" marks the cursor. Three tests
 * go through fixed scenes, in which each step builds on the screen that the steps before it left.
 * The last one makes random edits and checks every updated screen against the same text drawn from
 * nothing.
 */
#include "cli/readline/display.h"

#include <gmock/gmock.h>

#include <random>

#include "base/text.h"
#include "testing/console.h"

namespace cli::readline {
namespace {

struct editor {
    // Display takes the other two, so the fields must be declared in this order. Both prompts are
    // four columns wide.
    explicit editor(base::Terminal::Size size, test::Console::Emoji emoji = test::Console::Emoji::Joined)
        : Console(size, emoji), Display(Console.Descriptor(), Buffer, ">>> ", "... ") {}

    std::string After(std::string_view hint = {}) {
        Display.Show(hint);
        return Console.Screen();
    }

    test::Console Console;
    readline::Buffer Buffer;
    readline::Display Display;
};

TEST(Display, BreaksRowsWithoutCuttingCharacters) {
    editor at({.Columns = 12});  // eight columns of text
    at.Buffer.Add("ABabcdefg");
    EXPECT_EQ(at.After(), ">>> ABabcdef\n... g|");
    at.Buffer.Add("hijklm");
    EXPECT_EQ(at.After(), ">>> ABabcdef\n... ghijklm|");
    at.Buffer.Add("你");
    // The row holds seven columns and this character needs two, one more than there is room for,
    // so it moves down whole.
    EXPECT_EQ(at.After(), ">>> ABabcdef\n... ghijklm\n... 你|");
    at.Buffer.MoveLeft();
    EXPECT_EQ(at.After(), ">>> ABabcdef\n... ghijklm\n... |你");
    at.Buffer.MoveLeft();
    EXPECT_EQ(at.After(), ">>> ABabcdef\n... ghijkl|m\n... 你");
    at.Buffer.Delete();
    // Without the m the wide character fits exactly, 6 + 2 = 8. A full row opens the next one,
    // hence the last prompt with nothing behind it.
    EXPECT_EQ(at.After(), ">>> ABabcdef\n... ghijkl|你\n...");
    at.Buffer.MoveToEnd();
    EXPECT_EQ(at.After(), ">>> ABabcdef\n... ghijkl你\n... |");
    at.Buffer.Replace("new");
    EXPECT_EQ(at.After(), ">>> new|");
}

TEST(Display, ShowsAHintWhereItFits) {
    editor wide({.Columns = 80}), narrow({.Columns = 20});
    EXPECT_EQ(wide.After("Send a message"), ">>> |Send a message");
    // 20 columns less the prompt and one kept free leave 15 for the hint.
    EXPECT_EQ(narrow.After("Send a message (/? for help)"), ">>> |Send a message");
    narrow.Buffer.Add("x");
    EXPECT_EQ(narrow.After(), ">>> x|");
}

TEST(Display, LeavesErasesAndClears) {
    editor at({.Columns = 12});
    at.Buffer.Add("ABabcdefgh");
    at.Buffer.SetPos(3);
    at.Display.Show();
    // The cursor is inside the text, yet the line break has to land behind its end.
    at.Display.Finish("\n");
    EXPECT_EQ(at.Console.Screen(), ">>> ABabcdef\n... gh\n|");
    at.Buffer.SetPos(3);
    EXPECT_EQ(at.After(), ">>> ABabcdef\n... gh\n>>> ABa|bcdef\n... gh");
    at.Display.Erase();
    EXPECT_EQ(at.Console.Screen(), ">>> ABabcdef\n... gh\n|");
    at.Display.ClearScreen();
    EXPECT_EQ(at.After(), ">>> ABa|bcdef\n... gh");
}

std::string drawnAnew(test::Console& console, const Buffer& typed) {
    Buffer buffer;
    buffer.Add(typed.String());
    // The position counts characters, so it means the same place only if retyping divides the text
    // as before.
    buffer.SetPos(typed.Pos());
    Display display(console.Descriptor(), buffer, ">>> ", "... ");
    display.ClearScreen();
    display.Show();
    return console.Screen();
}

// Whatever was typed before, the screen must look as if the text had been drawn just now.
TEST(Display, StaysInStepWithEveryEdit) {
    const std::string_view texts[] = {
        "a",  "b ", "\u00e9",  "e\u0301",         "你",          "好吗", "😀",
        "\n", "\t", "❤\uFE0F", "👩\u200D👩\u200D👧", "👍\U0001F3FD", "🇩🇪",   "one two three"};
    const auto edits = {&Buffer::MoveLeft,      &Buffer::MoveRight,    &Buffer::MoveLeftWord,
                        &Buffer::MoveRightWord, &Buffer::MoveToStart,  &Buffer::MoveToEnd,
                        &Buffer::Remove,        &Buffer::Remove,       &Buffer::Delete,
                        &Buffer::DeleteWord,    &Buffer::DeleteBefore, &Buffer::DeleteRemaining};
    for (const auto emoji : {test::Console::Emoji::Joined, test::Console::Emoji::Parts}) {
        for (unsigned seed = 0; seed < 30; seed++) {
            // The seed alone decides size and edits, so a failure can be repeated from the numbers
            // in its message.
            std::mt19937 random(seed);
            auto below = [&](std::size_t count) { return random() % count; };
            const base::Terminal::Size size{.Columns = 12 + static_cast<int>(below(30)),
                                            .Rows = 3 + static_cast<int>(below(20))};
            editor typed(size, emoji);
            test::Console high({.Columns = size.Columns, .Rows = 200}, emoji);
            for (int step = 0; step < 80; step++) {
                // Two of three steps type. Of the rest, one in 48 replaces everything: the numbers
                // 0 to 46, divided by 4, choose an edit, and 47 is left for Replace.
                if (below(3) > 0)
                    typed.Buffer.Add(texts[below(std::size(texts))]);
                else if (const auto edit = below(edits.size() * 4); edit < edits.size() * 4 - 1)
                    (typed.Buffer.*edits.begin()[edit / 4])();
                else
                    typed.Buffer.Replace("from the history\nwith two lines");
                const auto screen = typed.After();

                // The breaks around both texts let only whole rows match: ">>> a" would otherwise
                // be found in ">>> ab".
                const auto whole = drawnAnew(high, typed.Buffer);
                // A text that is higher than the terminal shows a part of its rows.
                ASSERT_THAT("\n" + whole + "\n", testing::HasSubstr("\n" + screen + "\n"))
                    << "seed " << seed << ", step " << step;
                ASSERT_THAT(screen, testing::HasSubstr("|"));
                if (whole.find('\n') == whole.npos) {
                    ASSERT_EQ(screen, whole);
                }
            }
        }
    }
}

}  // namespace
}  // namespace cli::readline
