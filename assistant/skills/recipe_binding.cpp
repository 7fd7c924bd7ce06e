// From what the model gave for one run to the values of a recipe's parameters.
#include <fmt/format.h>
#include <re2/re2.h>

#include <chrono>
#include <set>

#include "assistant/skills/recipe.h"
#include "base/text.h"
#include "net/url.h"

namespace assistant {
namespace {

using valueMap = std::map<std::string, std::string>;

constexpr struct {
    std::string_view Kind;
    std::string_view Words;
} paramKindWords[] = {
    {"email", "email mail"},
    {"mobile", "mobile phone contact cell tel telephone"},
    {"first_name", "first given forename"},
    {"last_name", "last surname family"},
    {"date", "date depart departure day travel"},
    {"from", "from origin source leaving"},
    {"to", "to destination dest going arrival"},
};

const re2::LazyRE2 cardNumber{R"(\b\d(?:[ -]?\d){12,18}\b)"};
const re2::LazyRE2 dateForm{R"((\d{4})-(\d\d)-(\d\d))"};
const re2::LazyRE2 noLetterOrDigit{R"([^\p{L}\p{M}\p{N}]+)"};

// The letters of every script count: without them, one Japanese city would be the same as any other.
std::string squashed(std::string_view text) {
    auto out = text::Lower(text);
    RE2::GlobalReplace(&out, *noLetterOrDigit, "");
    return out;
}

bool isCalendarDate(const std::string& text) {
    int year = 0;
    unsigned month = 0, day = 0;
    return RE2::FullMatch(text, *dateForm, &year, &month, &day) &&
           (std::chrono::year(year) / std::chrono::month(month) / std::chrono::day(day)).ok();
}

// A default is spelled as the site wants it, so it also stands for what only differs in case and punctuation.
std::string withDefault(const RecipeParam& param, const std::string& given) {
    const auto letters = squashed(given);
    return given.empty() || (!letters.empty() && letters == squashed(param.Default)) ? param.Default : given;
}

// Models say "travel_date" for "depart". Empty unless there is exactly one stray value of that kind, which
// serves one parameter: a second traveller has another name.
std::string takenOver(const std::string& name, valueMap& stray) {
    const auto kind = ParamKind(name);
    std::vector<std::string> found;
    for (const auto& [key, value] : stray)
        if (!kind.empty() && !value.empty() && ParamKind(key) == kind) found.push_back(key);
    return found.size() == 1 ? stray.extract(found.front()).mapped() : "";
}

base::Result<> checkValue(const RecipeParam& param, const std::string& value) {
    if (RE2::PartialMatch(value, *cardNumber))
        return base::Error(fmt::format(
            "param {} reads like a card number: payment details are never typed by a recipe", param.Name));
    if (!value.empty() && param.Kind == "date" && !isCalendarDate(value))
        return base::Error(fmt::format("param {} is a date: give it as YYYY-MM-DD", param.Name));
    return {};
}

// In one pass: a value that looks like a placeholder stays as it is.
std::string filledIn(const std::string& text, const valueMap& values) {
    std::string out;
    std::size_t done = 0;
    re2::StringPiece match[2];
    while (PlaceholderPattern().Match(text, done, text.size(), RE2::UNANCHORED, match, 2)) {
        const auto start = static_cast<std::size_t>(match[0].data() - text.data());
        out.append(text, done, start - done);
        if (const auto value = values.find(std::string(match[1])); value != values.end()) out += value->second;
        done = start + match[0].size();
    }
    return out.append(text, done);
}

}  // namespace

std::string ParamKind(std::string_view name) {
    const auto spaced = text::ReplaceAll(text::ReplaceAll(text::Lower(name), "_", " "), "-", " ");
    for (const auto word : text::Words(spaced))
        for (const auto& [kind, words] : paramKindWords)
            if (text::IsOneOf(word, text::Words(words))) return std::string(kind);
    return "";
}

std::string RecipeSite(std::string_view address) {
    auto site = text::Lower(text::Trim(address));
    if (const auto url = net::Url::Parse(site); url && !url->Host.empty()) site = url->Host;
    return site.starts_with("www.") ? site.substr(4) : site;
}

std::vector<std::string> Recipe::UsedParams() const {
    std::set<std::string> found;
    for (const auto& step : Steps) {
        for (const auto& text : step.Texts()) {
            re2::StringPiece rest(text);
            for (std::string name; RE2::FindAndConsume(&rest, PlaceholderPattern(), &name);) found.insert(name);
        }
    }
    std::vector<std::string> used;
    for (const auto& param : Params)
        if (found.erase(param.Name) > 0) used.push_back(param.Name);
    return used;
}

base::Result<std::vector<RecipeStep>> Recipe::Bind(const valueMap& values) const {
    valueMap stray, bound;
    for (const auto& [key, value] : values) stray[std::string(text::Trim(key))] = text::Trim(value);
    for (const auto& param : Params) {
        bound[param.Name] = withDefault(param, stray[param.Name]);
        stray.erase(param.Name);
    }

    std::vector<std::string> missing;
    for (const auto& name : UsedParams()) {
        if (bound[name].empty()) bound[name] = takenOver(name, stray);
        if (bound[name].empty()) missing.push_back(name);
    }
    if (!missing.empty())
        return base::Error(fmt::format("give params for {} ({})", text::Join(missing, ", "), ParamsLine()));
    for (const auto& param : Params) TRY(checkValue(param, bound[param.Name]));
    for (const auto& [name, value] : stray)
        if (!value.empty())
            return base::Error(
                fmt::format("there is no param {} ({}): what was recorded would be done whatever its value. "
                            "Leave it out if the recorded steps fit the task as they are, or else do the flow "
                            "by hand",
                            name, Params.empty() ? "the recipe has none" : ParamsLine()));

    auto steps = Steps;
    for (auto& step : steps)
        for (auto* text : step.Texts()) *text = filledIn(*text, bound);
    return steps;
}

}  // namespace assistant
