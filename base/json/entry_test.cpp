/*
 * Checks that an entry of the wrong type costs only itself: the entries around it are still read,
 * and writing the record puts the unreadable one back as it stood, blanks included.
 */
#include "base/json/entry.h"

#include <gtest/gtest.h>

namespace base::json {
namespace {

struct rules {
    Entry<std::string> Style;
    Entries<int> Ports, Others;
    Unlisted Rest;
};
constexpr auto JsonFields(const rules&) {
    return Fields{Field("style", &rules::Style, WhenSet), Field("ports", &rules::Ports, WhenSet),
                  Field("others", &rules::Others, WhenSet), json::Rest(&rules::Rest)};
}

TEST(Entry, CostsOnlyItselfAndGoesBackAsItStood) {
    const std::string text = R"({"style":{"a": 1.0},"ports":[1,"2",null,4],"others":"5","more":[ ]})";
    auto read = ReadHandwritten<rules>("\xEF\xBB\xBF" + text);
    ASSERT_TRUE(read) << read.error().Text();
    EXPECT_FALSE(read->Style.Value);
    // The text "2" is no int and is left out here, while null counts as 0.
    EXPECT_EQ(read->Ports.Readable(), (std::vector{1, 0, 4}));
    EXPECT_FALSE(read->Others.at(0).Value);
    EXPECT_EQ(json::Write(*read), text);

    EXPECT_TRUE(read->Ports.Contains(4) && !read->Ports.Contains(2));
    read->Style = std::string("plain");
    read->Ports.emplace_back(6);
    read->Others.clear();
    // The emptied Others loses its key because of WhenSet.
    EXPECT_EQ(json::Write(*read), R"({"style":"plain","ports":[1,"2",null,4,6],"more":[ ]})");
    EXPECT_FALSE(ReadHandwritten<rules>(R"({"ports":[1,]})"));  // what is no JSON has no entries
}

}  // namespace
}  // namespace base::json
