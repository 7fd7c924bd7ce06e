/*
 * Tests the composer, its Vim keys and the drawn input box through their public functions. The
 * helpers write the cursor into the text as "|": writing() turns such a text into a composer, and
 * shown() turns a composer back into one, so a single string checks text and position together.
 * Tests that need files on disk make them in a temporary home.
 */
#include "cli/tui/chat/composer/composer.h"

#include <gmock/gmock.h>

#include "base/files/files.h"
#include "base/text.h"
#include "cli/tui/chat/composer/input_box.h"
#include "cli/tui/chat/composer/vim.h"
#include "testing/home.h"

namespace cli::tui::chat {
namespace {

// Seven line breaks make eight lines, the fewest that collapse into a placeholder.
const std::string eightLines = "1\n2\n3\n4\n5\n6\n7\n8";

// "|" stands for the cursor.
Composer writing(std::string_view text) {
    Composer composer;
    composer.Insert(text::ReplaceAll(text, "|", ""));
    // Counts runes, since the ä of "säh |" takes two bytes but one position. Without a bar,
    // substr() takes the whole text and the cursor stays at the end.
    composer.MoveTo(text::CountRunes(text.substr(0, text.find('|'))));
    return composer;
}

std::string shown(const Composer& composer) {
    // Works on a copy of the runes, so the composer never holds the bar.
    return FromRunes(std::u32string(composer.Now().Runes).insert(composer.Now().Cursor, U"|"));
}

TEST(Composer, OnlyLongPastesCollapse) {
    // 999 and 1000 characters lie on either side of the length limit. The third text has ten line
    // breaks, but only seven lines once trimmed, so it stays as it was, blank lines included.
    const std::pair<std::string, std::string> cases[] = {
        {std::string(999, 'x'), std::string(999, 'x')},
        {std::string(1000, 'x'), "[Pasted text #1 +1 lines]"},
        {"\n\n1\n2\n3\n4\n5\n6\n7\n\n", "\n\n1\n2\n3\n4\n5\n6\n7\n\n"},
        {eightLines, "[Pasted text #1 +8 lines]"},
        {"a\r\nb\rc", "a\nb\nc"},
    };
    for (const auto& [pasted, text] : cases) {
        // A new composer for each case, or the second placeholder would get number 2.
        Composer composer;
        composer.Paste(pasted);
        EXPECT_EQ(composer.Text(), text);
    }
}

TEST(Composer, APlaceholderGoesAsAWholeWithWhatItStandsFor) {
    const struct {
        std::size_t Cursor;
        void (Composer::*Delete)();
        std::string_view Left;
    } cases[] = {{9, &Composer::DeleteBackward, "säh |   "},
                 {4, &Composer::DeleteForward, "säh |   "},
                 {99, &Composer::DeleteWordBackward, "säh |"}};
    for (const auto& c : cases) {
        auto composer = writing("säh |   ");
        composer.Paste(eightLines);
        // The placeholder has 25 runes and covers 4 to 29. Position 9 is inside it, 4 right in
        // front, and 99 is clamped to 32, behind the three blanks.
        composer.MoveTo(c.Cursor);
        (composer.*c.Delete)();
        EXPECT_EQ(shown(composer), c.Left);
        // The content must go together with its placeholder, not only the text.
        EXPECT_TRUE(composer.Now().PastedTexts.empty());
    }
}

TEST(Composer, NumbersAttachmentsOnFromAnEarlierConversation) {
    test::TemporaryHome home;
    ASSERT_TRUE(files::Write(home.File("a.png"), "\x89PNG\r\n\x1a\n"));
    ASSERT_TRUE(files::Write(home.File("b.wav"), "RIFF1234WAVE"));
    // Images go on from 3 and pasted texts from 5; no audio is mentioned, so that count starts at
    // 0. The singular "line" is accepted too.
    Composer composer({sdk::Message{.Role = "user", .Content = "[Image #2] [Pasted text #4 +1 line]"}});
    EXPECT_TRUE(composer.InsertFiles(home.File("a.png") + " '" + home.File("b.wav") + "'\n"));
    // A path within other text is refused and uses up no number.
    EXPECT_FALSE(composer.InsertFiles("<img src=\"" + home.File("a.png") + "\">"));
    composer.Paste(eightLines);
    // The line break behind the dropped paths is gone, since only the placeholders are inserted,
    // and Paste adds no blank of its own.
    EXPECT_EQ(composer.Text(), "[Image #3] [Audio #0][Pasted text #5 +8 lines]");
}

TEST(Composer, MovesByLinesAndWords) {
    // The cursor is in column 7, and the line above has only two characters, so moving up ends
    // behind "ab".
    auto composer = writing("ab\nlong li|ne\n中文 x");
    EXPECT_TRUE(composer.MoveVertical(-1));
    EXPECT_EQ(shown(composer), "ab|\nlong line\n中文 x");
    EXPECT_FALSE(composer.MoveVertical(-1));
    composer.MoveVertical(1);
    // Column 2 is kept from "ab", not the 7 from before. On the third line that is the blank
    // behind 文, from which a word move leads to "x".
    composer.MoveVertical(1);
    composer.MoveWord(1);
    EXPECT_EQ(shown(composer), "ab\nlong line\n中文 |x");
    EXPECT_FALSE(composer.MoveVertical(1));
}

TEST(Composer, TheHistoryKeepsFiftyPromptsAndTheWholeDraft) {
    // The summary has the user's role but isn't a prompt, so there is nothing to go back to.
    Composer composer({sdk::Message{.Role = "user", .Content = "Conversation summary:\nso far"}});
    EXPECT_FALSE(composer.MoveHistory(-1));
    // Of 0 to 59 the ten oldest fall out, which leaves 10 to 59.
    for (int i = 0; i < 60; i++) composer.AddHistory({.Runes = ToRunes(std::to_string(i))});
    composer.Paste(eightLines);
    // The fiftieth step reaches "10", and the other twenty stay there.
    for (int i = 0; i < 70; i++) composer.MoveHistory(-1);
    EXPECT_EQ(composer.Text(), "10");
    // The fiftieth step forward passes the latest prompt and brings back the draft with its pasted
    // content.
    for (int i = 0; i < 50; i++) composer.MoveHistory(1);
    EXPECT_FALSE(composer.Browsing());
    EXPECT_EQ(composer.Now().Expand(composer.Text()), eightLines);
}

Vim normalMode() {
    Vim vim;
    vim.Toggle();
    vim.Escape();
    return vim;
}

TEST(Vim, Commands) {
    const struct {
        std::string_view Before, Keys, After, Mode;
    } cases[] = {
        {"one t|wo", "0w$hb", "one |two", "NORMAL"},
        {"o|ne two", "dw", "o| two", "NORMAL"},
        {"one| two x", "ce", "one| x", "INSERT"},
        {"one tw|o", "db", "one |o", "NORMAL"},
        {"a\nb|c\nd", "dd", "a\n|\nd", "NORMAL"},
        {"a\nb|c\nd", "ddu", "a\nb|c\nd", "NORMAL"},
        {"a|bc", "xxuu", "a|c", "NORMAL"},
        {"a|bc\nd", "C", "a|\nd", "INSERT"},
        {"a|b", "o", "ab\n|", "INSERT"},
        {"a|b", "O", "|\nab", "INSERT"},
        {"a|b", "dc", "a|b", "NORMAL"},
        {"a|b", "d", "a|b", "NORMAL d"},
        {"a|b", "d0Az", "bz|", "INSERT"},
        {"a|b", "j", "aj|b", "NORMAL"},
    };
    for (const auto& c : cases) {
        auto composer = writing(c.Before);
        auto vim = normalMode();
        // Goes through the keys byte by byte, so they must be ASCII. A key that Vim doesn't take
        // is inserted: "j" on a single line gives "aj|b". In "d0Az", d0 removes the "a", A goes to
        // the end and z is typed there.
        for (const char key : c.Keys)
            if (!vim.Type({&key, 1}, composer)) composer.Insert({&key, 1});
        EXPECT_EQ(shown(composer), c.After) << c.Keys;
        EXPECT_EQ(vim.Mode(), c.Mode) << c.Keys;
    }
}

TEST(Vim, UndoBringsBackWhatWasPasted) {
    Composer composer;
    composer.Paste(eightLines);
    auto vim = normalMode();
    // Deleting the line drops the pasted content with the placeholder, so undo has to bring back
    // the whole draft and not just its text.
    for (const auto* key : {"d", "d", "u"}) vim.Type(key, composer);
    EXPECT_EQ(composer.Now().Expand(composer.Text()), eightLines);
}

TEST(InputBox, WrapsAtBlanksAndKeepsItsFrame) {
    // Width 10 is raised to 12, which leaves 8 columns for text. "one two " fills them; "three "
    // and one wide character make 8 again, so the next wide one starts a new row.
    EXPECT_EQ(term::Text(InputBoxRows(writing("one two three 中文中\n\n|").Now(), {.Width = 10})),
              "╭──────────╮\n"
              "│ one two  │\n"
              "│ three 中 │\n"
              "│ 文中     │\n"
              "│          │\n"
              "│ █        │\n"
              "╰──────────╯");
}

TEST(InputBox, ShowsTheRowsAroundTheCursor) {
    // The cursor is in the third row, so the window of three holds 2, 3 and 4; the frame adds two
    // rows.
    const auto rows = InputBoxRows(writing("1\n2\n|3\n4\n5\n6\n7\n8").Now(), {.Width = 12, .MostRows = 3});
    ASSERT_EQ(rows.size(), 5u);
    EXPECT_EQ(rows[1].Text(), "│ 2        │");
    EXPECT_THAT(rows[2].Spans(), testing::Contains(term::Span{"3", {.Reverse = true}}));
}

TEST(InputBox, AnEmptyOneShowsTheHint) {
    const auto row = InputBoxRows({}, {.Hint = EmptyChatHint("")})[1];
    // The first letter stands under the cursor in a span of its own, so this one begins with
    // "hat".
    EXPECT_THAT(row.Spans(), testing::Contains(term::Span{"hat changed on this branch?", {.Colour = 8}}));
}

}  // namespace
}  // namespace cli::tui::chat
