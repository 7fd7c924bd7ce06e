// The decisions and the wording that need no page.
#include "assistant/tools/browser/core/report.h"

#include <gmock/gmock.h>

#include "assistant/tools/browser/core/cycle.h"
#include "assistant/tools/browser/core/steps.h"

namespace tools {
namespace {

using namespace std::chrono_literals;
using testing::EndsWith;
using testing::HasSubstr;

TEST(BrowserReport, KnowsWhatAPressLeadsTo) {
    const struct {
        const char *role, *name;
        Linger want;
    } cases[] = {
        {"input/text", "Search", Linger::None},
        {"button", "× Close", Linger::None},
        {"button", "Continue without accepting", Linger::None},
        {"button", "Next →", Linger::Submits},
        {"link", "Save and continue", Linger::Submits},
        {"link", "Nextcloud", Linger::MayChange},
    };
    for (const auto& c : cases) EXPECT_EQ(PressLingerFor(c.role, c.name), c.want) << c.name;
    EXPECT_EQ(KeysLinger(SplitKeys(" Shift+Tab,; RETURN ")), Linger::Submits);
    EXPECT_EQ(KeysLinger(SplitKeys("Tab")), Linger::None);

    EXPECT_TRUE(WaitingText({"Please wait", "Looking for tables…"}));
    EXPECT_FALSE(WaitingText({"Loading", "3 tables"}));
    EXPECT_FALSE(WaitingText({"Loading " + std::string(73, 'x')}));
}

TEST(BrowserReport, WordsAnAction) {
    browser::Acted acted{.Role = "button", .Name = "Go", .Tries = 3, .Count = 2};
    EXPECT_EQ(ActedText("Clicked", acted),
              R"(Clicked button "Go" (the first visible of 2 matches) after waiting for it to be ready.)");
    acted.Count = 1;
    acted.Dismissed = {"a wall", "a box"};
    EXPECT_EQ(ActedText("Clicked", acted),
              R"(Closed a wall, then a box that covered it. Clicked button "Go".)");

    EXPECT_EQ(JoinTexts({"äb", "cd", "ef"}, 7), "äb · cd");
    EXPECT_EQ(JoinTexts({"äb", "cd", "ef"}, 6), "äb · c…");
    EXPECT_THAT(BusyNote({.StillChanging = true, .Took = 3040ms}), HasSubstr("after 3s;"));
    EXPECT_THAT(BusyNote({.StillChanging = true, .Took = 3060ms}), HasSubstr("after 3.1s;"));
}

TEST(BrowserReport, PointsOutFieldsDrawnAsButtons) {
    const std::vector<browser::SnapItem> form{
        {1, "button", "From Delhi DEL airport"}, {2, "link", "To the top"}, {3, "clickable", "To"}};
    const auto all = [] {
        return std::vector<browser::SnapItem>{{.ID = 8, .Role = "button", .Name = "Go", .Disabled = true},
                                              {9, "button", "Search flights"}};
    };
    EXPECT_THAT(OneTurnFormNote(form, all), HasSubstr(R"(buttons: [1] "From Delhi DEL…", [3] "To". )"));
    EXPECT_THAT(OneTurnFormNote(form, all), EndsWith(R"(then press [9] "Search flights" in ONE turn.)"));
    EXPECT_THAT(OneTurnFormNote(form, {}), HasSubstr("then press its button by name"));
    EXPECT_EQ(OneTurnFormNote({form[0], form[1]}, all), "");
}

TEST(BrowserReport, FindsLinesWithTheirNeighbours) {
    const auto* page = "Öl\n\n b\nc\nd\ne\nöl 1\nöl 2\nf\ng";
    EXPECT_EQ(LinesMentioning(page, "ÖL", 100), "3 line(s) mention \"ÖL\":\nÖl\n b\n…\ne\nöl 1\nöl 2\nf");
    EXPECT_EQ(LinesMentioning(page, "ÖL", 28), "3 line(s) mention \"ÖL\":\nÖl\n b\n[more not shown]");
    EXPECT_EQ(LinesMentioning(page, "z", 100), "Nothing on this page mentions \"z\".");
    EXPECT_LT(LinesMentioning(std::string(5000, 'x'), "x", 100).size(), 200);
}

}  // namespace
}  // namespace tools
