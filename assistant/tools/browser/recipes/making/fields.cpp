/*
 * Gives a form field a parameter key, and finds among known parameters the one that belongs to a
 * field. A key comes from the field's own name where that is a word, else from its label. Matching
 * compares values, then uses names, place and the field's number among like ones to settle which
 * of several equal values is meant. Nothing here changes a parameter.
 */
#include "assistant/tools/browser/recipes/making/fields.h"

#include <fmt/format.h>
#include <re2/re2.h>

#include <algorithm>

#include "assistant/skills/recipe.h"
#include "assistant/tools/browser/recipes/making/patterns.h"
#include "base/text.h"

namespace tools {
namespace {

using pattern::In;

const re2::LazyRE2 personalName{
    R"((?i)(^|_)(first|last|middle|full|given|family|sur)?_?name$|)"
    R"(^(first|last|middle|given|family|surname)(_|$)|gender|sex|title|salutation|mobile|phone|email|mail|)"
    R"(birth|dob|age$|passport|address|pin_?code|zip|nationality|traveller|passenger|guest|contact)"};
// Two to 24 letters, "_" or "-", so a digit, as in "field_12", sends ParamNameFor to the label.
const re2::LazyRE2 usableFieldName{"^[A-Za-z][A-Za-z_-]{1,23}$"};
const re2::LazyRE2 camelHump{"([a-z])([A-Z])"};
const re2::LazyRE2 labelWord{"([a-z0-9]+)"};
const re2::LazyRE2 notInKey{"[^a-z0-9_]+"};

constexpr std::string_view openerRoles[] = {"button", "clickable", "link", "combobox", "tab"};
constexpr std::string_view proseRoles[] = {"textarea", "editable"};
constexpr std::string_view stopWords[] = {"and", "the", "of", "your",   "a",     "an",  "as",
                                          "on",  "in",  "s",  "please", "enter", "for", "with"};
constexpr std::string_view leadWords[] = {"from",      "to",     "origin",  "destination", "depart",
                                          "departure", "return", "checkin", "checkout"};

std::string withHumpsParted(std::string text, const std::string& by) {
    RE2::GlobalReplace(&text, *camelHump, "\\1" + by + "\\2");
    return text;
}

}  // namespace

bool IsOpenerRole(std::string_view role) { return text::IsOneOf(role, openerRoles); }

bool IsWordish(const std::string& field) {
    return In(field, usableFieldName) && !text::Lower(field).contains("input");
}

std::string ParamNameFor(const std::string& field, const std::string& label) {
    if (IsWordish(field)) return RecipeParamKey(withHumpsParted(field, "_"));
    auto said = text::Lower(withHumpsParted(StableName(label, {}), " "));
    // WithoutCounter returns a view into the temporary that substr made, which lives until the
    // assignment has copied it.
    said = WithoutCounter(said.substr(0, said.find("…")));
    if (const auto aside = said.find_first_of("?:("); aside > 0) said = said.substr(0, aside);

    std::vector<std::string> kept;
    re2::StringPiece rest(said);
    for (std::string word; kept.size() < 3 && RE2::FindAndConsume(&rest, *labelWord, &word);) {
        // Stop words do not fill kept, so "The destination city" still gives "destination", while
        // "Number of guests" goes on to "number_guests".
        if (kept.empty() && text::IsOneOf(word, leadWords)) return word;
        if (!text::IsOneOf(word, stopWords)) kept.push_back(word);
    }
    return RecipeParamKey(text::Join(kept, "_"));
}

std::string StandardName(const std::string& name) {
    const auto kind = assistant::ParamKind(name);
    return kind.empty() ? name : kind;
}

// For a name of digits and "_" alone, npos + 1 wraps to 0 and the result is empty. The view must
// not outlive the caller's characters.
std::string_view WithoutCounter(std::string_view name) {
    return name.substr(0, name.find_last_not_of("_0123456789") + 1);
}

std::string RecipeParamKey(std::string_view text) {
    auto lower = text::Lower(text::Trim(text));
    RE2::GlobalReplace(&lower, *notInKey, "_");
    const auto key = text::TrimAny(lower, "_");
    // The outer "_" are gone, so only a digit can stand below 'a' here: "Check-in date" gives
    // "check_in_date", "2 adults" gives "".
    return key.empty() || key.front() < 'a' ? "" : std::string(key);
}

bool IsNamedAfter(std::string_view paramName, const RecordedStep& field) {
    const auto stem = WithoutCounter(paramName);
    // The label is also tried alone, because a wordish field name hides it. The added "_" make
    // whole words match: "adult" fits "number_adults" but not "adulthood".
    for (const auto& name : {ParamNameFor(field.Field, field.Name), ParamNameFor("", field.Name)})
        for (const auto& word : {fmt::format("_{}_", stem), fmt::format("_{}s_", stem)})
            if (stem == StandardName(name) || ("_" + name + "_").contains(word)) return true;
    return false;
}

int TwinOf(const RecordedStep& field) {
    return text::Parse<int>(field.Place.substr(0, field.Place.find(' '))).value_or(1);
}

bool IsTwins(const RecipeParamValue& param, const RecordedStep& field) {
    return param.Twin > 0 && param.Twin != TwinOf(field);
}

std::string PlaceOf(const RecordedStep& field) {
    return text::Join({field.Field, field.Name, field.Under, field.Place}, "\n");
}

// A short value must also fit by name or place, or the result is null. A longer one falls back to
// equality alone, so the result may belong to a twin, and markPersonal checks for that again. The
// pointer leads into params.
const RecipeParamValue* ParamFor(const RecordedStep& field, std::string_view value,
                                 const RecipeParamValues& params) {
    const auto isOwn = [&](const RecipeParamValue& param) {
        return ParamEqualTo(value, {param}) && !IsTwins(param, field) &&
               (!IsShort(value) || IsNamedAfter(param.Name, field) || param.Place == PlaceOf(field));
    };
    const auto own = std::ranges::find_if(params, isOwn);
    if (own != params.end()) return &*own;
    return IsShort(value) ? nullptr : ParamEqualTo(value, params);
}

bool IsPersonalField(const RecordedStep& field) {
    return field.Means == StepMeaning::Details || text::IsOneOf(field.Role, proseRoles) ||
           IsPersonalParam(ParamNameFor(field.Field, field.Name), field.Text);
}

bool IsPersonalParam(std::string_view name, const std::string& value) {
    if (In(name, personalName)) return true;
    // A date is ruled out before its digits are tested, yet a name that matches above makes even a
    // date personal.
    return !LooksLikeDate(value) && (In(value, pattern::Email) || In(value, pattern::LongNumber));
}

}  // namespace tools
