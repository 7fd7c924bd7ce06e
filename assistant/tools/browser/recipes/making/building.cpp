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

const re2::LazyRE2 accountField{R"((?i)\b(e-?mail|user|user ?name|login|phone|account)\b)"};
// Who gets the goods, and where.
const re2::LazyRE2 addressField{
    R"((?i)^\W*name\W*$|\b((first|last|middle|full|given|family) ?name|surname|e-?mail|(tele)?phone|mobile|address|)"
    R"(street|house|flat|apartment|floor|town|city|village|district|county|state|province|region|country|)"
    R"(post ?code|postal|zip)\b)"};
const re2::LazyRE2 payersField{R"((?i)billing|\bcard)"};

// What was done since the message for which those values were given. The errands before it would be done again.
entries errandOf(const entries& log, const RecipeParamValues& values) {
    const auto holds = [&](auto first, const RecipeParamValue& value) {
        return std::any_of(first, log.end(), [&](const RecordedStep& step) {
            return ContainsFold(text::Join({step.Text, step.Choose, step.Name, step.Context}, "\n"),
                                value.Value);
        });
    };
    for (auto first = log.end(); !values.empty() && first != log.begin();) {
        const auto asked = std::prev(first)->Asked;
        while (first != log.begin() && std::prev(first)->Asked == asked) first--;
        if (std::ranges::all_of(values, [&](const auto& value) { return holds(first, value); }))
            return {first, log.end()};
    }
    return log;
}

// From where the path on that site began, with the opening of its first page.
base::Result<entries> pathOn(const std::string& site, const entries& log) {
    const auto opens = [&](const RecordedStep& step) {
        return step.Action == "open" && RecipeSite(step.After) == site;
    };
    const auto touches = [&](const RecordedStep& step) {
        return RecipeSite(step.Before) == site || RecipeSite(step.After) == site;
    };
    const auto opened = std::find_if(log.rbegin(), log.rend(), opens);
    entries path(opened == log.rend() ? std::ranges::find_if(log, touches) : opened.base() - 1, log.end());
    if (path.empty()) return base::Error("nothing was done on " + site);

    // A page that came after the press had been noted shows only in the next entry.
    for (std::size_t i = 0; i + 1 < path.size(); i++) {
        auto& step = path[i];
        const auto& arrived = path[i + 1].Before;
        if ((step.Action == "click" || step.Action == "press") && SameAddress(step.After, step.Before) &&
            !arrived.empty() && !SameAddress(arrived, step.Before))
            step.After = arrived;
    }
    if (const auto first = path.front(); first.Action != "open")
        path.insert(path.begin(), {.Action = "open", .Text = first.Before, .After = first.Before});
    return path;
}

// Who is signed in already is not asked again: the recipe goes on from the page behind the one with the
// password.
void leaveOutSignIns(entries& path, notes& notes) {
    const auto asks = [](const RecordedStep& step) { return step.Kind == "password"; };
    const auto presses = [](const RecordedStep& step) {
        return step.Action == "click" || step.Action == "press";
    };
    const auto opensSignIn = [](const RecordedStep& step) { return In(step.Name, pattern::SignInPress); };
    // Many sign-ins ask for it first, in a form or on a page of its own.
    const auto asksWho = [](const RecordedStep& step) {
        return step.Action == "type" && In(step.Name, accountField);
    };
    std::size_t from = 0;
    for (auto secret = path.begin();
         (secret = std::find_if(path.begin() + from, path.end(), asks)) != path.end();) {
        const auto page = secret->Before;
        const auto isThere = [&](const RecordedStep& step) {
            return step.Action != "open" && SameAddress(step.Before, page);
        };
        auto first = secret, next = secret;
        while (next != path.end() && isThere(*next) && !(next > secret && presses(*std::prev(next)))) next++;
        const auto behind = next == path.end() ? std::prev(next)->After : next->Before;
        while (first != path.begin() && isThere(*std::prev(first))) first--;
        // A page that only asks for it stands for nothing else. On another one, what was done before belongs to
        // the errand, up to the press that opened the sign-in.
        const bool isDialog = SameAddress(behind, page);
        const auto behindLast = [&](const auto& is) {
            return std::find_if(std::reverse_iterator(secret), std::reverse_iterator(first), is).base();
        };
        if (isDialog) first = behindLast(opensSignIn) != first ? behindLast(opensSignIn) : behindLast(presses);
        // Who registers says more than that. But one field alone may be "Benutzername".
        const auto isTyped = [&](const RecordedStep& step) { return step.Action == "type" && !asks(step); };
        const auto asksMore = [&](const RecordedStep& step) { return isTyped(step) && !asksWho(step); };
        if (std::count_if(first, next, isTyped) > 1 && std::any_of(first, next, asksMore)) {
            from = secret - path.begin() + 1;
            continue;
        }
        if (first - path.begin() > 2 && first[-3].Action != "type" && asksWho(first[-2]) &&
            (first[-1].Action == "press" || IsNextPress(first[-1].Name) || opensSignIn(first[-1])))
            first -= 2;
        const auto entrance = first->Before;
        notes.push_back(
            "left out the sign-in: a run begins behind it, and stops where the person isn't signed in");
        const auto leadsThere = [&](const RecordedStep& step) {
            return opensSignIn(step) || (step.Action == "open" && !isDialog);
        };
        const bool goesOn = next != path.end();
        while (goesOn && first != path.begin() && leadsThere(*std::prev(first))) first--;
        const auto at = path.erase(first, next);
        if (!goesOn) continue;
        const bool isLed = at != path.begin() && SameAddress(std::prev(at)->After, entrance);
        const auto pressed = std::find_if(at, path.end(), presses);
        // Who is signed in gets there at once. What led only to the sign-in may have been pressed again behind
        // it.
        if (isLed && presses(*std::prev(at)) && pressed != path.end() && pressed->Name == std::prev(at)->Name &&
            pressed->Context == std::prev(at)->Context && SameAddress(std::prev(at)->Before, behind))
            path.erase(std::prev(at));
        else if (isLed)
            std::prev(at)->After = behind;
        else
            path.insert(at, {.Action = "open", .Text = behind, .After = behind});
    }
}

// The page with the payment may ask first where the goods go to. Nothing after a press there is kept: it may
// have ordered.
entries pathToPayment(const entries& path, notes& notes) {
    auto step = std::find_if(path.begin() + 1, path.end(), [](const RecordedStep& step) {
        return In(PathOf(step.Before), pattern::PaymentPage);
    });
    entries kept(path.begin(), step);
    std::vector<std::string> address;
    for (; step != path.end() && step->Action == "type"; step++) {
        if (!In(step->Name, addressField) || In(step->Name, payersField)) continue;
        address.push_back(text::Quote(step->Name));
        kept.push_back(*step);
    }
    if (kept.size() < path.size())
        notes.push_back("left out what was done on the payment page" +
                        (address.empty() ? "" : ", but for " + text::Join(address, ", ")));
    return kept;
}

entries withoutThePersons(const entries& path, notes& notes) {
    entries kept;
    for (const auto& step : pathToPayment(path, notes)) {
        if (step.Action == "answer") {
            notes.push_back(
                fmt::format("the page asked {} and was answered {}: a run stops there for the answer",
                            text::Quote(step.Name), step.Text));
            continue;
        }
        const bool presses = step.Action == "click" || step.Action == "check";
        if (!step.Kind.empty() || (!presses && In(step.Name, assistant::SecretFieldPattern())))
            notes.push_back(fmt::format("left out a step on {} {} ({}): only the person enters that", step.Role,
                                        text::Quote(step.Name), step.Kind.empty() ? "secret" : step.Kind));
        else if (presses && In(step.Name, assistant::PayingPressPattern()))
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
    else if (!param.Personal && !value.Unvetted)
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
            if (!entry.Decision)
                steps.push_back(*known);
            else if (!deciding || steps.back().Ask != known->Ask)
                steps.push_back({.Action = "decide",
                                 .Expect = known->Expect,
                                 .Ask = known->Ask,
                                 .Options = known->Options});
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

// Picked from what the site offers wherever it is used: what was picked this time will do as a default.
bool isOnlyChosen(const RecipeParam& param, const std::vector<RecipeStep>& steps) {
    return std::ranges::all_of(steps, [&](const RecipeStep& step) {
        const auto texts = text::Join({step.Name, step.Text, step.Choose, step.Near, step.Ask}, " ");
        re2::StringPiece rest(texts);
        for (std::string name; RE2::FindAndConsume(&rest, assistant::PlaceholderPattern(), &name);)
            if (name == param.Name)
                return step.Near.contains("{{" + name + "}}") || step.Role.starts_with("select") ||
                       step.Role == "radio";
        return true;
    });
}

base::Result<> leaveOut(const std::vector<int>& numbers, std::vector<RecipeStep>& steps) {
    const std::set<int, std::greater<>> all(numbers.begin(), numbers.end());
    for (const int number : all) {
        if (number < 2 || number > std::ssize(steps))
            return base::Error(
                fmt::format("step {} can't be left out: give numbers from 2 to {}", number, steps.size()));
        steps.erase(steps.begin() + number - 1);
    }
    return {};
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

base::Result<BuiltRecipe> BuildRecipe(const std::vector<RecordedStep>& log, const RecipeRequest& request) {
    if (log.empty()) return base::Error("this task has done nothing in the browser to record");
    BuiltRecipe built{{.Name = request.Name, .Title = request.Title, .Site = NewestSite(log), .Version = 0}};
    auto& [recipe, notes] = built;
    if (recipe.Site.empty()) return base::Error("the task's browser has no page to record");

    const auto whole = errandOf(log, request.Params);
    auto errand = TRY(pathOn(recipe.Site, whole));
    for (std::size_t i = 0; i + 1 + errand.size() < whole.size(); i++)
        if (whole[i].Action == "open")
            notes.push_back("left out what was done at " + whole[i].After +
                            ": a recipe begins at the page opened last");
    leaveOutSignIns(errand, notes);
    const auto path = withoutThePersons(errand, notes);
    const auto values = valuesOf(path, request.Params, notes);
    auto params = LongestFirst(values);
    const auto folded = MergeRecorded(path, params);
    // Those that were made of the fields are named after them, or stay as they were.
    if (const auto placed = PlaceShortValues(folded, params); !request.Params.empty()) TRY(placed);
    addSteps(folded, params, request.EndsAtPayment, recipe);
    while (!recipe.Steps.empty() && !recipe.Steps.back().Options.empty()) {
        recipe.Steps.pop_back();
        notes.push_back("the last choice was left out: a recipe ends with what it can do itself");
    }
    if (request.EndsAtPayment)
        recipe.Steps.push_back(
            {.Action = "handover",
             .Text = "Check the details, choose how to pay and pay; hand back when you are done.",
             .Title = HandOverTitle});
    TRY(leaveOut(request.LeaveOut, recipe.Steps));
    addParams(values, log, recipe, notes);
    return built;
}

}  // namespace tools
