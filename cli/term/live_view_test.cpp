/*
 * Draws frames with a LiveView and compares everything the console then holds, scroll-back
 * included, with the rows that should be there. One test draws random frames that only append; the
 * others rewrite, clear or repeat frames by hand. The last uses a pipe instead, to show when
 * nothing is written.
 */
#include "cli/term/live_view.h"

#include <gmock/gmock.h>

#include <random>

#include "base/process/console.h"
#include "testing/console.h"

namespace cli::term {
namespace {

struct screen {
    static constexpr base::Terminal::Size size{.Columns = 8, .Rows = 5};

    // Each word is a row.
    std::string After(std::size_t from, std::string_view finished, std::string_view live) {
        // Wrapping to one column splits at each blank, so words must be one column wide. An empty
        // text would wrap to one empty row, hence Rows() for it.
        const auto rows = [](std::string_view words) { return words.empty() ? Rows() : WrapText(words, 1); };
        EXPECT_TRUE(View.Draw(from, rows(finished), rows(live)));
        auto all = Console.All();
        std::ranges::replace(all, '\n', ' ');
        return all;
    }

    // Declared before View, which takes its descriptor from it.
    test::Console Console{size};
    LiveView View{Console.Descriptor(), size, true};
};

TEST(LiveView, LeavesExactlyTheFinishedRowsAndTheEndOfTheLiveOnes) {
    for (unsigned seed = 0; seed < 20; seed++) {
        std::mt19937 random(seed);
        const auto some = [&](std::size_t count) {
            Rows rows;
            while (rows.size() < count) rows.push_back(Repeat(random() % 2 ? "x" : "你", 1 + random() % 10));
            return rows;
        };
        screen at;
        Rows all;
        for (int frame = 0; frame < 50; frame++) {
            // Now and then seven finished rows come at once, more than the screen's five; the live
            // rows may exceed Room(), which is 4.
            const auto finished = some(random() % 4 ? random() % 2 : 7), live = some(1 + random() % 6);
            ASSERT_TRUE(at.View.Draw(at.View.Printed(), finished, live));
            Append(all, finished);
            auto want = all;
            Append(want, {live.end() - std::min<std::ptrdiff_t>(std::ssize(live), 4), live.end()});
            for (auto& row : want) row = Cut(row, screen::size.Columns);
            ASSERT_EQ(at.Console.All(), Text(want)) << "seed " << seed << ", frame " << frame;
        }
    }
}

TEST(LiveView, RewritesWhatIsStillOnTheScreen) {
    screen at;
    ASSERT_TRUE(base::Print(at.Console.Descriptor(), "$\n"));
    EXPECT_EQ(at.After(0, "a b c", ">"), "$ a b c >");
    EXPECT_EQ(at.After(1, "G", ">"), "$ a G >");
    EXPECT_EQ(at.After(2, "", ""), "$ a G");
}

TEST(LiveView, NeitherRepeatsNorLosesRowsWhenOneOutOfReachChanges) {
    screen at;
    at.After(0, "a b c d e f g h i j", ">");
    // Only g to j are still on the screen. The last three rows that left it, d e f, are found
    // again in the new ones, so printing goes on with g.
    EXPECT_EQ(at.After(0, "A c d e f g h i J k", ">"), "a b c d e f g h i J k >");
    // Now e f g left last and are not found, so all behind the unchanged A is printed.
    EXPECT_EQ(at.After(0, "A G l", ">"), "a b c d e f g G l >");
}

TEST(LiveView, ClearsTheScreenButNotTheScrollBack) {
    screen at;
    at.After(0, "a b c d e f", ">");
    at.View.Clear();
    EXPECT_EQ(at.After(0, "x", ">"), "a b x >");
}

TEST(LiveView, WritesNothingWhileNothingChanges) {
    auto pipe = base::NewPipe().value();
    LiveView view(pipe.Write.Number(), {}, true);
    const Rows live{Row("idle")};
    ASSERT_TRUE(view.Draw(0, {}, live));
    // From here on a write fails, so a Draw that succeeds has written nothing.
    pipe.Write.Close();
    EXPECT_TRUE(view.Draw(0, {}, live));
    EXPECT_FALSE(view.Draw(0, live, live));
}

}  // namespace
}  // namespace cli::term
