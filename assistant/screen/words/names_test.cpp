/*
 * Runs Named over the shared cases in both wordings, then checks a tie, a blank request and
 * Nearest.
 */
#include "assistant/screen/words/names.h"

#include <gmock/gmock.h>

#include "testing/names.h"

namespace screen {
namespace {

// Gives "" for a tie as well as for no fit, since neither may be taken.
std::string taken(const test::NameCase& c, Wording wording) {
    const auto found = Named(c.There, c.Wanted, wording);
    return found.size() == 1 ? c.There[found.front()] : "";
}

TEST(Names, MeanOneControlOrNone) {
    for (const auto& c : test::NameCases) {
        SCOPED_TRACE(c.Wanted + " among " + c.There.front());
        EXPECT_EQ(taken(c, Wording::OfTheModel), c.Taken);
        EXPECT_EQ(taken(c, Wording::Fixed), c.TakenAsFixed);
    }
    EXPECT_THAT(Named({"Add", "Add"}, "add"), testing::ElementsAre(0, 1));
    EXPECT_THAT(Named({"", "Add"}, " "), testing::IsEmpty());
    // "Book now" shares no word with "Save".
    EXPECT_EQ(Nearest({"Book now", "Don't save", "Save all"}, "Save"), R"("Don't save", "Save all")");
}

}  // namespace
}  // namespace screen
