#include <gmock/gmock.h>

#include "assistant/skills/catalog.h"
#include "assistant/skills/ranking.h"
#include "assistant/skills/state.h"
#include "assistant/skills/test_skills.h"
#include "base/text.h"

namespace assistant {
namespace {

using test::SkillDocument;
using ::testing::ElementsAre, ::testing::EndsWith, ::testing::HasSubstr, ::testing::Not, ::testing::StartsWith;

const std::string recipeKind = "\nmetadata: {kind: browser-recipe}";

std::string repeated(std::string_view piece, int count) {
    std::string out;
    while (count-- > 0) out += piece;
    return out;
}

std::vector<std::string> namesOf(const std::vector<Skill>& skills) {
    std::vector<std::string> out;
    for (const auto& skill : skills) out.push_back(skill.Name);
    return out;
}

TEST(SkillListing, FitsADescriptionInto200Characters) {
    const auto words = repeated("word, ", 50);
    const std::pair<std::string, std::string> cases[] = {
        {" \n", "No description provided."},
        {"a\n  b", "a b"},
        {repeated("é", 200), repeated("é", 200)},
        {repeated("é", 201), repeated("é", 199) + "…"},
        {words, repeated("word, ", 32) + "word…"},
        {"First. " + words + "end. Use for late work.", "First. Use when late work."},
        {"Use when " + words, "Use when " + repeated("word, ", 30) + "word…"},
        {words + "end. Use when " + words,
         repeated("word, ", 15) + "word… Use when " + repeated("word, ", 14) + "word…"},
    };
    for (const auto& [description, want] : cases)
        EXPECT_EQ(SkillListingLine({.Name = "a", .Description = description}), "- a: " + want);
}

TEST(SkillListing, DescribesAllThatFitAndSetsRecipesApart) {
    SkillCatalog catalog;
    EXPECT_EQ(catalog.SystemContext(), "");
    ASSERT_TRUE(catalog.AddCloudSkill("notes", "org", SkillDocument("notes", "Takes notes.")));
    ASSERT_TRUE(catalog.AddCloudSkill("book", "org", SkillDocument("book", "Books." + recipeKind)));
    EXPECT_THAT(catalog.SystemContext(),
                StartsWith("<available_skills>\n- notes: Takes notes.\n</available_skills>\n<site_recipes>\n"));
    EXPECT_THAT(catalog.SystemContext(),
                HasSubstr("skill tool:\n- book: Books.\n</site_recipes>\nLoad a matching"));
    EXPECT_THAT(catalog.SystemContext(SiteRecipes::DoNotRun), Not(HasSubstr("ook")));
    EXPECT_THAT(catalog.SystemContext(), Not(HasSubstr("skill_search")));
    EXPECT_EQ(catalog.Undescribed(), 0);
    EXPECT_EQ(catalog.RequestNote("take notes"), "");
}

using ManySkills = test::HomeWithProject;

TEST_F(ManySkills, StayWithinTheBudgetAndTheLikeliestAreDescribed) {
    const auto filler = repeated("x", 190);
    WriteSkill(".kovowenlo/skills", "z-used", "Invoices.");
    WriteSkill(".kovowenlo/skills", "z-recipe", filler + recipeKind);
    WriteSkill("project/.kovowenlo/skills", "z-project", filler);
    ASSERT_TRUE(RecordSkillUse("z-used", ""));
    auto catalog = LoadDefaultSkills(project).value();
    auto add = [&](const std::string& name, std::string_view source, std::string_view description) {
        ASSERT_TRUE(catalog.AddCloudSkill(name, source, SkillDocument(name, description)));
    };
    for (int i = 100; i < 600; i++) add(fmt::format("filler-{}", i), "org", filler);
    add("a-invoice", "public", "Writes them.");

    const auto section = catalog.SystemContext();
    for (const std::string name : {"z-used", "z-recipe", "z-project", "skill-creator", "filler-112"})
        EXPECT_THAT(section, HasSubstr("\n- " + name + ": "));
    EXPECT_THAT(section, HasSubstr("(skill_search says what they do): filler-113, filler-114, "));
    EXPECT_THAT(section, HasSubstr(", filler-457\nAnd 143 more not named here.\n</available_skills>"));
    EXPECT_THAT(section, HasSubstr(" 488 installed skills are not described above"));
    EXPECT_EQ(catalog.Undescribed(), 488);

    EXPECT_THAT(catalog.RequestNote("send the invoice"),
                EndsWith("if it does:\n- a-invoice: Writes them.\n</skills_for_this_request>"));
    EXPECT_EQ(catalog.RequestNote("it writes"), "") << "one word of a description is too little";
    EXPECT_THAT(namesOf(catalog.SearchSkills("writes", 10)), ElementsAre("a-invoice"));
}

TEST(SkillRanking, StemsTheWordsThatTellSomething) {
    EXPECT_THAT(SkillWords("Please use the Skills: uses QUERIES, query-organizing; ok Überweisung 2026"),
                ElementsAre("skill", "use", "query", "organ", "überweisung", "2026"));
}

TEST(SkillRanking, PrefersNamesAndRareWords) {
    const std::vector<Skill> skills = {
        {.Name = "b", .Description = "Common reports"},
        {.Name = "a", .Description = "Common reports"},
        {.Name = "c", .Description = "Common taxes"},
        {.Name = "report", .Description = "Common"},
    };
    EXPECT_THAT(namesOf(RankSkills(skills, "reporting tax", 10, 0.6)), ElementsAre("report", "c", "a", "b"));
    EXPECT_THAT(namesOf(RankSkills(skills, "reporting tax", 1, 0.6)), ElementsAre("report"));
    EXPECT_THAT(RankSkills(skills, "common", 10, 0.6), ElementsAre());
    EXPECT_THAT(RankSkills(skills, "the a b", 10, 0), ElementsAre());
}

}  // namespace
}  // namespace assistant
