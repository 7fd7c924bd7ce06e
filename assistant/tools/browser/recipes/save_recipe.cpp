// browser_save_recipe, and the saving that a hand-over for paying does by itself.
#include <fmt/format.h>

#include <algorithm>

#include "assistant/skills/recipe_store.h"
#include "assistant/tools/args/arguments.h"
#include "assistant/tools/browser/core/acting.h"
#include "assistant/tools/browser/recipes/making/building.h"
#include "assistant/tools/browser/recipes/making/meaning.h"
#include "assistant/tools/browser/recipes/making/naming.h"
#include "assistant/tools/browser/recipes/making/patterns.h"
#include "assistant/tools/browser/recipes/recipes.h"
#include "assistant/tools/browser/recipes/texts.h"
#include "base/log.h"
#include "base/text.h"

namespace tools {
namespace {

using pattern::In;
using text::Quote;

constexpr int fewestSteps = 3;  // that are worth a recipe nobody asked for

bool hasPaymentAddress(base::Context& ctx, const BrowserChat& chat) {
    return In(PathOf(chat.CurrentAddress(ctx)), pattern::PaymentPage);
}

bool hasPaymentTitle(base::Context& ctx, const BrowserChat& chat) {
    const auto tab = chat.CurrentTab();
    base::Context brief(ctx, std::chrono::seconds(1));
    return tab && In(tab->Page().Title(brief), pattern::PaymentPage);
}

PathReader reader(base::Context& ctx, const BrowserChat& chat) {
    return [&](const std::vector<RecordedStep>& path) -> base::Result<std::vector<StepMeaning>> {
        return TRY(ReadPath(ctx, chat.Ask, path), "no recipe was saved");
    };
}

std::string report(const BuiltRecipe& built, const assistant::SavedRecipe& saved) {
    const auto& recipe = built.Recipe;
    auto out = fmt::format("Saved site recipe {} (version {}) at {}: {} steps on {}.", Quote(recipe.Name),
                           saved.Version, saved.Path, recipe.Steps.size(), recipe.Site);
    if (!saved.Previous.empty()) out += fmt::format(" The previous version is kept at {}.", saved.Previous);
    if (const auto params = recipe.ParamsLine(); !params.empty()) out += fmt::format("\nParams: {}.", params);
    out += "\nSteps:" + NumberedSteps(recipe);
    for (const auto& note : built.Notes) out += fmt::format("\nNote: {}.", note);
    return out + "\nNext time: browser_run_recipe {\"name\": " + Quote(recipe.Name) + ", \"params\": {…}}.";
}

std::vector<Property> properties() {
    return {
        {"name", schema::String("Recipe name: lowercase words joined by hyphens, site first, e.g. "
                                "\"skylark-one-way-booking\". Defaults to one made of the site and title.")},
        {"title", schema::String("What the flow does, in a few words: \"Skylark one-way booking\".")},
        {"params",
         schema::Object("The task's specifics as name → the value typed or chosen this time, e.g. "
                        R"({"from": "Jaipur", "to": "Delhi", "date": "2026-12-05", "first_name": "Mira"}. )"
                        "Names: lowercase with underscores.",
                        {}, {})},
        {"personal", schema::Array("Which params are the person's own details (names, gender, phone, email, "
                                   "birth date); most are recognised by name anyway.",
                                   schema::String())},
        {"leave_out",
         schema::Array("Numbers of steps that don't belong to the flow, from the answer of an earlier "
                       "call: it is saved again without them.",
                       schema::Integer())},
        {"ends_at_payment", schema::Boolean("The flow ends at a payment page that is handed to the person "
                                            "(default: when the current page is one).")},
    };
}

base::Result<std::vector<int>> leftOut(const Arguments& arguments) {
    std::vector<int> numbers;
    const auto* given = arguments.if_contains("leave_out");
    if (!given || given->is_null()) return numbers;
    const base::Error wrong("leave_out must be a list of step numbers");
    if (!given->is_array()) return wrong;
    for (const auto& each : given->get_array()) {
        if (!each.is_int64()) return wrong;
        numbers.push_back(SmallInt({{"number", each}}, "number"));
    }
    return numbers;
}

class saveRecipe : public BrowserTool {
public:
    saveRecipe(BrowserChat chat, RecipeMemory& memory)
        : BrowserTool(std::move(chat), "browser_save_recipe", std::string(texts::save_recipe),
                      {"title", "params"}, properties()),
          memory(memory) {}

    Classification Classify(const ToolContext&, const Arguments& arguments) const override {
        return {.Risk = Risk::Write,
                .Summary = "save a site recipe: " + OptionalString(arguments, "title"),
                .Warning =
                    "Saves the browser steps this task took on the current site as a skill (your "
                    "details are kept out of it)."};
    }

    base::Result<ToolResult> Execute(base::Context& ctx, const ToolContext&,
                                     const Arguments& arguments) override {
        const auto title = TrimmedString(arguments, "title");
        if (title.empty()) return base::Error("give the recipe a title");
        const auto log = PathToHere(Chat);
        const bool endsAtPayment = arguments.contains("ends_at_payment")
                                       ? OptionalBool(arguments, "ends_at_payment")
                                       : hasPaymentAddress(ctx, Chat) || hasPaymentTitle(ctx, Chat);
        const auto name = TrimmedString(arguments, "name", RecipeNameFor(NewestSite(log), title));
        const auto built =
            TRY(BuildRecipe(log, {name, title, endsAtPayment, ParamValues(arguments), TRY(leftOut(arguments))},
                            reader(ctx, Chat)));
        const auto saved = TRY(assistant::SaveRecipe(built.Recipe));
        memory.MarkSite(Chat.SessionID, built.Recipe.Site);
        return ToolResult{.Content = report(built, saved)};
    }

private:
    RecipeMemory& memory;
};

}  // namespace

std::shared_ptr<BrowserTool> NewBrowserSaveRecipe(BrowserChat chat, RecipeMemory& memory) {
    return std::make_shared<saveRecipe>(std::move(chat), memory);
}

bool IsPaymentHandOver(base::Context& ctx, const BrowserChat& chat, std::string_view purpose) {
    return In(purpose, pattern::PaymentPage) || hasPaymentAddress(ctx, chat);
}

std::vector<RecordedStep> PathToHere(const BrowserChat& chat) {
    FollowTab(chat);
    return chat.Log.All(chat.SessionID);
}

std::string KeepRecipeAtHandOver(base::Context& ctx, const BrowserChat& chat, RecipeMemory& memory,
                                 const std::vector<RecordedStep>& path) {
    const auto site = NewestSite(path), label = SiteLabel(site);
    if (site.empty() || memory.SiteMarked(chat.SessionID, site)) return "";

    const auto built = BuildRecipe(path,
                                   {.Name = RecipeNameFor(site, label.empty() ? "booking " + site : "booking"),
                                    .Title = label.empty() ? "Booking" : label + " booking",
                                    .EndsAtPayment = true},
                                   reader(ctx, chat));
    if (!built && built.error().Is(ErrPathNotRead)) return built.error().Text() + ".";
    const auto counts = [](const assistant::RecipeStep& step) {
        return step.Action != "open" && step.Action != "handover" && !step.Optional;
    };
    if (!built || std::ranges::count_if(built->Recipe.Steps, counts) < fewestSteps) return "";
    const auto& recipe = built->Recipe;
    const auto saved = assistant::SaveRecipe(recipe);
    if (!saved) {
        base::log::Debug("a recipe could not be kept at the hand-over",
                         {{"site", site}, {"error", saved.error()}});
        return "";
    }
    memory.MarkSite(chat.SessionID, site);
    return fmt::format(
        "The path to this page was kept as site recipe {} (version {}, {} steps; params: {}): next time, "
        "browser_run_recipe does it in one call. The person can see, edit or switch it off in Skills.",
        Quote(recipe.Name), saved->Version, recipe.Steps.size(),
        recipe.Params.empty() ? "none" : recipe.ParamsLine());
}

}  // namespace tools
