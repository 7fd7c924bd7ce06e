/*
 * Pins down how incomplete steps are filled in and the exact words of the refusals. Normalizing
 * works on the steps alone, so no desktop is needed. One test puts single steps through a helper
 * that turns either outcome into a string; the other covers the length of a list and the numbering
 * of its errors.
 */
#include "assistant/screen/apps/step.h"

#include <gtest/gtest.h>

#include "testing/outcome.h"

namespace screen {
namespace {

// The bars keep empty parts visible: "press|||" shows that name, menu and value are all empty.
std::string normalized(const AXStep& step) {
    const auto steps = NormalizeSteps({step});
    if (!steps) return steps.error().Text();
    const auto& one = steps->front();
    return one.Action + "|" + one.Name + "|" + one.Menu + "|" + one.Value;
}

TEST(Step, IsCompletedOrRefused) {
    // Spaces tell the rules apart: names, menus and actions lose theirs, while the value " a "
    // keeps both.
    const std::pair<AXStep, std::string> cases[] = {
        {{.Name = " Save "}, "press|Save||"},
        {{.Element = 3, .Action = "Click "}, "press|||"},
        {{.Element = 3, .Action = "fill", .Value = " a "}, "set||| a "},
        {{.Name = "Save", .Menu = " File > Save "}, "menu|Save|File > Save|"},
        {{.Name = "File/Save", .Action = "menu_item"}, "menu||File/Save|"},
        {{.Action = "switch"}, "raise|||"},
        {{.Action = "type", .Value = " "}, "type||| "},
        {{},
         "action \"\" is not one of press, set, check, uncheck, pick, focus, scroll_to, "
         "raise, close, minimize, menu, type, key"},
        {{.Action = "key", .Value = " "}, R"(key needs value, the key or chord to press ("return", "cmd+s"))"},
        {{.Action = "type"}, "type needs value, the text to type"},
        {{.Element = 3, .Action = "choose"}, "pick needs value, the option to choose"},
        {{.Menu = "File >"}, R"(menu needs a menu-bar path, the menu and its item: "File > Export…")"},
        {{.Name = " ", .Action = "show"},
         "scroll_to needs element (a number from app_snapshot) or name (the control's visible name)"},
    };
    for (const auto& [step, want] : cases) EXPECT_EQ(normalized(step), want);
}

TEST(Step, AListHasOneToTwenty) {
    std::vector<AXStep> steps;
    EXPECT_EQ(test::Failure(NormalizeSteps(steps)), "give an action");
    // Twenty is the longest list accepted, and a name alone makes each step a press.
    steps.resize(20, {.Name = "Next"});
    EXPECT_EQ(test::Failure(NormalizeSteps(steps)), "");
    steps[1].Action = "type";
    EXPECT_EQ(test::Failure(NormalizeSteps(steps)), "step 2: type needs value, the text to type");
    // The second step is still wrong, yet the length is reported, as it is checked first.
    steps.emplace_back();
    EXPECT_EQ(test::Failure(NormalizeSteps(steps)),
              "21 steps is too many for one call (limit 20); split it so a failure is recoverable");
}

}  // namespace
}  // namespace screen
