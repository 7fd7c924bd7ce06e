/*
 * Drives the skill and memory tools through Call, Classify and ApprovalKey and compares the text
 * that the model would get back. The skill tests share a fixture in which the loading and the
 * searching tool hold the same catalog, so a skill added within a test is seen by tools that were
 * built before it. The memory test is one sequence: it saves a lesson, reads it back from the
 * folder and then forgets it, and its later lines rely on what the earlier ones left on disk.
 */
#include "assistant/tools/service/knowledge.h"

#include <gmock/gmock.h>

#include "assistant/prompt/memories.h"
#include "assistant/skills/activation.h"
#include "assistant/skills/recipe.h"
#include "assistant/skills/test_skills.h"
#include "assistant/tools/args/test_workspace.h"

namespace tools {
namespace {

using assistant::ApprovalKey, assistant::Risk;
using test::Args, test::SkillDocument;
using ::testing::ElementsAre, ::testing::EndsWith, ::testing::HasSubstr, ::testing::StartsWith;

class SkillTools : public ::testing::Test {
protected:
    // ASSERT_TRUE returns from Add alone, not from the test that called it, so after a refused
    // document the test is marked as failed but runs on.
    void Add(const std::string& name, const std::string& document) {
        ASSERT_TRUE(catalog->AddCloudSkill(name, "org", document));
    }

    test::Workspace workspace;
    std::shared_ptr<assistant::SkillCatalog> catalog = std::make_shared<assistant::SkillCatalog>();
    // Both tools are built from `catalog`, which must stay declared above them, because members
    // are initialised in the order of their declaration.
    std::shared_ptr<assistant::Tool> load = NewSkillTool(catalog), search = NewSkillSearchTool(catalog);
};

TEST_F(SkillTools, LoadASkillsTextOnce) {
    Add("notes", SkillDocument("notes"));
    // The first answer becomes a tool message, which the context below presents as the
    // conversation so far. That is what turns the second load into a notice instead of the same
    // text again.
    const std::vector<sdk::Message> messages = {{"tool", workspace.Call(*load, R"({"name":"notes"})")}};
    EXPECT_EQ(messages[0].Content, "<skill name=\"notes\">\nDo it.\n</skill>");
    base::Context ctx;
    ctx.Set(assistant::Conversation{&messages});
    EXPECT_THAT(load->Execute(ctx, {}, Args(R"({"name":"notes"})"))->Content, HasSubstr("already loaded"));

    // A name of the wrong type counts as missing, whereas an empty string passes that check and is
    // refused as an invalid name.
    EXPECT_EQ(workspace.Call(*load, R"({"name":[]})"), "error: name parameter is required");
    EXPECT_EQ(workspace.Call(*load, R"({"name":""})"), R"(error: invalid skill name "")");
    EXPECT_EQ(workspace.Call(*NewSkillTool(nullptr), R"({"name":"notes"})"), "error: skills are unavailable");
    // An approval for one skill must not cover another, so the name has to be part of the key.
    EXPECT_NE(ApprovalKey(*load, Args(R"({"name":"a"})")), ApprovalKey(*load, Args(R"({"name":"b"})")));
}

TEST_F(SkillTools, SendARecipeToTheBrowserUnlessItIsBroken) {
    const assistant::Recipe recipe{.Name = "shop", .Title = "t", .Site = "s.example", .Steps = {{"handover"}}};
    Add("shop", recipe.Document().value());
    // Its metadata calls it a browser recipe, but it was not made by Recipe::Document as "shop"
    // was. The last check expects it to load as an ordinary skill text.
    Add("broken", SkillDocument("broken", "d\nmetadata: {kind: browser-recipe}"));
    EXPECT_EQ(
        workspace.Call(*load, R"({"name":"shop"})"),
        R"(shop is a site recipe: run it, in one call, with browser_run_recipe {"name": "shop", "params": {…}})"
        " — params: none. It does 1 steps on s.example, stops at a choice it cannot make and at the payment "
        "page.");
    EXPECT_THAT(workspace.Call(*NewSkillTool(catalog, assistant::SiteRecipes::DoNotRun), R"({"name":"shop"})"),
                HasSubstr("runs in a chat of the Kovo Wenlo window"));
    EXPECT_THAT(workspace.Call(*load, R"({"name":"broken"})"), StartsWith("<skill "));
}

TEST_F(SkillTools, FindTheBestTen) {
    // Twelve skills, 10 to 21, put two over the limit of ten. The answer runs from invoice-10 to
    // invoice-19, which is the order of adding as well as the order of names, since all the
    // numbers have two digits.
    for (int i = 10; i < 22; i++)
        Add(fmt::format("invoice-{}", i), SkillDocument(fmt::format("invoice-{}", i)));
    const auto found = workspace.Call(*search, R"({"query":" invoice "})");
    EXPECT_THAT(found, StartsWith("10 skill(s) match \"invoice\", best first:\n- invoice-10: Does it.\n"));
    EXPECT_THAT(found, EndsWith("- invoice-19: Does it.\nLoad one with the skill tool before following it."));
    EXPECT_THAT(workspace.Call(*search, R"({"query":"taxes"})"),
                StartsWith(R"(No installed skill matches "taxes".)"));
    // A query of blanks is trimmed to nothing and treated like a missing one.
    EXPECT_EQ(workspace.Call(*search, R"({"query":" "})"), "error: query parameter is required");
}

TEST(MemoryTools, RememberAndForget) {
    test::Workspace workspace;
    const auto remember = NewRememberTool(), forget = NewForgetTool();
    EXPECT_THAT(
        workspace.Call(*remember, R"({"title":"Tests","content":"./test","type":"own","tags":"ci"})"),
        StartsWith(R"(Remembered "Tests" in this workspace ()" + workspace.File(".kovowenlo/memories/")));
    // at(0) throws when nothing was saved, which fails the test instead of reading past the end.
    const auto saved = assistant::LoadMemories(workspace.Path()).at(0);
    EXPECT_EQ(saved.Type, "own");
    EXPECT_THAT(saved.Tags, ElementsAre("ci"));
    EXPECT_EQ(workspace.Call(*remember, R"({"title":"t","content":[]})"), "error: content must be a string");
    EXPECT_THAT(workspace.Call(*remember, R"({"title":"t","content":"c","team":true})"),
                HasSubstr("no team memory"));

    // Differs from the saved "Tests" in case and in its outer blanks, and forget must find it all
    // the same.
    const std::string call = R"({"title":" TESTS "})";
    EXPECT_EQ(workspace.Classify(*remember, call).Risk, Risk::Write);
    EXPECT_EQ(workspace.Classify(*forget, call).Risk, Risk::Destructive);
    EXPECT_NE(ApprovalKey(*remember, Args(call)), ApprovalKey(*forget, Args(call)));
    const std::string forTeam = R"({"title":"a","team":true})";
    EXPECT_EQ(workspace.Classify(*remember, forTeam).Summary, "remember: a (for the whole team)");
    EXPECT_NE(ApprovalKey(*remember, Args(forTeam)), ApprovalKey(*remember, Args(R"({"title":"a"})")));
    EXPECT_EQ(workspace.Call(*forget, call), R"(Forgot "TESTS".)");
    // The first call deleted the memory, so the same call now has to fail and not report a success
    // twice.
    EXPECT_EQ(workspace.Call(*forget, call), R"(error: no memory titled "TESTS")");
}

}  // namespace
}  // namespace tools
