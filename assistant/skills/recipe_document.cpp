// A recipe in words, and the SKILL.md that carries it.
#include <fmt/format.h>
#include <re2/re2.h>

#include <algorithm>

#include "assistant/skills/recipe.h"
#include "base/json/yaml.h"
#include "base/text.h"

namespace assistant {
namespace {

using text::Quote;

constexpr std::string_view openingFence = "```recipe";
constexpr std::string_view yesWords[] = {"", "yes", "true", "on", "1", "checked"};
// What is typed as 007 must not be replayed as 7.
constexpr std::string_view textKeys[] = {"title", "site",    "saved",   "dismiss", "name",    "about",
                                         "kind",  "example", "default", "action",  "role",    "near",
                                         "text",  "choose",  "ask",     "deed",    "options", "url"};

std::string targetOf(const RecipeStep& step) {
    std::string target;
    if (!step.Role.empty())
        target = step.Role + " " + Quote(step.Name);
    else if (!step.Name.empty())
        target = Quote(step.Name);
    if (!step.Place.empty()) return fmt::format("{} ({})", target, step.Place);
    return step.Near.empty() ? target : fmt::format("{} (the one by {})", target, Quote(step.Near));
}

std::string actionWords(const RecipeStep& step) {
    const auto& action = step.Action;
    const auto target = targetOf(step);
    if (action == "open") return "Open " + step.Text;
    if (action == "click") return "Press " + target;
    if (action == "type") {
        const auto typing =
            fmt::format(fmt::runtime(step.Add ? "Add {} to {}" : "Type {} into {}"), step.Text, target);
        if (step.Choose.empty()) return typing;
        return fmt::format("{} and pick {} from its suggestions", typing, Quote(step.Choose));
    }
    if (action == "check") {
        if (text::IsOneOf(text::Lower(step.Text), yesWords)) return "Tick " + target;
        return fmt::format("Set {} to {}", target, step.Text);
    }
    if (action == "press") return "Press the keys " + step.Text + (target.empty() ? "" : " in " + target);
    if (action == "wait") return "Wait for " + Quote(step.Text);
    if (action == "decide")
        return "Stop for a choice: " + step.Ask +
               (step.Options.empty() ? "" : " (recorded: " + step.Options + ")");
    if (action == "handover") return "Hand the page to you: " + step.Title;
    return action + " " + target;
}

std::string paramWords(const RecipeParam& param) {
    if (param.Kind == "date") return param.Name + " (YYYY-MM-DD)";
    if (!param.Default.empty()) return fmt::format("{} (default {})", param.Name, param.Default);
    if (!param.Example.empty()) return fmt::format("{} (e.g. {})", param.Name, param.Example);
    if (!param.About.empty()) return fmt::format("{} ({})", param.Name, param.About);
    return param.Name;
}

const re2::LazyRE2 asksForNameless{
    R"((?s)^(?:(Type|Add) .*(?:into|to)|Press) the (\S+) that has no name(?: \((\d+ of \d+)\))?(?: under ".*")?$)"};

// Recipes of earlier versions say only in words what they ask for. What is to be typed may say anything.
void readDeed(RecipeStep& step) {
    if (step.Action != "decide" || !step.Deed.empty() || !step.Role.empty()) return;
    std::string verb;
    if (step.Ask.starts_with("Attach the file that the task asks for to "))
        step.Deed = "attach";
    else if (RE2::FullMatch(step.Ask, *asksForNameless, &verb, &step.Role, &step.Place) && !verb.empty())
        step.Deed = "type";
}

std::string frontMatterOf(const Recipe& recipe) {
    const json::Object metadata{
        {"kind", RecipeKind}, {"site", recipe.Site}, {"version", std::to_string(recipe.Version)}};
    return yaml::Write(
        json::Object{{"description", recipe.Description()}, {"metadata", metadata}, {"name", recipe.Name}});
}

// For the person who opens the file; nothing reads it back.
std::string explanationOf(const Recipe& recipe) {
    auto out =
        fmt::format("# {} (site recipe)\n\nPalvo recorded this path through {}", recipe.Title, recipe.Site);
    if (!recipe.Saved.empty()) out += fmt::format(" (version {}, {})", recipe.Version, recipe.Saved);
    out +=
        " and replays it with `browser_run_recipe` at the browser's own speed. It stops for a choice it cannot "
        "make and when a page is not what it expects, and it ends by handing the payment to you: it never "
        "pays, and never holds card details, passwords, one-time codes or your personal details (those are "
        "parameters).\n\n";
    if (!recipe.Params.empty()) out += "Parameters: " + recipe.ParamsLine() + ".\n\n";
    out += "Steps:\n\n";
    for (std::size_t i = 0; i < recipe.Steps.size(); i++)
        out += fmt::format("{}. {}\n", i + 1, recipe.Steps[i].Words());
    return out +
           "\nThe block below is what runs: edit it to change the recipe (earlier versions are kept in "
           "`versions/`).\n\n";
}

}  // namespace

std::string RecipeStep::Words() const {
    auto words = actionWords(*this);
    if (Optional) words += " (when it shows)";
    std::vector<std::string> checks;
    if (Expect && !Expect->URL.empty()) checks.push_back("the address has " + Quote(Expect->URL));
    if (Expect && !Expect->Text.empty()) checks.push_back("the page shows " + Quote(Expect->Text));
    return checks.empty() ? words : words + " — then " + text::Join(checks, " and ");
}

std::string Recipe::ParamsLine() const {
    std::vector<std::string> items;
    for (const auto& param : Params) items.push_back(paramWords(param));
    return text::Join(items, ", ");
}

std::string Recipe::Description() const {
    std::vector<std::string> required, defaulted;
    for (const auto& param : Params) {
        if (!param.Default.empty())
            defaulted.push_back(param.Name);
        else if (param.Kind == "date")
            required.push_back(param.Name + " YYYY-MM-DD");
        else
            required.push_back(param.About.empty() ? param.Name : param.Name + " " + param.About);
    }
    auto params = required.empty() ? "no params" : "params " + text::Join(required, ", ");
    if (!defaulted.empty()) params += "; with defaults: " + text::Join(defaulted, ", ");
    return fmt::format(
        "Site recipe: {} on {}, replayed by browser_run_recipe in one call ({}); stops for choices, hands "
        "payment to the person. Use when doing this on {}.",
        Title, Site, params, Site);
}

base::Result<std::string> Recipe::Document() const {
    TRY(Validate());
    const auto record = TRY(json::Parse(json::Write(*this)));
    return fmt::format("---\n{}---\n\n{}{}\n{}```\n", frontMatterOf(*this), explanationOf(*this), openingFence,
                       yaml::Write(record));
}

base::Result<Recipe> ParseRecipe(const Skill& skill) {
    if (!skill.IsRecipe()) return base::Error(fmt::format("skill {} is not a site recipe", Quote(skill.Name)));
    const auto step = "recipe " + Quote(skill.Name);
    const auto body = text::ReplaceAll(skill.Instructions, "\r\n", "\n");
    const auto start = body.rfind(fmt::format("{}\n", openingFence));
    if (start == body.npos) return base::Error(fmt::format("{} has no {} block", step, openingFence));
    // From the fence's own line break on, so that an empty block has an end too.
    const auto block = text::Cut(std::string_view(body).substr(start + openingFence.size()), "\n```");
    if (!block) return base::Error(fmt::format("{}: its {} block is not closed", step, openingFence));

    const auto record = TRY(yaml::Parse(block->first, textKeys), step);
    auto recipe = TRY(json::Read<Recipe>(json::Write(record)), step);
    for (auto& step : recipe.Steps) readDeed(step);
    recipe.Name = skill.Name;
    recipe.Version = std::max<std::int64_t>(recipe.Version, 1);
    TRY(recipe.Validate(), step);
    return recipe;
}

}  // namespace assistant
