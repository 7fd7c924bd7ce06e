#include "assistant/tools/browser/recipes/making/inference.h"

#include <fmt/format.h>

#include <algorithm>

#include "assistant/tools/browser/core/cycle.h"
#include "assistant/tools/browser/recipes/making/folding.h"
#include "assistant/tools/browser/recipes/making/patterns.h"
#include "assistant/tools/browser/recipes/making/templates.h"
#include "base/text.h"

namespace tools {
namespace {

using pattern::In;

const re2::LazyRE2 personalName{
    R"((?i)(^|_)(first|last|middle|full|given|family|sur)?_?name$|)"
    R"(^(first|last|middle|given|family|surname)(_|$)|gender|sex|title|salutation|mobile|phone|email|mail|)"
    R"(birth|dob|age$|passport|address|pin_?code|zip|nationality|traveller|passenger|guest|contact)"};
const re2::LazyRE2 genderOrTitle{R"((?i)^\W*(male|female|mr|mrs|ms|miss|mstr|master|mx)\W*$)"};
const re2::LazyRE2 leadingWord{R"(^\s*([A-Za-z][A-Za-z+-]{2,20})\b)"};
const re2::LazyRE2 usableFieldName{"^[A-Za-z][A-Za-z_-]{1,23}$"};
const re2::LazyRE2 camelHump{"([a-z])([A-Z])"};
const re2::LazyRE2 labelWord{"([a-z0-9]+)"};
const re2::LazyRE2 notInKey{"[^a-z0-9_]+"};
const re2::LazyRE2 letterOrDigit{R"([\pL\pN])"};

constexpr std::string_view stopWords[] = {"and", "the", "of", "your",   "a",     "an",  "as",
                                          "on",  "in",  "s",  "please", "enter", "for", "with"};
constexpr std::string_view leadWords[] = {"from",      "to",     "origin",  "destination", "depart",
                                          "departure", "return", "checkin", "checkout"};
constexpr std::string_view entryRoles[] = {"option",   "listitem", "menuitem",
                                           "treeitem", "combobox", "gridcell"};

bool wordish(const std::string& field) {
    return In(field, usableFieldName) && !text::Lower(field).contains("input");
}

std::string withHumpsParted(std::string text, const std::string& by) {
    RE2::GlobalReplace(&text, *camelHump, "\\1" + by + "\\2");
    return text;
}

std::string paramNameFor(const std::string& field, const std::string& label) {
    if (wordish(field)) return RecipeParamKey(withHumpsParted(field, "_"));
    auto said = text::Lower(withHumpsParted(StableName(label, {}), " "));
    said = said.substr(0, said.find("…"));
    if (const auto aside = said.find_first_of("?:("); aside > 0) said = said.substr(0, aside);

    std::vector<std::string> kept;
    re2::StringPiece rest(said);
    for (std::string word; kept.size() < 3 && RE2::FindAndConsume(&rest, *labelWord, &word);) {
        if (kept.empty() && text::IsOneOf(word, leadWords)) return word;
        if (!text::IsOneOf(word, stopWords)) kept.push_back(word);
    }
    return RecipeParamKey(text::Join(kept, "_"));
}

std::string standardName(const std::string& name) {
    const auto kind = assistant::ParamKind(name);
    return kind.empty() ? name : kind;
}

// "Jaipur" of "Jaipur (JAI)".
std::string leadingValue(std::string_view text) {
    text = text::Trim(text);
    if (const auto aside = text.find_first_of("(,", 1); aside != text.npos)
        text = text::Trim(text.substr(0, aside));
    const auto words = text::Words(text);
    return std::string(words.size() < 3 ? text : words.front());
}

std::string_view withoutCounter(std::string_view name) {
    return name.substr(0, name.find_last_not_of("_0123456789") + 1);
}

std::string freeName(std::string name, const RecipeParamValues& params) {
    for (int counter = 2; std::ranges::count(params, name, &RecipeParamValue::Name) > 0; counter++)
        name = fmt::format("{}_{}", withoutCounter(name), counter);
    return name;
}

bool choosesGenderOrTitle(const RecordedStep& step) {
    return step.Action == "click" && step.Role == "radio" && In(step.Name, genderOrTitle);
}

std::string genderOrTitleName(const RecordedStep& step) {
    return ContainsFold(step.Name, "male") ? "gender" : "title";
}

struct candidate {
    std::string Name, Value;
};

candidate candidateOf(const RecordedStep& step, const RecordedStep* next) {
    if (step.Action == "type") {
        const bool completed =
            !step.Choose.empty() && text::Lower(step.Choose).starts_with(text::Lower(text::Trim(step.Text)));
        return {paramNameFor(step.Field, step.Name), completed ? leadingValue(step.Choose) : step.Text};
    }
    if (step.Action != "click") return {};
    if (step.Role == "radio" && wordish(step.Field)) return {paramNameFor(step.Field, ""), step.Name};
    if (choosesGenderOrTitle(step)) return {genderOrTitleName(step), step.Name};

    // One of several fares, each of which begins with its name.
    if (std::string word; step.Same > 1 && !IsNextPress(step.Name) && In(step.Context, pattern::Price) &&
                          !In(step.Context, pattern::ClockTime) &&
                          RE2::PartialMatch(step.Context, *leadingWord, &word))
        return {paramNameFor(paramNameFor("", step.Name) + "_option", ""), word};

    const bool picked =
        next && next->Action == "click" && text::IsOneOf(next->Role, entryRoles) && !next->Navigated();
    if (picked && IsOpenerRole(step.Role) && !In(step.Name, pattern::DismissPress))
        return {paramNameFor(step.Field, step.Name), leadingValue(next->Name)};
    return {};
}

bool keepsText(const assistant::RecipeStep& step) {
    auto typed = step.Text + step.Choose;
    RE2::GlobalReplace(&typed, assistant::PlaceholderPattern(), "");
    return In(typed, letterOrDigit);
}

// Whether there was a parameter of that value.
bool markPersonal(std::string_view value, RecipeParamValues& params) {
    const auto* found = ParamEqualTo(value, params);
    if (found) params[found - params.data()].Personal = true;
    return found != nullptr;
}

}  // namespace

RecipeParamValues InferParams(const std::vector<RecordedStep>& log) {
    const auto steps = MergeRecorded(log, {});
    RecipeParamValues params;
    for (std::size_t i = 0; i < steps.size(); i++) {
        const auto& step = steps[i];
        if (step.Template || !step.Kind.empty()) continue;
        const auto found = candidateOf(step, i + 1 < steps.size() ? &steps[i + 1] : nullptr);
        const std::string value(text::Trim(found.Value));
        const auto hasValue = [&](const RecipeParamValue& param) {
            return text::EqualFold(param.Value, value);
        };
        if (value.empty() || found.Name.empty() || std::ranges::any_of(params, hasValue)) continue;
        // The standard name may hide whose it is: "date" of "date_of_birth".
        params.push_back({.Name = freeName(standardName(found.Name), params),
                          .Value = value,
                          .Personal = step.Action == "type" && IsPersonalField(step)});
    }
    return params;
}

void AddPersonalParams(const std::vector<RecordedStep>& log, RecipeParamValues& params) {
    for (const auto& step : MergeRecorded(log, LongestFirst(params))) {
        if (step.Template) continue;
        if (choosesGenderOrTitle(step) && !markPersonal(step.Name, params))
            params.push_back({freeName(genderOrTitleName(step), params), step.Name, true});
        if (step.Action != "type" || !IsPersonalField(step)) continue;
        markPersonal(step.Text, params);
        if (!keepsText(TemplateStep(LongestFirst(params), step))) continue;
        // Its own name, not the standard one: a run would take any stray date for the date of birth.
        auto name = paramNameFor(step.Field, step.Name);
        if (name.empty()) name = In(step.Text, pattern::Email) ? "email" : "number";
        params.push_back({.Name = freeName(name, params),
                          .Value = std::string(text::Trim(step.Choose.empty() ? step.Text : step.Choose)),
                          .Personal = true});
    }
}

std::string RecipeParamKey(std::string_view text) {
    auto lower = text::Lower(text::Trim(text));
    RE2::GlobalReplace(&lower, *notInKey, "_");
    const auto key = text::TrimAny(lower, "_");
    return key.empty() || key.front() < 'a' ? "" : std::string(key);
}

bool IsNamedAfter(std::string_view paramName, const RecordedStep& field) {
    const auto stem = withoutCounter(paramName);
    for (const auto& name : {paramNameFor(field.Field, field.Name), paramNameFor("", field.Name)})
        if (stem == standardName(name) || ("_" + name + "_").contains(fmt::format("_{}_", stem))) return true;
    return false;
}

// The field's own name may say nothing where its label does.
bool IsPersonalField(const RecordedStep& field) {
    return IsPersonalParam(paramNameFor(field.Field, field.Name), field.Text) ||
           In(paramNameFor("", field.Name), personalName);
}

bool IsPersonalParam(std::string_view name, const std::string& value) {
    if (In(name, personalName)) return true;
    return !LooksLikeDate(value) && (In(value, pattern::Email) || In(value, pattern::LongNumber));
}

}  // namespace tools
