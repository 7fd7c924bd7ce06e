/*
 * Checks the Markdown renderer by comparing rows, mostly as plain text, with wanted ones. Fixed
 * samples pin down what Render gives for a whole text. Random joins of the same samples then go
 * through Stream in small pieces, and after each piece its settled and live rows together have to
 * equal Render of the text so far. The remaining tests bound how much stays live in a long answer
 * and what extreme input may produce.
 */
#include "cli/tui/markdown/stream.h"

#include <gmock/gmock.h>

#include <random>

namespace cli::tui::markdown {
namespace {

// The random test below also draws from these, so a new sample is tried beside the others and in
// pieces as well.
const struct {
    std::string_view Text, Want;
} samples[] = {
    {"# The *cause*\nOne **short** `loop`", "The cause\n\nOne short `loop`"},
    {"see [the guide](https://d.example)", "see the guide\n(https://d.example)"},
    {"<https://d.example> Vec<String>", "https://d.example\nVec<String>"},
    {"as [said][1]\n\n[1]: https://d.example", "as [said][1]\n\n[1]: https://d.example"},
    {"&#27;[2J ~one~ ~~two~~", "^[[2J ~one~ two"},
    {"- an item, whose second row hangs\n\n- [x] done\n  - inner\n-",
     "• an item, whose second\n  row hangs\n• [x] done\n      • inner\n•"},
    {"9. nine\n1. ten\n1. eleven\n\nthen", "9. nine\n10. ten\n11. eleven\n\nthen"},
    {"> a quotation\n>\n> - in it", "│ a quotation\n│\n│ • in it"},
    {"code:\n```cpp\nif (a)\n\tcall(a_long_argument, b);\n\nend\n```\nafter",
     "code:\n\ncpp\n  if (a)\n      call(a_long_argume\n  nt, b);\n\n  end\n\nafter"},
    {"one\n\nRight above\n| Case | N |\n|---|--:|\n| empty | 10 |\n\nafter",
     "one\n\nRight above\n\nCase    N\n─────  ──\nempty  10\n\nafter"},
    {"| A | B |\n|-|-|\n| x | the widest column wraps first |",
     "A  B\n─  ─────────────────────\nx  the widest column\n   wraps first"},
    {"| Case | Before | After |\n|-|-|-|\n| nothing at all | was counted | is counted |",
     "Case: nothing at all\nBefore: was counted\nAfter: is counted"},
    {"Title\n===\n---\r\n<div>\nraw\n</div>", "Title\n\n────────────────────────\n\n<div>\nraw\n</div>"},
};
// The wanted texts are broken for this width: in the two-column table, 1 + 2 + 21 makes 24.
// Another width needs other texts.
constexpr int width = 24;

TEST(Markdown, LooksLikeThis) {
    for (const auto& sample : samples) EXPECT_EQ(term::Text(Render(sample.Text, width)), sample.Want);
    // The samples compare text without styles, so this one looks at the escapes: "c" lies in both
    // emphases and has to come out bold and italic.
    EXPECT_EQ(term::Write(Render("a **b *c***", width)[0], true), "a \x1b[1mb \x1b[0m\x1b[1;3mc\x1b[0m");
}

TEST(Markdown, GivesTheSameRowsHoweverTheTextArrives) {
    // The seed is the loop's number, so a failing round comes back the same on the next run.
    for (unsigned seed = 0; seed < 200; seed++) {
        std::mt19937 random(seed);
        std::string text;
        // One line break lets the next sample run on into the last block of the one before; two
        // put a blank line between them.
        for (int i = 0; i < 4; i++)
            text.append(samples[random() % std::size(samples)].Text).append(1 + random() % 2, '\n');
        Stream stream(width);
        for (std::size_t at = 0, size; at < text.size(); at += size) {
            // Odd seeds cut pieces of 1 to 4 bytes, even ones of 1 to 60, so that both split
            // markers and several blocks at once occur.
            size = 1 + random() % (seed % 2 ? 4 : 60);
            stream.Add(text.substr(at, size));
            auto rows = stream.Settled();
            term::Append(rows, stream.Live());
            ASSERT_EQ(term::Text(rows), term::Text(Render(text.substr(0, at + size), width))) << text;
        }
        stream.Finish();
        // Here the rows themselves are compared, styles included, and no longer just their text.
        ASSERT_EQ(stream.Settled(), Render(text, width));
        ASSERT_THAT(stream.Live(), testing::IsEmpty());
    }
}

TEST(Markdown, KeepsLittleLiveOfALongAnswer) {
    // One answer for each way in which a stream settles: blocks that follow one another, items of
    // one list, lines of one open fence.
    const std::pair<std::string_view, std::string_view> answers[] = {
        {"", "words\n\n"}, {"", "1. item\n"}, {"```\n", "code\n"}};
    for (const auto& [opening, line] : answers) {
        Stream stream(width);
        stream.Add(opening);
        for (int i = 0; i < 100; i++) stream.Add(line);
        EXPECT_LE(stream.Live().size(), 2u) << line;
        // The list sets this bound: of 100 items the last stays live, which leaves 99.
        EXPECT_GE(stream.Settled().size(), 99u) << line;
    }
}

TEST(Markdown, BearsHostileTexts) {
    const auto deep = Render(std::string(100'000, '>') + " bottom", width);
    ASSERT_EQ(deep.size(), 1u);
    EXPECT_THAT(deep[0].Text(), testing::EndsWith("│ bottom"));

    // A head of 5000 columns over 5000 lines of one cell each: filled up, that would be 25 million
    // cells.
    std::string head, rule, lines;
    for (int i = 0; i < 5000; i++) {
        head += "|a";
        rule += "|-";
        lines += "x\n";
    }
    EXPECT_LT(Render(head + "\n" + rule + "\n" + lines, width).size(), 10'000u);
}

// The table at the top is a proper one, yet it is wanted as plain "a|b": among this many rules,
// tables are given up for the whole text.
TEST(Markdown, LooksForNoTablesAmongThousandsOfRulesWithoutAHead) {
    std::string text = "a|b\n-|-\n\n";
    for (int i = 0; i < 1500; i++) text += "|\n|-|-|\n";
    EXPECT_EQ(Render(text, width).at(0).Text(), "a|b");
}

}  // namespace
}  // namespace cli::tui::markdown
