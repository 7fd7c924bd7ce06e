#include "assistant/screen/words/change.h"

#include <gmock/gmock.h>

#include "assistant/screen/words/test_records.h"

namespace screen {
namespace {

using namespace sample;
using testing::EndsWith;

TEST(Change, WindowsThatOpenedClosedAndCameForward) {
    auto before = Notes({Button(2, "Save")});
    before.Windows.insert(before.Windows.begin(), {{.ID = 8, .Title = "Old"}, {.ID = 9, .Title = "Older"}});
    auto after = Notes({Button(2, "Save"), With(Button(11, "Far", 10), &AXNode::InView, false),
                        Label(12, "Keep it?", 10), Label(13, "It is new.", 10), Button(14, "Keep", 10)});
    after.Windows.push_back({.ID = 10, .Title = "Keep it?", .Kind = "sheet", .Parent = 1});
    after.Windows.push_back({.ID = 15, .Kind = "panel"});
    after.Focused = 14;
    EXPECT_EQ(DescribeChange({8}, before, after), R"(Opened sheet [10] "Keep it?" on "Draft":
Text: "It is new."
[14] button "Keep"
[11] button "Far" (out of view)
Opened panel [15].
Closed window [9] "Older".
Window [1] "Draft" is now the app's front window.)");
    EXPECT_EQ(DescribeChange({}, after, after), "");
}

TEST(Change, ControlsThatWereTouchedAndThoseAroundThem) {
    const auto before = Notes({Field(2, "Name", ""), Button(3, "Go"), Button(4, "Start"), Label(5, "Idle"),
                               Button(6, "Undo"), Button(7, "Help"), Label(8, "Hint"), Field(9, "City", "")});
    auto after = Notes({Field(2, "Name", "Ada"), Button(4, "Stop"), Label(5, "Busy"), Button(6, "Undo typing"),
                        Field(9, "City", "Pune"), Button(10, "Cancel"), Label(11, "1 of 3")});
    after.Focused = 9;
    EXPECT_EQ(DescribeChange({2, 3, 2, 4, 99}, before, after), R"(Now: [2] text field "Name" = "Ada"
[3] button "Go" is gone.
Focus: [9] text field "City" = "Pune"
New text: "Busy" · "1 of 3"
Changed:
[6] button "Undo typing"
New controls (earlier numbers still work):
[10] button "Cancel"
1 control(s) went away.)");

    after = Notes({});
    after.Scope.clear();
    EXPECT_EQ(DescribeChange({3}, before, after), "") << "the window was not read again";
}

TEST(Change, ATextThatWasMadeAnewIsNotNew) {
    const auto before = Notes({Label(2, "Ann"), Label(3, "Bob")});
    const auto after = Notes({Label(4, "Bob"), Label(5, "Ann"), Label(6, "Ann")});
    EXPECT_EQ(DescribeChange({}, before, after), "New text: \"Ann\"");
}

TEST(Change, KeysThatWentIntoTheFieldWhichHadTheFocusAreAChange) {
    auto before = Notes({Field(2, "Name", "")});
    auto after = Notes({Field(2, "Name", "Ada")});
    before.Focused = after.Focused = 2;
    EXPECT_EQ(DescribeChange({}, before, after), "Changed:\n[2] text field \"Name\" = \"Ada\"");
}

TEST(Change, WhatAReadingDidNotReachIsNeitherNewNorGone) {
    const auto whole = Notes({Button(2, "A"), Button(3, "B"), Button(4, "C"), Button(5, "D"), Button(6, "E")});
    auto part = Notes({Button(2, "A"), Button(4, "C")});
    part.Partial = "the app was slow to answer";
    EXPECT_EQ(DescribeChange({5}, whole, part), "1 control(s) went away.");
    EXPECT_EQ(DescribeChange({}, part, whole), "New controls (earlier numbers still work):\n[3] button \"B\"");
}

TEST(Change, LongListsAreCut) {
    auto before = Notes({}), after = Notes({}), texts = Notes({});
    for (int id = 2; id < 14; id++) {
        before.Nodes.push_back(Field(id, "", "a"));
        after.Nodes.push_back(Field(id, "", "b"));
        texts.Nodes.push_back(Label(id, std::string(130, 'x')));
    }
    EXPECT_THAT(DescribeChange({}, before, after),
                EndsWith("[11] text field = \"b\"\n…and 2 more (app_snapshot lists them)."));
    const auto one = "\"" + std::string(120, 'x') + "…\"";
    EXPECT_EQ(DescribeChange({}, Notes({}), texts), "New text: " + one + " · " + one + " · " + one);
}

}  // namespace
}  // namespace screen
