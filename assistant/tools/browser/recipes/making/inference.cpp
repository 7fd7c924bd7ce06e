/*
 * Works out a recipe's parameters from recorded steps, in two passes that both fold the log first.
 * One takes a name and a value from filled or chosen fields and joins equal values. The other
 * starts from a list of known parameters, marks those that hold a person's details and adds the
 * details that would otherwise stay as plain text. In both, freeName keeps new names apart, and
 * Twin records which of several like fields a value came from.
 */
#include "assistant/tools/browser/recipes/making/inference.h"

#include <fmt/format.h>

#include <algorithm>

#include "assistant/tools/browser/core/cycle.h"
#include "assistant/tools/browser/recipes/making/fields.h"
#include "assistant/tools/browser/recipes/making/folding.h"
#include "assistant/tools/browser/recipes/making/patterns.h"
#include "assistant/tools/browser/recipes/making/templates.h"
#include "base/text.h"

namespace tools {
namespace {

using pattern::In;

const re2::LazyRE2 genderOrTitle{R"((?i)^\W*(male|female|mr|mrs|ms|miss|mstr|master|mx)\W*$)"};
const re2::LazyRE2 leadingWord{R"(^\s*([A-Za-z][A-Za-z+-]{2,20})\b)"};
const re2::LazyRE2 letterOrDigit{R"([\pL\pN])"};

constexpr std::string_view entryRoles[] = {"option",   "listitem", "menuitem",
                                           "treeitem", "combobox", "gridcell"};

// "Jaipur" of "Jaipur (JAI)".
std::string leadingValue(std::string_view text) {
    text = text::Trim(text);
    if (const auto aside = text.find_first_of("(,", 1); aside != text.npos)
        text = text::Trim(text.substr(0, aside));
    const auto words = text::Words(text);
    // Up to two words stay whole, as in "New Delhi"; of three or more just the first is kept.
    return std::string(words.size() < 3 ? text : words.front());
}

// With "date" and "date_2" taken the result is "date_3", since the old counter is cut before a new
// one is added.
std::string freeName(std::string name, const RecipeParamValues& params) {
    for (int counter = 2; std::ranges::count(params, name, &RecipeParamValue::Name) > 0; counter++)
        name = fmt::format("{}_{}", WithoutCounter(name), counter);
    return name;
}

bool choosesGenderOrTitle(const RecordedStep& step) {
    return step.Action == "click" && step.Role == "radio" && In(step.Name, genderOrTitle);
}

std::string genderOrTitleName(const RecordedStep& step) {
    // "female" contains "male", so one test covers both.
    return ContainsFold(step.Name, "male") ? "gender" : "title";
}

struct candidate {
    std::string Name, Value;
};

candidate candidateOf(const RecordedStep& step, const RecordedStep* next) {
    if (step.Action == "type") {
        // Typed "jai" with "Jaipur (JAI)" chosen gives "Jaipur"; a choice that does not begin with
        // the typed text leaves the typed text as the value.
        const bool completed =
            !step.Choose.empty() && text::Lower(step.Choose).starts_with(text::Lower(text::Trim(step.Text)));
        return {ParamNameFor(step.Field, step.Name), completed ? leadingValue(step.Choose) : step.Text};
    }
    if (step.Action != "click") return {};
    if (step.Role == "radio" && IsWordish(step.Field)) return {ParamNameFor(step.Field, ""), step.Name};
    if (choosesGenderOrTitle(step)) return {genderOrTitleName(step), step.Name};

    // One of several fares, each of which begins with its name.
    if (std::string word; step.Same > 1 && !IsNextPress(step.Name) && In(step.Context, pattern::Price) &&
                          !In(step.Context, pattern::ClockTime) &&
                          RE2::PartialMatch(step.Context, *leadingWord, &word))
        return {ParamNameFor(ParamNameFor("", step.Name) + "_option", ""), word};

    // The opener gives the name, and the entry pressed after it the value. An entry that led to
    // another page does not count.
    const bool picked =
        next && next->Action == "click" && text::IsOneOf(next->Role, entryRoles) && !next->Navigated();
    if (picked && IsOpenerRole(step.Role) && !In(step.Name, pattern::DismissPress))
        return {ParamNameFor(step.Field, step.Name), leadingValue(next->Name)};
    return {};
}

bool keepsText(const assistant::RecipeStep& step) {
    auto typed = step.Text + step.Choose;
    // With the placeholders out, a letter or digit that is left means that some text is still
    // literal; punctuation between placeholders does not count.
    RE2::GlobalReplace(&typed, assistant::PlaceholderPattern(), "");
    return In(typed, letterOrDigit);
}

// Whether the field has a parameter of that value.
bool markPersonal(const RecordedStep& field, std::string_view value, RecipeParamValues& params) {
    const auto* found = ParamFor(field, value, params);
    // ParamFor may fall back on the value alone and return a twin's parameter, which must not be
    // marked for this field.
    if (!found || IsTwins(*found, field)) return false;
    auto& own = params[found - params.data()];
    own.Personal = true;
    own.Twin = TwinOf(field);
    return true;
}

}  // namespace

RecipeParamValues InferParams(const std::vector<RecordedStep>& log) {
    // With no parameters given, folding cannot turn calendar presses into a date, but typing and
    // its suggestion already become one step.
    const auto steps = MergeRecorded(log, {});
    RecipeParamValues params;
    for (std::size_t i = 0; i < steps.size(); i++) {
        const auto& step = steps[i];
        if (step.Template || !step.Kind.empty()) continue;
        const auto found = candidateOf(step, i + 1 < steps.size() ? &steps[i + 1] : nullptr);
        const std::string value(text::Trim(found.Value));
        // The same long value in two fields gives one parameter, but twins get one each, as does a
        // short value whose field has another name.
        const auto hasValue = [&](const RecipeParamValue& param) {
            return text::EqualFold(param.Value, value) && !IsTwins(param, step) &&
                   (!IsShort(value) || IsNamedAfter(param.Name, step));
        };
        if (value.empty() || found.Name.empty() || std::ranges::any_of(params, hasValue)) continue;
        // The standard name may hide whose it is: "date" of "date_of_birth".
        params.push_back({.Name = freeName(StandardName(found.Name), params),
                          .Value = value,
                          .Personal = step.Action == "type" && IsPersonalField(step),
                          .Twin = TwinOf(step)});
    }
    return params;
}

void AddPersonalParams(const std::vector<RecordedStep>& log, RecipeParamValues& params) {
    // The loop walks folded copies, so params may grow inside it, but the folding knew only the
    // parameters from before.
    for (const auto& step : MergeRecorded(log, LongestFirst(params))) {
        // A run's step stays as it is, but what was typed in it is as private as it was.
        if (step.Template && step.Action == "type" && IsPersonalField(step))
            markPersonal(step, step.Text, params);
        if (step.Template) continue;
        if (choosesGenderOrTitle(step) && !markPersonal(step, step.Name, params))
            params.push_back({.Name = freeName(genderOrTitleName(step), params),
                              .Value = step.Name,
                              .Personal = true,
                              .Twin = TwinOf(step)});
        if (step.Action != "type" || !IsPersonalField(step)) continue;
        // A second "Last name" with the same surname finds only the first one's parameter: both
        // halves are false, so it gets its own, such as "last_name_2". Where no parameter has that
        // value the step counts as known, and it is keepsText that finds the literal text and lets
        // it through to be added.
        const bool isKnown = markPersonal(step, step.Text, params) || !ParamEqualTo(step.Text, params);
        if (isKnown && !keepsText(TemplateStep(LongestFirst(params), step))) continue;
        // Its own name, not the standard one: a run would take any stray date for the date of birth.
        auto name = ParamNameFor(step.Field, step.Name);
        if (name.empty()) name = In(step.Text, pattern::Email) ? "email" : "number";
        params.push_back({.Name = freeName(name, params),
                          .Value = std::string(text::Trim(step.Choose.empty() ? step.Text : step.Choose)),
                          .Personal = true,
                          .Twin = TwinOf(step)});
    }
}

}  // namespace tools
