/*
 * Builds small trees of empty files in a temporary home, then checks which paths Correct repairs
 * and which files FindBySuffix finds. The expected lists are in order, so the tests also fix the
 * order in which a folder's entries are visited.
 */
#include "internal/pathmatch/pathmatch.h"

#include <gmock/gmock.h>

#include "base/files/files.h"
#include "testing/home.h"

namespace pathmatch {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using namespace std::chrono_literals;

struct Pathmatch : testing::Test {
    test::TemporaryHome home;
    base::Context ctx;
    // Ample for these small trees, so Find can insist on a complete search.
    const SearchLimits limits{.MaxDepth = 10, .MaxEntries = 1000, .Timeout = 60s, .MaxResults = 5};

    void Make(const std::string& path) { ASSERT_TRUE(files::WriteAtomic(home.File(path), "")); }
    std::vector<std::string> Find(std::string_view suffix) {
        auto matches = FindBySuffix(ctx, home.Path(), suffix, limits);
        EXPECT_TRUE(matches.Complete);
        return matches.Paths;
    }
};

TEST_F(Pathmatch, RepairsWhatLooksTheSame) {
    // U+202F is a narrow no-break space, which the cases below type as a plain one.
    Make("Shots/Screen Shot 9.41\u202FAM.png");
    // An "e" followed by a combining accent; the case below asks with the single character U+00E9.
    Make("Cafe\u0301/menu");
    Make("two/Notes");
    Make("two/NOTES");
    Make("two/notes.txt");
    // An empty `want` stands for no correction: nothing is missing, or the missing part has no
    // single match.
    const struct {
        const char* path;
        std::optional<std::string> want;
    } cases[] = {
        {"Shots/Screen Shot 9.41 AM.png", "Shots/Screen Shot 9.41\u202FAM.png"},
        {"./shots//screen shot 9.41 am.PNG", "Shots/Screen Shot 9.41\u202FAM.png"},
        {"Caf\u00E9/menu", "Cafe\u0301/menu"},
        {"two/../SHOTS", "two/../Shots"},
        {"Shots", {}},
        {"two/notes", {}},  // which of the two?
        {"two/NOTES.TXT", "two/notes.txt"},
        {"shots/missing", {}},
        {"", {}},
        {".", {}},
    };
    for (const auto& c : cases) EXPECT_EQ(Correct(home.Path(), c.path), c.want) << c.path;
    // An absolute path ignores the base, and its doubled and closing slashes vanish from the
    // result.
    EXPECT_EQ(Correct("/", "/" + home.File("/SHOTS/")), home.File("Shots"));
}

TEST_F(Pathmatch, FindsFilesByTheEndOfTheirPath) {
    for (auto path :
         {"x/b/c.txt", "b/c.txt", "x/ab/c.txt", "node_modules/b/c.txt", "x/build/b/c.txt", "b-c/c.txt"})
        Make(path);
    // "x/ab/c.txt" and "b-c/c.txt" end alike but not at a whole name; the other two absentees lie
    // in folders that are passed over.
    EXPECT_THAT(Find("b/c.txt"), ElementsAre("b/c.txt", "x/b/c.txt"));
    EXPECT_THAT(Find("/./b//c.txt/"), ElementsAre("b/c.txt", "x/b/c.txt"));
    // "b" names folders here, and only files can match.
    for (auto suffix : {"", ".", "..", "../b/c.txt", "b"}) EXPECT_THAT(Find(suffix), IsEmpty()) << suffix;
    auto inside = FindBySuffix(ctx, home.File("x/build"), "c.txt", limits);
    EXPECT_THAT(inside.Paths, ElementsAre("b/c.txt"));
}

TEST_F(Pathmatch, StaysWithinItsLimits) {
    for (auto path : {"a/b/c/f", "a/b/f", "a/f", "f", "g"}) Make(path);
    auto find = [&](SearchLimits limits) { return FindBySuffix(ctx, home.Path(), "f", limits); };
    // Depth 2 lists "a/b/" but does not enter "a/b/c/".
    EXPECT_THAT(find({2, 100, 60s, 9}).Paths, ElementsAre("a/b/f", "a/f", "f"));
    auto two = find({9, 100, 60s, 2});
    EXPECT_THAT(two.Paths, ElementsAre("a/b/c/f", "a/b/f"));
    // Stopping at MaxResults leaves Complete true.
    EXPECT_TRUE(two.Complete);
    // Five files and three folders, with the root, make nine entries; a limit of eight cuts the
    // search short.
    EXPECT_TRUE(find({9, 9, 60s, 9}).Complete);
    EXPECT_FALSE(find({9, 8, 60s, 9}).Complete);
    EXPECT_FALSE(find({9, 100, 0s, 9}).Complete);
}

}  // namespace
}  // namespace pathmatch
