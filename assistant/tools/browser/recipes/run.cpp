#include "assistant/tools/browser/recipes/run.h"

#include <fmt/format.h>

#include <algorithm>

#include "assistant/skills/recipe_store.h"
#include "assistant/tools/browser/core/report.h"
#include "assistant/tools/browser/recipes/making/building.h"
#include "base/text.h"

namespace tools {
namespace {

using text::Quote;

std::string choiceToMake(const RecipeRun& run, const ReplayOutcome& outcome) {
    const auto& step = run.Steps[outcome.At];
    return fmt::format(
               "Step {} is a choice for you: {}{}.\n{}\n"
               R"(Your next call: browser_run_recipe {{"name": {}, "resume": true, "choice": [{{"mark": N}}{}]}})"
               " — it presses your pick, in order, and runs the rest of the recipe to the hand-over. Do not do "
               "the rest by hand: the recipe does it at the browser's speed.",
               outcome.At + 1, step.Ask, step.Options.empty() ? "" : " (recorded: " + step.Options + ")",
               outcome.PageText, Quote(run.Recipe.Name),
               step.Options.contains("; then ") ? R"(, {"name": "…", "near": "…"})" : "") +
           (step.Options.empty() ? " Leave choice out when nothing is to be pressed." : "");
}

std::string deedToDo(const RecipeRun& run, const ReplayOutcome& outcome, const std::string& resume) {
    const auto& step = run.Steps[outcome.At];
    const bool types = step.Deed == "type";
    return fmt::format(
        "Step {} is for you to do: {}.\n{}\nDo it now{}. Only then {} runs the rest from step {}.",
        outcome.At + 1, step.Ask, outcome.PageText, types ? ", with browser_type and that field's mark" : "",
        resume, outcome.At + 2);
}

std::string whatNext(const RecipeRun& run, const ReplayOutcome& outcome) {
    const auto number = outcome.At + 1;
    const auto resume =
        fmt::format(R"(browser_run_recipe {{"name": {}, "resume": true}})", Quote(run.Recipe.Name));
    switch (outcome.Stop) {
    case ReplayStop::End:
        return fmt::format("It reached the end ({} steps in {}).\n{}", run.Steps.size(),
                           RoughDuration(run.Elapsed), outcome.PageText);
    case ReplayStop::Decide:
        return run.Steps[outcome.At].Deed.empty() ? choiceToMake(run, outcome) : deedToDo(run, outcome, resume);
    case ReplayStop::Person:
        return fmt::format("The person took the tab before step {}; {} continues once they hand it back.",
                           number, resume);
    case ReplayStop::Dialog:
        return fmt::format(
            "The page is showing a {}. Answer it with browser_dialog; then {} {}.", outcome.Reason, resume,
            outcome.At < run.Steps.size() ? fmt::format("goes on with step {}", number) : "finishes the run");
    case ReplayStop::Refused:
        return fmt::format(
            "Stopped at step {}: {}\n{}\nThat step is the person's: hand the page over with browser_ask_user. "
            "Once they hand it back, {} goes on behind it.",
            number, outcome.Reason, outcome.PageText, resume);
    case ReplayStop::HandOver: {
        const auto& title = run.Steps[outcome.At].Title;
        return fmt::format(
            "It reached the payment page ({}) in {}: the person's part. Hand it over now with "
            "browser_ask_user (title {}; in reason, the flight, date and price you chose) — no read or "
            "screenshot of it first. When they hand back after paying, finish with browser_finish_booking.",
            outcome.Reason, RoughDuration(run.Elapsed), Quote(title.empty() ? HandOverTitle : title));
    }
    case ReplayStop::Check:
        if (run.Steps[outcome.At].Action == "wait") break;
        return fmt::format(
            "Step {0} ({1}) was done, but {2}.\n{3}\nDon't do it again, unless the page shows that nothing "
            "came of "
            "it: it may only be slow. Wait for what it leads to, or do what the page needs besides; then {4} "
            "runs the rest from step {5}. What is done by hand, by you or by the person, is not added to the "
            "recipe.",
            number, run.Steps[outcome.At].Words(), outcome.Reason, outcome.PageText, resume, number + 1);
    case ReplayStop::Deviation:
        break;
    }
    return fmt::format(
        "Stopped at step {0} ({1}): {2}\n{3}\nDo that step yourself (or what the page needs instead), then {4} "
        "runs the rest from step {5} (from={0} runs step {0} again). What is done by hand, by you or by the "
        "person, is not added to the recipe.",
        number, run.Steps[outcome.At].Words(), outcome.Reason, outcome.PageText, resume, number + 1);
}

}  // namespace

void RecipeRun::Take(const ReplayOutcome& outcome) {
    Deviated.insert(Deviated.end(), outcome.Healed.begin(), outcome.Healed.end());
    for (const auto& [index, step] : outcome.Fixed) Fixed[index] = step;
    if (outcome.Stop == ReplayStop::Deviation || outcome.Stop == ReplayStop::Check)
        Deviated.push_back(fmt::format("step {}: {}", outcome.At + 1, outcome.Reason));
    Stop = outcome.Stop;
    Resumed = false;
    Next = outcome.At;
}

std::string RecipeRun::UpdateRecipe() {
    const bool over = Stop == ReplayStop::End || Stop == ReplayStop::HandOver;
    if (!over || Deviated.empty() || Saved) return "";
    const auto wentOff = fmt::format("This run went off the recording ({})", text::Join(Deviated, "; "));
    if (Fixed.empty())
        return wentOff +
               "; the recipe was left as it was, since what was done by hand may be a one-off. If the site "
               "changed for good, save it again with browser_save_recipe.";

    auto repaired = Recipe;
    for (const auto& [index, step] : Fixed) repaired.Steps[index] = step;
    const auto saved = assistant::SaveRecipe(std::move(repaired));
    if (!saved) return "The recipe could not be updated with what this run did: " + saved.error().Text();
    Saved = true;
    return fmt::format("{}, so the recipe was saved again as it went: version {} (the previous is kept at {}).",
                       wentOff, saved->Version, saved->Previous);
}

std::string RecipeRun::Report(const ReplayOutcome& outcome, const std::vector<std::string>& pressed,
                              browser::Duration took) const {
    auto out = fmt::format("Recipe {} (v{})", Quote(Recipe.Name), Recipe.Version);
    if (!pressed.empty()) out += fmt::format(": pressed your choice ({}), then", text::Join(pressed, ", "));
    if (outcome.Ran.empty())
        out += fmt::format(" ran no steps (at step {} of {}).\n", std::min(outcome.At + 1, Steps.size()),
                           Steps.size());
    else
        out += fmt::format(" ran steps {}–{} of {} in {}:\n{}\n", outcome.Start + 1,
                           outcome.Start + outcome.Ran.size(), Steps.size(), RoughDuration(took),
                           text::Join(outcome.Ran, "\n"));
    for (const auto& note : outcome.Healed) out += "Healed: " + note + "\n";
    return out + whatNext(*this, outcome);
}

}  // namespace tools
