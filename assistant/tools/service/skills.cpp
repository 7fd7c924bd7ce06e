/*
 * Lets the model find installed skills and load one. The search returns short lines with names,
 * and the other tool takes an exact name and returns the instructions. A skill that parses as a
 * site recipe is answered with how to run it, or where it can be run, instead of its steps. Both
 * tools hold a shared catalog that they can't change and keep nothing between calls. The catalog
 * may be null: loading then fails, while searching finds nothing.
 */
#include <fmt/format.h>

#include "assistant/skills/activation.h"
#include "assistant/skills/recipe.h"
#include "assistant/tools/args/arguments.h"
#include "assistant/tools/args/scoped.h"
#include "assistant/tools/service/knowledge.h"
#include "base/text.h"

namespace tools {
namespace {

using sharedCatalog = std::shared_ptr<const assistant::SkillCatalog>;

// Handed to the search as its limit. The heading of the answer counts what came back, which need
// not be all that would match.
constexpr int maxMatches = 10;

// A model that read the steps would walk them one call at a time.
std::string howToRun(const assistant::Recipe& recipe) {
    // Doubled braces come out as single ones, so a recipe named shop gives {"name": "shop",
    // "params": {…}}. The name is passed twice, bare for the sentence and quoted for the JSON; the
    // arguments must stay in the order of the placeholders.
    return fmt::format(
        R"({} is a site recipe: run it, in one call, with browser_run_recipe {{"name": {}, "params": {{…}}}} — )"
        "params: {}. It does {} steps on {}, stops at a choice it cannot make and at the payment page.",
        recipe.Name, text::Quote(recipe.Name), recipe.Params.empty() ? "none" : recipe.ParamsLine(),
        recipe.Steps.size(), recipe.Site);
}

// Returned as an ordinary result and not as an error: the skill was found, and the model is told
// how to go on without it.
std::string whereItRuns(const assistant::Recipe& recipe) {
    return fmt::format(
        "{} is a site recipe: it runs in a chat of the Kovo Wenlo window that may use the browser, and not "
        "here. Do without it, or tell the person to ask for it there.",
        recipe.Name);
}

class skillTool : public Described, public ScopedClassifier, public AlwaysAsks, public AlwaysConcurrent {
public:
    skillTool(sharedCatalog catalog, assistant::SiteRecipes recipes)
        : Described("skill",
                    "Load an installed skill by its exact name and return its instructions. Any switched-on "
                    "skill loads, whether or not the system prompt describes it.",
                    {"name"}, {{"name", schema::String("Name of the skill to load.")}}),
          catalog(std::move(catalog)),
          recipes(recipes) {}

    // Runs on arguments that Execute may yet refuse, so it reads the name leniently. The name is
    // also the scope, which ties an approval to this one skill.
    Classification Classify(const ToolContext&, const Arguments& arguments) const override {
        const auto name = OptionalString(arguments, "name");
        return {.Summary = "load the " + name + " skill", .Scope = name};
    }

    base::Result<ToolResult> Execute(base::Context& ctx, const ToolContext&,
                                     const Arguments& arguments) override {
        // The name is checked before the catalog, so a call without one gets the same error
        // whether or not there is a catalog.
        const auto name = AnyString(arguments, "name");
        if (!name) return base::Error("name parameter is required");
        if (!catalog) return assistant::ErrNoSkills;
        const auto skill = TRY(catalog->Load(*name));
        // What the skill holds decides here, not a flag in the catalog: if it doesn't parse as a
        // recipe, its instructions are returned as they are.
        const auto recipe = assistant::ParseRecipe(skill);
        if (!recipe) return ToolResult{.Content = assistant::SkillLoadResult(ctx, skill)};
        // Fixed when the tool is made, so one tool gives the same kind of answer for every recipe.
        const bool runsHere = recipes == assistant::SiteRecipes::Run;
        return ToolResult{.Content = runsHere ? howToRun(*recipe) : whereItRuns(*recipe)};
    }

private:
    const sharedCatalog catalog;
    const assistant::SiteRecipes recipes;
};

// Unlike the skill tool it has no AlwaysAsks among its bases and sets no scope; it hands out
// descriptions, not instructions.
class skillSearchTool : public Described, public Classifier, public AlwaysConcurrent {
public:
    explicit skillSearchTool(sharedCatalog catalog)
        : Described("skill_search",
                    R"(Search the installed skills by what a task involves (e.g. "invoice", "release notes", )"
                    R"("kubernetes review"). Returns the best matches with what each does; load one with the )"
                    "skill tool.",
                    {"query"}, {{"query", schema::String("Words describing the task or the skill wanted.")}}),
          catalog(std::move(catalog)) {}

    Classification Classify(const ToolContext&, const Arguments& arguments) const override {
        return {.Summary = "look for skills matching " + OptionalString(arguments, "query")};
    }

    base::Result<ToolResult> Execute(base::Context&, const ToolContext&, const Arguments& arguments) override {
        // Trimmed first, so a query of blanks alone is refused like a missing one.
        const auto query = TrimmedString(arguments, "query");
        if (query.empty()) return base::Error("query parameter is required");
        // Without a catalog the list is empty, and the model is told to carry on instead of being
        // given an error.
        const auto found = catalog ? catalog->SearchSkills(query, maxMatches) : std::vector<assistant::Skill>();
        if (found.empty())
            return ToolResult{.Content = fmt::format(
                                  "No installed skill matches {}. Carry on without one, or try other words.",
                                  text::Quote(query))};

        auto out = fmt::format("{} skill(s) match {}, best first:\n", found.size(), text::Quote(query));
        for (const auto& skill : found) out += assistant::SkillListingLine(skill) + "\n";
        // The lines above only describe the skills, so the model is reminded that the instructions
        // come with a second call.
        return ToolResult{.Content = out + "Load one with the skill tool before following it."};
    }

private:
    const sharedCatalog catalog;
};

}  // namespace

std::shared_ptr<Tool> NewSkillTool(sharedCatalog catalog, assistant::SiteRecipes recipes) {
    return std::make_shared<skillTool>(std::move(catalog), recipes);
}
std::shared_ptr<Tool> NewSkillSearchTool(sharedCatalog catalog) {
    return std::make_shared<skillSearchTool>(std::move(catalog));
}

}  // namespace tools
