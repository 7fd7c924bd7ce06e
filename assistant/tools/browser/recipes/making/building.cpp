#include "assistant/tools/browser/recipes/making/building.h"

#include <fmt/format.h>

#include <algorithm>
#include <set>

#include "assistant/tools/browser/core/cycle.h"
#include "assistant/tools/browser/recipes/making/fields.h"
#include "assistant/tools/browser/recipes/making/folding.h"
#include "assistant/tools/browser/recipes/making/inference.h"
#include "assistant/tools/browser/recipes/making/patterns.h"
#include "assistant/tools/browser/recipes/making/short_values.h"
#include "assistant/tools/browser/recipes/making/templates.h"
#include "base/text.h"

namespace tools {
namespace {

using assistant::Recipe;
using assistant::RecipeParam;
using assistant::RecipeSite;
using assistant::RecipeStep;
using pattern::In;
using entries = std::vector<RecordedStep>;
using notes = std::vector<std::string>;

// Closes a cover without consenting to more than is needed.
const re2::LazyRE2 closesCover{
    R"((?i)^\W*(close( banner| panel| dialog)?|no,? thanks|not now|maybe later|dismiss|skip for now|×|✕|x|)"
    R"(accept essential( only)?|reject non-essential|essential only|necessary only)\W*$)"};

bool presses(const RecordedStep& step) { return step.Action == "click" || step.Action == "press"; }
bool types(const RecordedStep& step) { return step.Action == "type"; }

RecordedStep opening(const std::string& address) {
    return {.Action = "open", .Text = address, .After = address};
}

// What was done since the message for which those values were given, or else since the one for which the site
// was opened last. The errands before it would be done again.
entries errandOf(const entries& log, const std::string& site, RecipeParamValues values) {
    const auto holds = [&](auto first, const RecipeParamValue& value) {
        return std::any_of(first, log.end(), [&](const RecordedStep& step) {
            return ContainsFold(text::Join({step.Text, step.Choose, step.Name, step.Context}, "\n"),
                                value.Value);
        });
    };
    const auto opensSite = [&](const RecordedStep& step) {
        return step.Action == "open" && RecipeSite(step.After) == site;
    };
    std::erase_if(values, [&](const auto& value) { return !holds(log.begin(), value); });
    for (auto first = log.end(); first != log.begin();) {
        const auto asked = std::prev(first)->Asked;
        while (first != log.begin() && std::prev(first)->Asked == asked) first--;
        const auto isIn = [&](const auto& value) { return holds(first, value); };
        if (values.empty() ? std::any_of(first, log.end(), opensSite) : std::ranges::all_of(values, isIn))
            return {first, log.end()};
    }
    return log;
}

// What was done on that site, behind the opening of its first page. One that was only looked at before is none.
base::Result<entries> pathOn(const std::string& site, const entries& errand, notes& notes) {
    entries path;
    std::set<std::string> others;
    bool away = true;
    for (const auto& step : errand) {
        const bool opens = step.Action == "open", wasAway = away;
        const auto& place = opens || step.Before.empty() ? step.After : step.Before;
        if (opens || away) away = RecipeSite(place) != site;
        if (away && !opens) others.insert(RecipeSite(place));
        if (away) continue;
        if (opens && path.size() == 1) path.clear();
        if (!opens && wasAway) path.push_back(opening(place));
        path.push_back(step);
    }
    if (path.empty()) return base::Error("nothing was done on " + site);
    for (const auto& other : others) notes.push_back("left out what was done on " + other);

    // A page that came after the press had been noted shows only in the next entry.
    for (std::size_t i = 0; i + 1 < path.size(); i++) {
        auto& step = path[i];
        const auto& arrived = path[i + 1].Before;
        if (presses(step) && SameAddress(step.After, step.Before) && !arrived.empty() &&
            !SameAddress(arrived, step.Before))
            step.After = arrived;
    }
    return path;
}

// For the person, where the page asks for a password or, on a page before that, who they are.
RecipeStep signInStop(std::span<const RecordedStep> signIn) {
    RecipeStep stop{.Action = "decide", .Optional = true, .Ask = "sign in and hand back", .Deed = "sign in"};
    auto field = std::ranges::find_if(signIn, types);
    while (field != signIn.end() && std::next(field) != signIn.end() && types(*std::next(field))) field++;
    if (field != signIn.end() && field->Kind != "password") {
        stop.Role = field->Role;
        stop.Name = StableName(field->Name, {}, NameOf::Field);
    }
    return stop;
}

// Each becomes one stop. Who is signed in passes it over, and has come to the page behind it at once.
void foldSignIns(entries& path) {
    const auto isPart = [](const RecordedStep& step) {
        const bool signsIn = step.Means == StepMeaning::SignsIn || step.Kind == "password";
        return signsIn && step.Action != "open" && !step.Template;
    };
    for (auto at = path.begin(); (at = std::find_if(at, path.end(), isPart)) != path.end(); at++) {
        const auto next = std::find_if_not(at, path.end(), isPart);
        const auto behind = next == path.end() ? std::prev(next)->After : next->Before;
        const bool wasOpened = presses(*at);  // by a press of its own
        const RecordedStep stop{.Action = "decide",
                                .Before = behind,
                                .After = behind,
                                .Template = signInStop({at, next}),
                                .Decision = true};
        at = path.insert(path.erase(at, next), stop);

        auto before = std::prev(at);
        while (In(before->Name, pattern::DismissPress)) before--;
        if (presses(*before) && !wasOpened) {
            const auto again = std::next(at);
            if (again != path.end() && again->Name == before->Name && again->Context == before->Context)
                path.erase(again);
            before->After = before->Before;  // where it leads is up to who is signed in
        } else if (before->Action == "open" && !SameAddress(before->After, behind)) {
            *before = opening(behind);
        } else if (wasOpened && !SameAddress(before->After, behind)) {
            at = std::next(path.insert(at, opening(behind)));
        }
    }
}

// Whether it orders for money. What came after that would be told as done, and nothing would be ordered.
bool cutBehindOrder(entries& path, notes& notes) {
    const auto order = std::ranges::find_if(
        path, [](const RecordedStep& step) { return step.Means == StepMeaning::Pays && !types(step); });
    if (order == path.end()) return false;
    if (order + 1 != path.end()) notes.push_back("left out what was done after the order");
    path.erase(order + 1, path.end());
    return true;
}

// The page with the payment may ask first where the goods go to. Nothing after a press there is kept: it may
// have ordered.
entries pathToPayment(const entries& path, notes& notes) {
    auto step = std::find_if(path.begin() + 1, path.end(), [](const RecordedStep& step) {
        return In(PathOf(step.Before), pattern::PaymentPage);
    });
    entries kept(path.begin(), step);
    std::vector<std::string> details;
    for (; step != path.end() && (types(*step) || step->Action == "decide"); step++) {
        if (types(*step) && step->Means != StepMeaning::Details) continue;
        if (types(*step)) details.push_back(text::Quote(step->Name));
        kept.push_back(*step);
    }
    if (kept.size() < path.size())
        notes.push_back("left out what was done on the payment page" +
                        (details.empty() ? "" : ", but for " + text::Join(details, ", ")));
    return kept;
}

bool pays(const RecordedStep& step) {
    const bool presses = step.Action == "click" || step.Action == "check";
    return step.Means == StepMeaning::Pays || (presses && In(step.Name, assistant::PayingPressPattern()));
}

bool takesSecret(const RecordedStep& step) {
    const bool presses = step.Action == "click" || step.Action == "check";
    return !step.Kind.empty() || (types(step) && pays(step)) ||
           (!presses && In(step.Name, assistant::SecretFieldPattern()));
}

entries withoutThePersons(const entries& path, notes& notes) {
    entries kept;
    for (const auto& step : pathToPayment(path, notes)) {
        if (step.Action == "answer")
            notes.push_back(
                fmt::format("the page asked {} and was answered {}: a run stops there for the answer",
                            text::Quote(step.Name), step.Text));
        else if (takesSecret(step))
            notes.push_back(fmt::format("left out a step on {} {} ({}): only the person enters that", step.Role,
                                        text::Quote(step.Name), step.Kind.empty() ? "secret" : step.Kind));
        else if (pays(step))
            notes.push_back(
                fmt::format("left out the press of {}: paying is the person's", text::Quote(step.Name)));
        else
            kept.push_back(step);
    }
    return kept;
}

RecipeParamValues valuesOf(const entries& path, const RecipeParamValues& given, notes& notes) {
    auto values = given.empty() ? InferParams(path) : given;
    AddPersonalParams(path, values);
    std::vector<std::string> named;
    for (const auto& value : std::span(values).subspan(given.size())) named.push_back(value.Name);
    if (!named.empty()) notes.push_back("params named after their fields: " + text::Join(named, ", "));
    return values;
}

RecipeParam declare(const RecipeParamValue& value) {
    RecipeParam param{.Name = value.Name,
                      .About = value.About,
                      .Personal = value.Personal || IsPersonalParam(value.Name, value.Value)};
    if (LooksLikeDate(value.Value))
        param.Kind = "date";
    else if (!param.Personal)
        param.Example = value.Value;
    else if (param.Personal && param.About.empty() && value.Value.size() >= 4 && text::IsDigits(value.Value))
        param.About = fmt::format("{} digits", value.Value.size());
    return param;
}

void addSteps(const entries& folded, const RecipeParamValues& params, bool endsAtPayment, Recipe& recipe) {
    auto& steps = recipe.Steps;
    std::set<std::string> dismiss;
    for (const auto& entry : folded) {
        const bool deciding = !steps.empty() && steps.back().Action == "decide";
        if (const auto& known = entry.Template) {
            // All that was done at one stop is that stop.
            const bool isSame = deciding && steps.back().Words() == known->Words();
            if (!entry.Decision || !isSame) steps.push_back(*known);
            continue;
        }
        auto step = TemplateStep(params, entry);
        if (deciding && !step.Options.empty() && !steps.back().Options.empty()) {
            steps.back().Options += "; then " + step.Options;
            continue;
        }
        if (step.Optional && step.Action == "click" && In(step.Name, closesCover)) dismiss.insert(step.Name);
        if (step.Action != "decide" && entry.Navigated() && (&entry != &folded.back() || endsAtPayment)) {
            if (auto part = AddressCheck(entry.Before, entry.After, params); !part.empty())
                step.Expect = assistant::RecipeCheck{.URL = std::move(part)};
        }
        steps.push_back(std::move(step));
    }
    recipe.Dismiss.assign(dismiss.begin(), dismiss.end());
}

// Picked from what the site offers wherever it is used: what was picked this time will do as a default. But a
// figure is that of one row, and the next run is for another.
bool isOnlyChosen(const RecipeParam& param, const std::vector<RecipeStep>& steps) {
    const bool isOneOfMany = param.Example.find_first_of("0123456789") != std::string::npos;
    return std::ranges::all_of(steps, [&](const RecipeStep& step) {
        const auto texts = text::Join({step.Name, step.Text, step.Choose, step.Near, step.Ask}, " ");
        re2::StringPiece rest(texts);
        for (std::string name; RE2::FindAndConsume(&rest, assistant::PlaceholderPattern(), &name);)
            if (name == param.Name)
                return (step.Near.contains("{{" + name + "}}") && !isOneOfMany) ||
                       step.Role.starts_with("select") || step.Role == "radio";
        return true;
    });
}

base::Result<> leaveOut(const std::vector<int>& numbers, std::vector<RecipeStep>& steps) {
    const std::set<int, std::greater<>> all(numbers.begin(), numbers.end());
    for (const int number : all) {
        if (number == LeaveOutNone) continue;
        if (number < 2 || number > std::ssize(steps))
            return base::Error(
                fmt::format("step {} can't be left out: give numbers from 2 to {}", number, steps.size()));
        steps.erase(steps.begin() + number - 1);
    }
    // The page of an errand that was left out.
    if (steps.size() > 1 && steps[1].Action == "open") steps.erase(steps.begin());
    return {};
}

// Whether its last press was made before: for an attempt that the site refused, or for another errand. A run
// would send both.
bool endsTwice(const std::vector<RecipeStep>& steps) {
    const auto isPress = [](const RecipeStep& step) {
        return !step.Optional && (step.Action == "click" || step.Action == "press");
    };
    const auto last = std::find_if(steps.rbegin(), steps.rend(), isPress);
    if (last == steps.rend() || steps.back().Action == "handover") return false;  // the person looks first
    return std::any_of(std::next(last), steps.rend(), [&](const RecipeStep& step) {
        return isPress(step) && step.Role == last->Role && step.Name == last->Name && step.Text == last->Text;
    });
}

bool wasUsed(const RecipeParamValue& param, const entries& log) {
    const auto isIt = [&](std::string_view text) { return text::EqualFold(text::Trim(text), param.Value); };
    return std::ranges::any_of(
        log, [&](const RecordedStep& step) { return isIt(step.Text) || isIt(step.Choose) || isIt(step.Name); });
}

void addParams(const RecipeParamValues& values, const entries& log, Recipe& recipe, notes& notes) {
    for (const auto& value : values) {
        auto& param = recipe.Params.emplace_back(declare(value));
        if (isOnlyChosen(param, recipe.Steps)) param.Default = param.Example;
    }
    const auto used = recipe.UsedParams();
    std::erase_if(recipe.Params, [&](const RecipeParam& param) {
        if (std::ranges::count(used, param.Name) > 0) return false;
        const auto value = std::ranges::find(values, param.Name, &RecipeParamValue::Name);
        notes.push_back(fmt::format(
            "param {} was {}, so it is not part of the recipe", param.Name,
            wasUsed(*value, log) ? "used only in what was left out" : "not typed or chosen anywhere"));
        return true;
    });
}

}  // namespace

std::string NewestSite(const std::vector<RecordedStep>& log) {
    for (auto step = log.rbegin(); step != log.rend(); step++)
        if (const auto& address = step->After.empty() ? step->Before : step->After; !address.empty())
            return RecipeSite(address);
    return "";
}

std::string NumberedSteps(const Recipe& recipe) {
    std::string lines;
    for (std::size_t i = 0; i < recipe.Steps.size(); i++)
        lines += fmt::format("\n{}. {}", i + 1, recipe.Steps[i].Words());
    return lines;
}

base::Result<BuiltRecipe> BuildRecipe(const std::vector<RecordedStep>& log, const RecipeRequest& request,
                                      const PathReader& read) {
    if (log.empty()) return base::Error("this task has done nothing in the browser to record");
    BuiltRecipe built{{.Name = request.Name, .Title = request.Title, .Site = NewestSite(log), .Version = 0}};
    auto& [recipe, notes] = built;
    if (recipe.Site.empty()) return base::Error("the task's browser has no page to record");

    auto errand = TRY(pathOn(recipe.Site, errandOf(log, recipe.Site, request.Params), notes));
    const auto meanings = TRY(read(errand));
    for (std::size_t i = 0; i < errand.size(); i++) errand[i].Means = meanings[i];
    const bool endsAtPayment = cutBehindOrder(errand, notes) || request.EndsAtPayment;
    foldSignIns(errand);
    const auto path = withoutThePersons(errand, notes);
    const auto values = valuesOf(path, request.Params, notes);
    auto params = LongestFirst(values);
    const auto folded = MergeRecorded(path, params);
    // Those that were made of the fields are named after them, or stay as they were.
    if (const auto placed = PlaceShortValues(folded, params); !request.Params.empty()) TRY(placed);
    addSteps(folded, params, endsAtPayment, recipe);
    while (!recipe.Steps.empty() && !recipe.Steps.back().Options.empty()) {
        recipe.Steps.pop_back();
        notes.push_back("the last choice was left out: a recipe ends with what it can do itself");
    }
    if (endsAtPayment)
        recipe.Steps.push_back(
            {.Action = "handover",
             .Text = "Check the details, choose how to pay and pay; hand back when you are done.",
             .Title = HandOverTitle});
    const auto numbered = NumberedSteps(recipe);
    TRY(leaveOut(request.LeaveOut, recipe.Steps));
    if (endsTwice(recipe.Steps) && std::ranges::count(request.LeaveOut, LeaveOutNone) == 0)
        return base::Error(fmt::format(
            "no recipe was saved: its last press stands in it more than once, and a run would repeat them all. "
            "Its steps:{}\nCall again with leave_out: the numbers of those that belong to an attempt that the "
            "page refused, or to another errand. Only if all must be repeated, give [{}].",
            numbered, LeaveOutNone));
    addParams(values, log, recipe, notes);
    return built;
}

}  // namespace tools
