/*
 * Drives a Selector through its public methods and reads back either the names of the items or the
 * drawn rows as plain text. Covered are where the cursor begins, how matches rank, what backspace
 * removes, and which items the full and the compact form show around the cursor.
 */
#include "cli/tui/selector.h"

#include <gmock/gmock.h>

namespace cli::tui {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;

// The recommended items come first, as the selector requires of its list.
std::vector<SelectItem> numbered(int count, int recommended) {
    std::vector<SelectItem> items;
    for (int i = 0; i < count; i++)
        items.push_back({.Name = "m" + std::to_string(i), .Recommended = i < recommended});
    return items;
}

TEST(Selector, BeginsOnTheCurrentItemUnlessThereIsAFilter) {
    // "nova:7b" stands before "nova" on purpose: the exact name has to win over an earlier near
    // match.
    const std::vector<SelectItem> items{{"first"}, {"nova:7b"}, {"nova"}, {"atlas:8b"}};
    const std::pair<std::string_view, std::string_view> cases[] = {
        {"nova", "nova"}, {"atlas", "atlas:8b"}, {"nova:latest", "nova"}, {"other", "first"}, {"", "first"}};
    for (const auto& [current, name] : cases)
        EXPECT_EQ(Selector("", items, current, "").Selected()->Name, name) << current;
    // With a filter the current item no longer counts, and the blanks around the filter are
    // dropped.
    EXPECT_EQ(Selector("", items, "first", " atl ").Selected()->Name, "atlas:8b");
    EXPECT_EQ(Selector("", items, "first", "zzz").Selected(), nullptr);
}

TEST(Selector, RanksMatches) {
    // Given out of order, so that each rule shows: "codez" passes "codea" by being recommended,
    // "codelarge" falls behind for its length, "x" matches by its description alone, and "none"
    // drops out.
    const Selector selector("",
                            {{"x", "writes Code"},
                             {"deepcoder"},
                             {"mycode"},
                             {"none"},
                             {"codeb"},
                             {"codea"},
                             {"codez", "", true},
                             {"codelarge"},
                             {"Code"}},
                            "", "code");
    std::vector<std::string> names;
    for (const auto& item : selector.Filtered()) names.push_back(item.Name);
    EXPECT_THAT(names, ElementsAre("Code", "codez", "codea", "codeb", "codelarge", "mycode", "deepcoder", "x"));
}

TEST(Selector, BackspaceTakesAWholeCharacter) {
    // The thumb and its skin tone are two code points; one press has to take both and leave the
    // "m".
    Selector selector("Pick", {{"m"}}, "", "m👍🏽");
    selector.Press({"backspace"});
    EXPECT_EQ(selector.Compact(1, true).front().Text(), "Pick m");
}

TEST(Selector, OnlyTheOtherSectionScrolls) {
    Selector selector("Pick", numbered(22, 2), "", "");
    // Two recommended items leave a window of 8, m2 to m9, and 22 - 10 = 12 below it.
    EXPECT_THAT(term::Text(selector.Full(true)), HasSubstr("    m9\n      ... and 12 more"));
    // Ten down puts the cursor on m10, so the window moves by one to m3 while m0 and m1 stay.
    selector.Press({"pgdown"});
    const auto text = term::Text(selector.Full(true));
    EXPECT_THAT(text, HasSubstr("  Recommended\n    m0\n    m1\n\n  More\n    m3\n"));
    EXPECT_THAT(text, HasSubstr("  ▸ m10\n      ... and 11 more"));
}

TEST(Selector, TheCompactFormIsAWindowAroundTheCursor) {
    auto items = numbered(12, 0);
    // Two neighbours carry the badge, to show that it appears just for the one under the cursor.
    items[5].AvailabilityBadge = items[6].AvailabilityBadge = "note";
    const Selector selector("Pick", items, "m6", "");
    EXPECT_EQ(term::Text(selector.Compact(3, true)),
              "Pick Type to filter...\n      ... 5 more above\n    m5\n  ▸ m6 (note)\n    m7\n      ... and 4 "
              "more\n" +
                  selector.HelpText);
    // The text is the same for both backgrounds; the rows differ in their colours.
    EXPECT_NE(selector.Compact(3, true), selector.Compact(3, false));
}

}  // namespace
}  // namespace cli::tui
