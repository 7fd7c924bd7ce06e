// browser_run_recipe
#include <fmt/format.h>

#include "assistant/skills/recipe_store.h"
#include "assistant/tool_batch.h"
#include "assistant/tools/args/arguments.h"
#include "assistant/tools/browser/core/acting.h"
#include "assistant/tools/browser/core/shown.h"
#include "assistant/tools/browser/recipes/live_driver.h"
#include "assistant/tools/browser/recipes/making/naming.h"
#include "assistant/tools/browser/recipes/recipes.h"
#include "assistant/tools/browser/recipes/run.h"
#include "assistant/tools/browser/recipes/texts.h"
#include "base/text.h"

namespace tools {
namespace {

using text::Quote;

std::vector<Property> properties() {
    const auto element =
        schema::Object("", {},
                       {{"mark", schema::Integer("The element's number from the list.")},
                        {"name", schema::String("Or its visible name.")},
                        {"role", schema::String("With name: its role (button, link, radio…).")},
                        {"near", schema::String("With name: a text beside it, when several share the name.")}});
    return {
        {"name", schema::String("The recipe's name.")},
        {"params",
         schema::Object(
             R"(The recipe's params as name → value, e.g. {"from": "Jaipur", "date": "2026-12-05"}.)", {}, {})},
        {"resume", schema::Boolean("Continue the stopped run from the step after the one it stopped at (you "
                                   "did that step, or made the choice).")},
        {"from",
         schema::Integer("With resume: the step number to continue from instead (to run a step again).")},
        {"choice",
         schema::Array("With resume at a choice: the elements to press, in order, before the run goes on — "
                       R"(e.g. [{"mark": 212}] or [{"mark": 212}, {"name": "Book", "near": "Saver"}].)",
                       element)},
    };
}

browser::Target targetOf(const json::Value& choice) {
    if (!choice.is_object()) return {};
    const auto& given = choice.get_object();
    return {.Mark = SmallInt(given, "mark"),
            .Name = TrimmedString(given, "name"),
            .Role = TrimmedString(given, "role"),
            .Near = TrimmedString(given, "near")};
}

std::vector<browser::Target> choiceTargets(const Arguments& arguments) {
    const auto* choice = arguments.if_contains("choice");
    if (!choice || !choice->is_array()) return {};
    std::vector<browser::Target> targets;
    for (const auto& item : choice->get_array())
        if (auto target = targetOf(item); !target.Empty()) targets.push_back(std::move(target));
    return targets;
}

// As the person is to see them.
Arguments withChoicesInWords(const BrowserChat& chat, Arguments arguments) {
    auto* choice = arguments.if_contains("choice");
    if (!choice || !choice->is_array()) return arguments;
    base::Context ctx, brief(ctx, std::chrono::milliseconds(1500));
    for (auto& item : choice->get_array())
        if (const auto element = AimOf(brief, chat, "", targetOf(item), browser::Purpose::Press);
            !element.Name.empty())
            item = InWordsOfPage(item.get_object(), element);
    return arguments;
}

class runRecipe : public BrowserTool {
public:
    runRecipe(BrowserChat chat, RecipeMemory& memory, std::shared_ptr<const assistant::SkillCatalog> catalog)
        : BrowserTool(std::move(chat), "browser_run_recipe", std::string(texts::run_recipe), {"name"},
                      properties()),
          memory(memory),
          catalog(std::move(catalog)) {}

    Classification Classify(const ToolContext&, const Arguments& arguments) const override {
        const auto name = OptionalString(arguments, "name");
        return {.Risk = Risk::Write,
                .Summary =
                    (OptionalBool(arguments, "resume") ? "continue the site recipe " : "run the site recipe ") +
                    name,
                .Warning =
                    "Runs the recipe's recorded steps in the agent's browser (filling forms, pressing "
                    "buttons) until a choice, a surprise or the hand-over at payment; never pays.",
                .Scope = name,
                .Shown = withChoicesInWords(Chat, arguments)};
    }

    base::Result<ToolResult> Execute(base::Context& ctx, const ToolContext&,
                                     const Arguments& arguments) override {
        TRY(CheckAllEntered(ctx));
        const auto name = TrimmedString(arguments, "name");
        const bool resumes = OptionalBool(arguments, "resume");
        const auto run =
            TRY(resumes ? resume(name, SmallInt(arguments, "from")) : start(ctx, name, ParamValues(arguments)));
        const PaymentReader pays = [&](auto step, auto& action, auto& element) {
            return run->Reading.Pays(ctx, Chat.Ask, step, action, element);
        };

        LiveRecipeDriver driver(Chat);
        const auto began = base::Context::Clock::now();
        std::vector<std::string> pressed;
        if (resumes) pressed = TRY(pressChoices(ctx, driver, *run, choiceTargets(arguments), pays));
        const auto outcome = ReplayRecipe(ctx, driver, run->Recipe, run->Steps, run->Next, pays);
        const auto took = std::chrono::duration_cast<browser::Duration>(base::Context::Clock::now() - began);

        if (outcome.Stop != ReplayStop::End) assistant::ToolBatchFrom(ctx)->NoteUndone();
        run->Take(outcome);
        run->Elapsed += took;
        run->StoppedLog = Chat.Log.Size(Chat.SessionID);
        run->Stopped = base::Time::Now();
        const auto report = run->Report(outcome, pressed, took) + "\n" + run->UpdateRecipe();
        return ToolResult{.Content = std::string(text::Trim(report))};
    }

private:
    base::Result<std::shared_ptr<RecipeRun>> start(base::Context& ctx, const std::string& name,
                                                   const RecipeParamValues& params) {
        if (name.empty()) return base::Error("give the recipe's name");
        const auto recipe = TRY(assistant::LoadRecipe(catalog.get(), name));
        std::map<std::string, std::string> values;
        for (const auto& param : params) values[param.Name] = param.Value;
        const auto steps = TRY(recipe.Bind(values), "recipe " + Quote(name));
        const auto reading = TRY(RecipeReading::Of(ctx, Chat.Ask, steps),
                                 "recipe " + Quote(name) + " was not run, and nothing was done");

        const auto run = std::make_shared<RecipeRun>(RecipeRun{recipe, steps, reading});
        memory.MarkSite(Chat.SessionID, recipe.Site);
        memory.SetRun(Chat.SessionID, run);
        return run;
    }

    // `from` counts from 1.
    base::Result<std::shared_ptr<RecipeRun>> resume(const std::string& name, int from) {
        using enum ReplayStop;
        const auto run = memory.Run(Chat.SessionID);
        if (!run || (!name.empty() && name != run->Recipe.Name))
            return base::Error(fmt::format(
                "no run of recipe {} to resume in this task; start it with its params", Quote(name)));
        // After a choice that could not be pressed, the next call must not skip one more step.
        if (run->Resumed && from <= 0) return run;
        const auto stop = run->Stop;
        const auto stoppedAt = run->Next;
        const auto goesOnAt = from > 0 ? std::min<std::size_t>(from - 1, run->Steps.size()) : stoppedAt;
        const bool asks =
            stop == Decide && goesOnAt < run->Steps.size() && run->Steps[goesOnAt].Action == "decide";
        const auto deed = asks ? run->Steps[goesOnAt].Deed : "";
        if (!deed.empty() && goesOnAt == stoppedAt) TRY(checkDone(*run, deed));
        run->Resumed = true;
        auto& next = run->Next = goesOnAt;
        if (!deed.empty() && goesOnAt != stoppedAt) return run;  // it has not been asked for yet
        if (asks)
            Chat.Log.MarkDecisions(Chat.SessionID, run->StoppedLog, run->Recipe.Steps[next++]);
        else if ((stop == Deviation || stop == Check || stop == Refused) && from == 0)
            next++;
        return run;
    }

    // What follows may send the form, which must not go without what the run stopped for.
    base::Result<> checkDone(const RecipeRun& run, const std::string& deed) const {
        const auto isIt = [&](const RecordedStep& step) {
            return step.At >= run.Stopped && step.Action == deed && (deed != "type" || step.Name.empty());
        };
        if (std::ranges::any_of(Chat.Log.All(Chat.SessionID), isIt)) return {};
        const auto number = run.Next + 1;
        return base::Error(fmt::format(
            "step {} is not done: since the run stopped there, nothing was {}. Do it, then resume. If the page "
            "shows it done, or it is not to be done, go on with from={}",
            number, deed == "type" ? "typed into a field that has no name" : "attached", number + 1));
    }

    static base::Result<std::vector<std::string>> pressChoices(base::Context& ctx, LiveRecipeDriver& driver,
                                                               const RecipeRun& run,
                                                               const std::vector<browser::Target>& targets,
                                                               const PaymentReader& pays) {
        const auto at = run.Next > 0 ? run.Next - 1 : 0;
        std::vector<std::string> pressed;
        for (const auto& target : targets)
            pressed.push_back(TRY(driver.Press(ctx, Guarded(target, "click", at, pays), run.Recipe.Steps[at]),
                                  fmt::format("your choice {} could not be pressed", target.Describe())));
        return pressed;
    }

    RecipeMemory& memory;
    const std::shared_ptr<const assistant::SkillCatalog> catalog;
};

}  // namespace

std::shared_ptr<BrowserTool> NewBrowserRunRecipe(BrowserChat chat, RecipeMemory& memory,
                                                 std::shared_ptr<const assistant::SkillCatalog> catalog) {
    return std::make_shared<runRecipe>(std::move(chat), memory, std::move(catalog));
}

}  // namespace tools
