/*
 * Runs tables of references through the parser and the helpers built on it, so that a change to
 * ParseRef shows in all of their answers. The last test covers references that ParseRef refuses.
 */
#include "internal/refname/refname.h"

#include <gtest/gtest.h>

namespace refname {
namespace {

TEST(Refname, TellsTheSourceFromTheRest) {
    // The "/" in "registry:5000/x-cloud" makes what follows the colon a port and a path, so its
    // "-cloud" names no source. In "mymodel : cloud" the blank before the colon stays in the base.
    const struct {
        const char *reference, *base;
        refname::Source source;
    } cases[] = {
        {"mymodel:cloud", "mymodel", Source::Cloud},
        {" MYMODEL:CLOUD\n", "MYMODEL", Source::Cloud},
        {"mymodel:8B-CLOUD", "mymodel:8B", Source::Cloud},
        {"mymodel:8b", "mymodel:8b", Source::None},
        {"mymodel", "mymodel", Source::None},
        {"mymodel : cloud", "mymodel ", Source::Cloud},
        {"registry:5000/name", "registry:5000/name", Source::None},
        {"registry:5000/x-cloud", "registry:5000/x-cloud", Source::None},
        {"registry:5000/name:local", "registry:5000/name", Source::Local},
        {"name:-cloud", "name:", Source::Cloud},
    };
    for (const auto& c : cases) {
        auto parsed = ParseRef(c.reference);
        ASSERT_TRUE(parsed) << c.reference;
        EXPECT_EQ(parsed->Base, c.base);
        EXPECT_EQ(parsed->Source, c.source) << c.reference;
        EXPECT_EQ(HasExplicitCloudSource(c.reference), c.source == Source::Cloud);
        EXPECT_EQ(RunsInCloud(c.reference), c.source != Source::Local);
    }
    // Only a cloud suffix is stripped; ":local" stays, though the blanks around it go.
    EXPECT_EQ(StripCloudSourceTag(" m:local ").Name, "m:local");
    EXPECT_EQ(StripCloudSourceTag(" m:cloud ").Name, "m");
}

TEST(Refname, AddsTheCloudWhereNoSourceIsNamed) {
    // "m:local:cloud" names two sources and is returned as it is, and a blank reference becomes
    // empty rather than ":cloud".
    const struct {
        const char *reference, *want;
    } cases[] = {
        {" m ", "m:cloud"},
        {"m:7b", "m:7b:cloud"},
        {"m:local", "m:local"},
        {"m:8b-cloud", "m:8b-cloud"},
        {"m:local:cloud", "m:local:cloud"},
        {" ", ""},
    };
    for (const auto& c : cases) EXPECT_EQ(WithCloudSource(c.reference), c.want);
}

TEST(Refname, RefusesTwoSourcesAndNone) {
    EXPECT_TRUE(ParseRef(" \t").error().Is(ErrModelRequired));
    for (std::string reference : {"name:local:cloud", "name:8b-cloud:local"}) {
        // The blank in front shows that the message quotes the trimmed name.
        auto error = ParseRef(" " + reference).error();
        EXPECT_TRUE(error.Is(ErrConflictingSource));
        EXPECT_EQ(error.Text(), "use either :local or :cloud, not both: \"" + reference + "\"");
        // Although one of its suffixes says cloud, a conflicting reference does not count as a
        // cloud one.
        EXPECT_FALSE(HasExplicitCloudSource(reference));
    }
}

}  // namespace
}  // namespace refname
