#include "assistant/skills/recipe.h"

#include <gmock/gmock.h>
#include <re2/re2.h>

#include "assistant/skills/recipe_store.h"
#include "assistant/skills/state.h"
#include "assistant/skills/test_skills.h"
#include "base/text.h"
#include "testing/full_disk.h"

namespace assistant {
namespace {

using test::ErrorText;
using ::testing::ElementsAre, ::testing::EndsWith, ::testing::HasSubstr, ::testing::StartsWith;

Recipe trains() {
    return {
        .Name = "trains",
        .Title = "Book a train",
        .Site = "rail.example",
        .Params = {{.Name = "from", .Example = "Pune"},
                   {.Name = "depart", .Kind = "date"},
                   {.Name = "seat", .Default = "AC 3-Tier"},
                   {.Name = "phone", .About = "yours", .Personal = true}},
        .Dismiss = {"No"},
        .Steps = {{.Action = "open", .Text = "https://rail.example/?a=1#b"},
                  {.Action = "type",
                   .Role = "textbox",
                   .Name = "From",
                   .Text = "{{ from }}",
                   .Choose = "{{from}} Jn"},
                  {.Action = "type", .Name = "Date", .Near = "Out", .Text = "{{depart}}"},
                  {.Action = "check", .Name = "Class", .Text = "{{seat}}"},
                  {.Action = "check", .Name = "007", .Text = "Yes", .Optional = true},
                  {.Action = "press", .Text = "Enter", .Expect = RecipeCheck{"/trains", "{{from}}"}},
                  {.Action = "wait", .Text = "a\n```recipe\n```"},
                  {.Action = "decide", .Ask = "which train", .Options = "1: early, 2: late"},
                  {.Action = "click", .Name = "Continue"},
                  {.Action = "handover", .Title = "Payment"}},
    };
}

base::Result<Recipe> parsed(const std::string& body) {
    return ParseRecipe({.Name = "r", .Instructions = body, .Kind = "browser-recipe"});
}
base::Result<Recipe> withFields(const std::string& yaml) {
    return parsed("```recipe\ntitle: t\nsite: s\n" + yaml + "\n```");
}

TEST(Recipe, ComesBackFromItsDocument) {
    const auto document = trains().Document().value();
    EXPECT_THAT(
        document,
        HasSubstr(R"(Parameters: from (e.g. Pune), depart (YYYY-MM-DD), seat (default AC 3-Tier), phone (yours).

Steps:

1. Open https://rail.example/?a=1#b
2. Type {{ from }} into textbox "From" and pick "{{from}} Jn" from its suggestions
3. Type {{depart}} into "Date" (the one by "Out")
4. Set "Class" to {{seat}}
5. Tick "007" (when it shows)
6. Press the keys Enter — then the address has "/trains" and the page shows "{{from}}"
7. Wait for "a\n```recipe\n```"
8. Stop for a choice: which train (recorded: 1: early, 2: late)
9. Press "Continue"
10. Hand the page to you: Payment
)"));
    EXPECT_THAT(document,
                HasSubstr("```recipe\ntitle: Book a train\nsite: rail.example\nversion: 1\nparams:\n"));
    const auto skill = ParseSkillContent("", "trains", document).value();
    EXPECT_THAT(skill.Description,
                HasSubstr("(params from, depart YYYY-MM-DD, phone yours; with defaults: seat)"));
    EXPECT_EQ(json::Write(ParseRecipe(skill).value()), json::Write(trains()));
}

TEST(Recipe, ReadsTheLastBlockAsAPersonWroteIt) {
    const auto recipe = parsed(
        "```recipe\nold\n```\r\n```recipe\r\ntitle: 2026\r\nsite: s\r\nversion: 0\r\n"
        "dismiss: [1.0]\r\nsteps: [{action: type, name: Code, text: 007}]\r\n```");
    ASSERT_TRUE(recipe) << ErrorText(recipe);
    EXPECT_EQ(recipe->Version, 1);
    EXPECT_THAT(recipe->Dismiss, ElementsAre("1.0"));
    EXPECT_EQ(recipe->Steps.at(0).Text, "007");

    const auto earlier = withFields(R"~(steps:
- {action: decide, ask: Type Hi into the editable that has no name (1 of 2)}
- {action: decide, ask: Press the button that has no name}
- {action: decide, ask: "Attach the file that the task asks for to CV, with browser_upload"})~");
    ASSERT_TRUE(earlier) << ErrorText(earlier);
    std::vector<std::string> asked;
    for (const auto& step : earlier->Steps)
        asked.push_back(text::Join({step.Deed, step.Role, step.Place}, "|"));
    EXPECT_THAT(asked, ElementsAre("type|editable|1 of 2", "|button|", "attach||"));

    EXPECT_EQ(ErrorText(ParseRecipe({.Name = "r"})), R"(skill "r" is not a site recipe)");
    EXPECT_EQ(ErrorText(parsed("words")), "recipe \"r\" has no ```recipe block");
    EXPECT_EQ(ErrorText(parsed("```recipe\ntitle: t")), "recipe \"r\": its ```recipe block is not closed");
    EXPECT_EQ(ErrorText(parsed("```recipe\n```")), R"(recipe "r": a recipe needs a title)");
    EXPECT_THAT(ErrorText(withFields("steps: words")), StartsWith(R"(recipe "r": )"));
}

TEST(Recipe, RefusesWhatItMustNotHoldOrDo) {
    const std::pair<std::string, std::string> params[] = {
        {"{name: Big}", R"(parameter "Big": use lowercase)"},
        {"{name: hotpot_size}", R"(parameter "hotpot_size" would hold payment details)"},
        {"{name: pin_code}", R"(parameter "pin_code" would hold)"},
        {"{name: spinner}, {name: spinner}", R"(parameter "spinner" is declared twice)"},
        {"{name: a, personal: true, default: x}", R"(parameter "a" is personal)"},
        {"{name: a, kind: time}", R"(parameter "a": kind is "date" or nothing)"},
    };
    for (const auto& [yaml, want] : params)
        EXPECT_THAT(ErrorText(withFields("steps: [{action: handover}]\nparams: [" + yaml + "]")),
                    HasSubstr(want));

    const std::pair<std::string, std::string> steps[] = {
        {"", "a recipe needs steps"},
        {"{action: fly}",
         R"(step 1: action "fly" is not one of open, click, type, check, press, wait, decide, )"},
        {"{action: wait, expect: {url: '{{x}}'}}", "step 1 (wait) uses {{x}}, which is not"},
        {"{action: wait, text: a@b.example}", "step 1 (wait) holds an email address"},
        {"{action: wait, text: 98765 432-10}", "step 1 (wait) holds an email address"},
        {"{action: open, text: 'file:///etc'}", R"(step 1 (open) opens "file:///etc")"},
        {"{action: type}", "step 1 (type) names no field"},
        {"{action: type, name: CVV}", R"(step 1 (type) types into "CVV")"},
        {"{action: click, name: ' '}", "step 1 (click) names no element"},
        {"{action: check, name: Buy now}", R"(step 1 (check) presses "Buy now")"},
        {"{action: press}", "step 1 (press) gives no keys"},
        {"{action: wait}", "step 1 (wait) waits for nothing"},
        {"{action: wait, expect: {}}, {action: decide}", "step 2 (decide) does not say"},
        {"{action: handover}, {action: handover}", "step 1 (handover): nothing may follow"},
    };
    for (const auto& [yaml, want] : steps)
        EXPECT_THAT(ErrorText(withFields("steps: [" + yaml + "]")), HasSubstr(want));
}

TEST(Recipe, KnowsPayingPressesAndSecretFields) {
    for (const auto* name : {"» Pay", "Now pay ₹500", "Make a payment", "Place your order", "Confirm & Pay",
                             "Complete the purchase", "Submit payment", "Authorise payment"})
        EXPECT_TRUE(RE2::PartialMatch(name, PayingPressPattern())) << name;
    for (const auto* name : {"Payment options", "Repay later", "Order history"})
        EXPECT_FALSE(RE2::PartialMatch(name, PayingPressPattern())) << name;
    for (const auto* name :
         {"Card No.", "Expiry", "Name on card", "Password", "One-time code", "UPI id", "MPIN code"})
        EXPECT_TRUE(RE2::PartialMatch(name, SecretFieldPattern())) << name;
    for (const auto* name : {"Shipping", "Loyalty card", "Occupied"})
        EXPECT_FALSE(RE2::PartialMatch(name, SecretFieldPattern())) << name;
}

TEST(Recipe, BindsWhatTheModelMeant) {
    const auto steps =
        trains().Bind({{" from ", " {{seat}} \\1 "}, {"travel_date", "2028-02-29"}, {"seat", "ac 3 tier"}});
    ASSERT_TRUE(steps) << ErrorText(steps);
    EXPECT_EQ(steps->at(1).Choose, "{{seat}} \\1 Jn");
    EXPECT_EQ(steps->at(2).Text, "2028-02-29");
    EXPECT_EQ(steps->at(3).Text, "AC 3-Tier");
    EXPECT_EQ(steps->at(5).Expect->Text, "{{seat}} \\1");

    auto recipe = trains();
    recipe.Params[0].Default = "大阪";
    EXPECT_EQ(recipe.Bind({{"day", "2026-01-01"}})->at(1).Text, "大阪");
    EXPECT_EQ(recipe.Bind({{"day", "2026-01-01"}, {"from", "東京"}})->at(1).Text, "東京");
}

TEST(Recipe, RefusesValuesThatAreMissingOrWrong) {
    const std::pair<std::map<std::string, std::string>, std::string> cases[] = {
        {{}, "give params for from, depart (from (e.g. Pune), "},
        {{{"from", "a"}, {"day", "2026-01-01"}, {"travel_date", "2026-01-02"}}, "give params for depart ("},
        {{{"from", "a"}, {"depart", "2025-02-30"}}, "param depart is a date"},
        {{{"from", "a"}, {"depart", "2025-2-3"}}, "param depart is a date"},
        {{{"from", "a"}, {"depart", "2025-02-03"}, {"phone", "4111 1111 1111 1111"}},
         "param phone reads like a card"},
        {{{"from", "a"}, {"depart", "2025-02-03"}, {"seats", "2"}}, "there is no param seats"},
    };
    for (const auto& [values, want] : cases) EXPECT_THAT(ErrorText(trains().Bind(values)), StartsWith(want));
    EXPECT_TRUE(trains().Bind({{"origin", "a"}, {"depart", "2025-02-03"}, {"phone", "123456789012"}}));

    // What stands for one of two is not both.
    auto thereAndBack = trains();
    thereAndBack.Params.push_back({.Name = "depart_2", .Kind = "date"});
    thereAndBack.Steps[3].Text = "{{depart_2}}";
    EXPECT_THAT(ErrorText(thereAndBack.Bind({{"from", "a"}, {"travel_date", "2026-01-02"}})),
                StartsWith("give params for depart_2 ("));
}

TEST(Recipe, NamesKindsAndSites) {
    EXPECT_EQ(ParamKind("Return-Date"), "date");
    EXPECT_EQ(ParamKind("from_date"), "from");
    EXPECT_EQ(ParamKind("today"), "");
    EXPECT_EQ(RecipeSite(" HTTPS://WWW.Rail.Example:8443/a?b "), "rail.example:8443");
    EXPECT_EQ(RecipeSite("www.rail.example"), "rail.example");
    EXPECT_EQ(RecipeSite("www.rail.example:80/a"), "rail.example:80/a");
}

using SavedRecipes = test::HomeWithProject;

TEST_F(SavedRecipes, KeepEveryEarlierVersion) {
    const std::string current = ".kovowenlo/skills/trains/SKILL.md",
                      versions = ".kovowenlo/skills/trains/versions/";
    EXPECT_EQ(SaveRecipe(trains())->Previous, "");
    const auto first = Read(current);
    {
        test::FullDisk full;
        EXPECT_THAT(ErrorText(SaveRecipe(trains())), StartsWith("keep the previous version: "));
    }
    EXPECT_EQ(SaveRecipe(trains())->Previous, home.File(versions + "v1.md"));
    EXPECT_EQ(SaveRecipe(trains())->Version, 3);

    const auto broken = text::ReplaceAll(Read(current), "steps:", "stops:");
    Write(current, broken);
    const auto saved = SaveRecipe(trains()).value();
    EXPECT_EQ(saved.Version, 3);
    EXPECT_EQ(files::Read(saved.Previous).value(), broken);
    EXPECT_EQ(Read(versions + "v1.md"), first);
    EXPECT_EQ(LoadRecipe(nullptr, " trains ")->Saved, base::Time::Now().Local().Format("%F"));
}

TEST_F(SavedRecipes, NeverReplaceAnotherSkillOrLeaveTheirFolder) {
    WriteSkill(".kovowenlo/skills", "trains");
    EXPECT_THAT(ErrorText(SaveRecipe(trains())), EndsWith("is not a site recipe; choose another name"));
    EXPECT_EQ(Read(".kovowenlo/skills/trains/SKILL.md"), test::SkillDocument("trains"));

    auto recipe = trains();
    recipe.Name = "../up";
    EXPECT_THAT(ErrorText(SaveRecipe(recipe)), StartsWith(R"(recipe name "../up")"));
    EXPECT_EQ(ErrorText(LoadRecipe(nullptr, "../up")), R"(invalid recipe name "../up")");
}

TEST_F(SavedRecipes, LoadWhenTheCatalogueIsOlderButNotWhenSwitchedOff) {
    const auto before = LoadDefaultSkills("").value();
    EXPECT_EQ(ErrorText(LoadRecipe(&before, "trains")), R"(no recipe named "trains")");
    ASSERT_TRUE(SaveRecipe(trains()));
    EXPECT_TRUE(LoadRecipe(&before, "trains"));

    ASSERT_TRUE(SetSkillEnabled("trains", false));
    const auto after = LoadDefaultSkills("").value();
    for (const auto* catalog : {&before, &after})
        EXPECT_EQ(ErrorText(LoadRecipe(catalog, "trains")), R"(recipe "trains" is switched off in Skills)");
}

}  // namespace
}  // namespace assistant
