/*
 * Asks a model what the steps of a path are for. ReadPath writes them as numbered lines and turns
 * the reply into one meaning per step, in the same order. A RecipeReading keeps a recipe's steps
 * with their meanings; its Pays answers from them while the element still has the recorded name,
 * and otherwise may put the new element into the path and ask again.
 */
#include "assistant/tools/browser/recipes/making/meaning.h"

#include <fmt/format.h>
#include <re2/re2.h>

#include "assistant/tools/browser/recipes/making/texts.h"
#include "assistant/tools/browser/recipes/making/values.h"
#include "base/text_forms.h"

namespace tools {
namespace {

using text::Quote;

// The whole reply must have this form, as in "PAYS: 7 SIGN-IN: none DETAILS: 3, 4"; "none" holds
// no digits and so adds no step.
const re2::LazyRE2 answerForm{
    R"((?i)\s*PAYS:([\d, ]+|\s*none)\.?\s+SIGN-IN:([\d, ]+|\s*none)\.?\s+DETAILS:([\d, ]+|\s*none)\.?\s*)"};
const re2::LazyRE2 stepNumber{R"((\d+))"};

std::string deedOf(const RecordedStep& step) {
    const bool acts = step.Action != "wait" && step.Action != "decide" && step.Action != "handover";
    if (step.Template && !acts) return text::OneLine(step.Template->Words());
    const auto element = step.Role + " " + Quote(step.Name);
    const auto beside = step.Context.empty() ? "" : " beside " + Quote(step.Context);
    if (step.Action == "open") {
        const auto& address = step.Text.empty() ? step.After : step.Text;
        return "open " + assistant::RecipeSite(address) + PathOf(address);
    }
    if (step.Action == "click") return "press " + element + beside;
    if (step.Action == "check") return "tick " + element + beside;
    // The typed text stays out of the line; only the field is named.
    if (step.Action == "type") return "fill in " + element;
    if (step.Action == "press")
        return "press the keys " + step.Text + (step.Name.empty() ? "" : " in " + element);
    return step.Action + " " + Quote(step.Name);
}

std::string lineOf(const RecordedStep& step) {
    auto line = deedOf(step);
    if (step.Action != "open" && !step.Before.empty()) line += " on " + PathOf(step.Before);
    if (!step.After.empty() && !SameAddress(step.Before, step.After) && step.Action != "open")
        line += " -> " + PathOf(step.After);
    return line;
}

std::vector<RecordedStep> asRecorded(const std::vector<assistant::RecipeStep>& steps) {
    std::vector<RecordedStep> all;
    // Before stays empty, so lineOf names no page to start from. Template keeps the recipe's step,
    // whose words deedOf uses for waits, decisions and handovers.
    for (const auto& step : steps)
        all.push_back({.Action = step.Action,
                       .Role = step.Role,
                       .Name = step.Name,
                       .Context = step.Near,
                       .Text = step.Text,
                       .After = step.Expect ? step.Expect->URL : "",
                       .Template = step});
    return all;
}

}  // namespace

base::Result<std::vector<StepMeaning>> ReadPath(base::Context& ctx, const assistant::AskModel& ask,
                                                const std::vector<RecordedStep>& steps) {
    std::vector<std::string> lines;
    for (const auto& step : steps) lines.push_back(fmt::format("{}. {}", lines.size() + 1, lineOf(step)));
    const auto answer = ask(ctx, {.Task = texts::sort_steps,
                                  .Material = text::Join(lines, "\n"),
                                  .MostTokens = 40 + 4 * std::ssize(steps)});
    std::string numbers[3];
    // Asterisks are dropped first, so bold headings still match. A failed call and a reply of
    // another form give the same error.
    if (!answer ||
        !RE2::FullMatch(text::ReplaceAll(*answer, "*", ""), *answerForm, &numbers[0], &numbers[1], &numbers[2]))
        return ErrPathNotRead;

    std::vector<StepMeaning> meanings(steps.size());
    for (const auto meaning : {StepMeaning::Pays, StepMeaning::SignsIn, StepMeaning::Details}) {
        // Pays, SignsIn and Details must stay 1, 2 and 3, in the order of the reply's headings.
        re2::StringPiece rest(numbers[static_cast<int>(meaning) - 1]);
        for (std::size_t number = 0; RE2::FindAndConsume(&rest, *stepNumber, &number);) {
            // One number out of range rejects the whole reading, not just that number.
            if (number < 1 || number > steps.size()) return ErrPathNotRead;
            auto& its = meanings[number - 1];
            // The first heading wins: a step under both PAYS and DETAILS stays Pays.
            if (its == StepMeaning::Plain) its = meaning;
        }
    }
    return meanings;
}

base::Result<RecipeReading> RecipeReading::Of(base::Context& ctx, const assistant::AskModel& ask,
                                              const std::vector<assistant::RecipeStep>& steps) {
    RecipeReading reading;
    reading.steps = asRecorded(steps);
    reading.meanings = TRY(ReadPath(ctx, ask, reading.steps));
    return reading;
}

base::Result<bool> RecipeReading::Pays(base::Context& ctx, const assistant::AskModel& ask, std::size_t step,
                                       const std::string& action, const browser::Identity& element) const {
    const auto& own = steps[step];
    if (StableName(element.Name, {}) == StableName(own.Name, {})) return meanings[step] == StepMeaning::Pays;
    if (action == "type" || element.Role.starts_with("input/") || element.Role == "textarea") return false;
    auto now = steps;
    // Context, Text and Template are left out, so the line tells only of the new element, as a
    // press. The stored steps do not change, as now is a copy.
    now[step] = {.Action = "click", .Role = element.Role, .Name = element.Name, .After = own.After};
    // The whole path is read again for this one meaning; a failed reading is passed on as an
    // error, not as false.
    return TRY(ReadPath(ctx, ask, now))[step] == StepMeaning::Pays;
}

}  // namespace tools
