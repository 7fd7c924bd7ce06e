/*
 * Checks the TypeScript made from records, first on small samples and then on the page's real
 * list. The samples cover embedding, nesting, a record that holds itself, and the ways a field can
 * be written when empty. The last test compares PageTypes with the file on disk.
 */
#include "desktop/wire/types.h"

#include <gmock/gmock.h>

#include "base/files/files.h"
#include "desktop/wire/records.h"
#include "testing/outcome.h"

namespace sample {

struct Colour {};
// Its type shows nothing of what this writes, so Types needs a Spell for it.
void WriteJson(json::Writer& out, const Colour&) { out.Write(std::string_view("red")); }

struct Place {
    sample::Colour Colour;
};
constexpr auto JsonFields(const Place&) { return json::Fields{json::Field("line-colour", &Place::Colour)}; }

// Place is embedded, which copies its member into SampleTree; the interface SamplePlace comes from
// Root.
struct Tree {
    sample::Place Place, Root;
    std::vector<Tree> Branches;
    std::optional<base::Time> Planted, Felled;
    std::map<std::string, std::vector<std::optional<int>>> Rings;
    bool Alive = false;
};
constexpr auto JsonFields(const Tree&) {
    // WhenSet gives a "?" only if a default value counts as not set: "alive" gets one for false,
    // "root" does not. "planted" is always written and so can be null, while "felled" is left out
    // instead.
    return json::Fields{
        json::Embed(&Tree::Place),
        json::Field("root", &Tree::Root, json::WhenSet),
        json::Field("branches", &Tree::Branches, json::NullWhenEmpty),
        json::Field("planted", &Tree::Planted),
        json::Field("felled", &Tree::Felled, json::WhenSet),
        json::Field("rings", &Tree::Rings),
        json::Field("alive", &Tree::Alive, json::WhenSet),
    };
}

}  // namespace sample

namespace wire {
namespace {

TEST(Types, SayWhatIsWritten) {
    Types types;
    types.Spell<sample::Colour>(R"("red")");
    types.Add<sample::Tree>();
    EXPECT_EQ(types.Text().value(), R"(
export interface SamplePlace {
  "line-colour": "red";
}

export interface SampleTree {
  "line-colour": "red";
  root: SamplePlace;
  branches: SampleTree[] | null;
  planted: string | null;
  felled?: string;
  rings: Record<string, (number | null)[]>;
  alive?: boolean;
}
)");
}

TEST(Types, DoNotGuessAtATypeThatWritesItself) {
    Types types;
    types.Add<sample::Place>();
    EXPECT_EQ(test::Failure(types.Text()), "sample::Colour writes itself: Spell its type");
}

TEST(Types, OfThePageAreUpToDate) {
    const auto wanted = PageTypes();
    // Stops here on a fault, as there is then no text to compare below.
    ASSERT_EQ(test::Failure(wanted), "");
    // A file that cannot be read counts as empty and fails too. EXPECT_TRUE keeps both long texts
    // out of the failure message.
    EXPECT_TRUE(files::Read(WIRE_FILE).value_or("") == *wanted) << "run `ninja -C build/release wire`";
}

}  // namespace
}  // namespace wire
