/*
 * Runs tables of names through ParseName and compares the parts, the forms for display and the
 * validity with what is expected.
 */
#include "schema/model/name.h"

#include <gtest/gtest.h>

#include "config/services.h"

namespace schema::model {
namespace {

const std::string registry(config::ModelRegistryHost);

TEST(Name, IsParsedWithDefaults) {
    const struct {
        std::string text;
        Name want;
        std::string shortest;
    } cases[] = {
        {"m", {registry, "library", "m", "latest", "https"}, "m:latest"},
        {"ns/m:t", {registry, "ns", "m", "t", "https"}, "ns/m:t"},
        {"Library/m", {registry, "Library", "m", "latest", "https"}, "m:latest"},
        {"reg:5000/ns/m", {"reg:5000", "ns", "m", "latest", "https"}, "reg:5000/ns/m:latest"},
        {"http://h:1/ns/m:1.2-beta", {"h:1", "ns", "m", "1.2-beta", "http"}, "h:1/ns/m:1.2-beta"},
    };
    for (const auto& c : cases) {
        auto name = ParseName(c.text);
        // String keeps the letter case that EqualFold ignores. Both leave out the scheme, so that
        // is compared by itself.
        EXPECT_EQ(name.String(), c.want.String()) << c.text;
        EXPECT_TRUE(EqualFold(name, c.want)) << c.text;
        EXPECT_EQ(name.ProtocolScheme, c.want.ProtocolScheme) << c.text;
        EXPECT_EQ(name.DisplayShortest(), c.shortest);
        EXPECT_TRUE(name.IsValid()) << c.text;
    }
    EXPECT_EQ(ParseNameBare("ns/m").String(), "ns/m");
    EXPECT_EQ(ParseName("http://h:1/ns/m").BaseURL().Text(), "http://h:1");
    EXPECT_EQ(ParseName("h/ns/m").Filepath(), "h/ns/m/latest");
}

TEST(Name, IsCheckedPartByPart) {
    // ParseName fills in host, namespace and tag, so a refusal comes from the text itself; ""
    // fails because the model has no default. In "m:a/b" the colon stands before the slash, which
    // makes "m:a" the namespace, where no colon is allowed. The long names lie on both sides of
    // the limits, 80 and 350.
    const std::pair<std::string, bool> cases[] = {
        {"", false},
        {"m:", false},
        {"/m", false},
        {"ns//m", false},
        {"a.b/m", false},
        {"-m", false},
        {"mé", false},
        {"m:a/b", false},
        {std::string(80, 'm'), true},
        {std::string(81, 'm'), false},
        {std::string(350, 'h') + "/ns/m", true},
        {std::string(351, 'h') + "/ns/m", false},
    };
    for (const auto& [text, valid] : cases) EXPECT_EQ(ParseName(text).IsValid(), valid) << text;
    // The marker is not empty, so Merge does not put "latest" or "library" in its place.
    EXPECT_EQ(ParseName("m:").Tag, "!MISSING!");
    EXPECT_EQ(ParseName("/m").Namespace, "!MISSING!");
}

TEST(Name, TellsWhenItIsUnqualified) {
    auto error = Unqualified(ParseNameBare("ns/m"));
    EXPECT_EQ(error.Text(), "unqualified name: ns/m");
    EXPECT_TRUE(error.Is(ErrUnqualifiedName));
}

}  // namespace
}  // namespace schema::model
