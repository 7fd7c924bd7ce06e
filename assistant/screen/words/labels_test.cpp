#include "assistant/screen/words/labels.h"

#include <gmock/gmock.h>

#include "base/text.h"

namespace screen {
namespace {

using testing::ElementsAre;

AXNode at(int x, int y, std::string role, std::string words = "", int width = 80, int height = 20) {
    const bool isText = role == "AXStaticText";
    return {.Role = std::move(role),
            .Name = isText ? "" : words,
            .Value = isText ? words : "",
            .InView = y < 1000,
            .X = x,
            .Y = y,
            .Width = width,
            .Height = height};
}

std::vector<std::string> fieldNames(std::vector<AXNode> nodes) {
    NameByLabels(nodes);
    std::vector<std::string> names;
    for (const auto& node : nodes)
        if (node.Role != "AXStaticText" && node.Role != "AXButton") names.push_back(node.Name);
    return names;
}

TEST(Labels, BelongToTheFieldThatTheyStandBesideOrAbove) {
    // As a GTK grid lists them: from the end, each field before its own label.
    EXPECT_THAT(fieldNames({
                    at(100, 90, "AXTextArea", "", 300, 200),
                    at(0, 90, "AXStaticText", "Notes:"),
                    at(100, 30, "AXTextField"),
                    at(0, 30, "AXStaticText", "Last name:"),
                    at(100, 0, "AXTextField"),
                    at(0, 0, "AXStaticText", "First name:"),
                    at(100, 1200, "AXTextField"),
                    at(0, 1200, "AXStaticText", "Out of view"),
                }),
                ElementsAre("Notes", "Last name", "First name", "Out of view"));
    EXPECT_THAT(fieldNames({
                    at(0, 0, "AXStaticText", "Street"),
                    at(0, 24, "AXTextField"),
                    at(0, 60, "AXCheckBox", "Limit to"),
                    at(90, 60, "AXIncrementor"),
                    at(180, 60, "AXStaticText", "files"),
                    at(0, 90, "AXCheckBox", "Settings", 33, 32),
                    at(40, 94, "AXTextField"),
                    at(0, 140, "AXStaticText", "From:"),
                    at(90, 140, "AXTextField"),
                    at(0, 164, "AXPopUpButton"),
                }),
                ElementsAre("Street", "Limit to", "Limit to", "Settings", "", "From", ""));
}

TEST(Labels, OfAnotherFieldAreNotTaken) {
    EXPECT_THAT(fieldNames({
                    at(0, 0, "AXStaticText", "Phone"),
                    at(90, 0, "AXTextField", "", 40),
                    at(140, 0, "AXTextField"),
                    at(0, 60, "AXButton", "Find"),
                    at(90, 60, "AXTextField"),
                    at(0, 90, "AXStaticText", std::string(200, 'x')),
                    at(90, 90, "AXTextField"),
                }),
                ElementsAre("Phone", "", "", ""));
}

TEST(Labels, SayMoreThanATip) {
    std::vector nodes{
        at(0, 0, "AXStaticText", "Width:"),      at(100, 0, "AXIncrementor", "Takes effect later"),
        at(0, 60, "AXStaticText", "Results"),    at(0, 80, "AXTextField", "Search"),
        at(100, 120, "AXTextField", "Own name"), at(0, 120, "AXStaticText", "Other")};
    for (int id = 1; auto& node : nodes) node.ID = id++;
    NameByLabels(nodes, {2, 4});
    EXPECT_EQ(nodes[1].Name, "Width");
    EXPECT_EQ(nodes[3].Name, "Search");
    EXPECT_EQ(nodes[4].Name, "Own name");
}

TEST(Labels, ComeFirstWhereNothingTellsAPlace) {
    EXPECT_THAT(fieldNames({
                    at(0, 0, "AXStaticText", "Name", 0),
                    at(0, 0, "AXTextField", "", 0),
                    at(0, 0, "AXStaticText", "Town", 0),
                    at(0, 0, "AXTextField", "", 0),
                }),
                ElementsAre("Name", "Town"));
}

}  // namespace
}  // namespace screen
