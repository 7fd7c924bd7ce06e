/*
 * Finds parameter values in texts and replaces them with placeholders, and reduces names to what
 * stays the same between visits. The lookups compare trimmed, lowercased text and differ in how
 * much of it the value must cover and how short it may be. They return the first parameter that
 * fits, so the order of the list sets the priority. Replacement relies on lowercasing that keeps
 * byte offsets, and it leaves existing placeholders alone.
 */
#include "assistant/tools/browser/recipes/making/values.h"

#include <algorithm>
#include <cctype>

#include "assistant/skills/recipe.h"
#include "assistant/tools/browser/recipes/making/patterns.h"
#include "base/text_forms.h"

namespace tools {
namespace {

constexpr auto nowhere = std::string_view::npos;

// A place in the result is the same place in the text: the few letters that would change their size stay.
std::string lowered(std::string_view text) {
    std::string out;
    while (!text.empty()) {
        const auto rune = text.substr(0, text::FirstRune(text).Size);
        const auto lower = text::Lower(rune);
        out += lower.size() == rune.size() ? lower : rune;
        text.remove_prefix(rune.size());
    }
    return out;
}

std::string plain(std::string_view text) { return lowered(text::Trim(text)); }

// The end of the text counts as a boundary, and so does each byte of a non-ASCII character, so a
// value may stand right beside "₹".
bool isBoundary(std::string_view text, std::size_t at) {
    if (at >= text.size()) return true;
    const auto byte = static_cast<unsigned char>(text[at]);
    return byte >= 0x80 || !(std::isalnum(byte) || byte == '_');
}

// The result points into `params`, which must outlive it. `shortest` is in bytes, after trimming.
template <typename Fits>
const RecipeParamValue* firstFit(const RecipeParamValues& params, std::size_t shortest, Fits fits) {
    for (const auto& param : params)
        if (const auto value = plain(param.Value); value.size() >= shortest && fits(value)) return &param;
    return nullptr;
}

// In what stands between the placeholders of earlier values, the values from `next` on.
std::string replaceFrom(std::string_view text, const RecipeParamValues& params, std::size_t next) {
    // Once a value is found, the pieces between its occurrences are searched for the later values
    // alone. Inserted placeholders are never searched, so a value such as "name" can't be replaced
    // inside "{{name}}".
    const auto lower = lowered(text);
    for (; next < params.size(); next++) {
        const auto value = plain(params[next].Value);
        // This also keeps out an empty value, which would be found at the same place forever in
        // the loop below.
        if (value.size() < 2 || !lower.contains(value)) continue;
        std::string out;
        std::size_t done = 0;
        for (auto at = lower.find(value); at != nowhere; at = lower.find(value, done)) {
            out += replaceFrom(text.substr(done, at - done), params, next + 1) + params[next].Placeholder();
            done = at + value.size();
        }
        return out + replaceFrom(text.substr(done), params, next + 1);
    }
    return std::string(text);
}

// With the marks around it. Letters that stand together with a digit belong to it, as they do for the page's
// script that looks for the rest of the name.
const re2::LazyRE2 figure{R"([^\pL\pM\pN]*[\pL\pM]*\pN(?:[\pL\pM\pN'’‘]|[.,:/⁄-]\pN)*[^\pL\pM\pN]*)"};
const re2::LazyRE2 beginsWithFigure{R"(^[^\pL\pM\pN{]*[\pL\pM]*\pN)"};
// One "…" takes all the figures that stand together.
const re2::LazyRE2 severalFigures{R"(…(?:[^\pL\pM\pN]*(?:…|\b\d+\b))+)"};
const re2::LazyRE2 letter{R"(\pL)"};
const re2::LazyRE2 shortNumber{R"(^\d{1,3}$)"};

}  // namespace

// "95" and "x" are short; "1000" and "ab" are not.
bool IsShort(std::string_view value) {
    value = text::Trim(value);
    return pattern::In(value, shortNumber) || text::CountRunes(value) == 1;
}

// By size in bytes; values of equal size keep their order.
RecipeParamValues LongestFirst(RecipeParamValues params) {
    std::ranges::stable_sort(params, std::greater(), [](const auto& param) { return param.Value.size(); });
    return params;
}

const RecipeParamValue* ParamEqualTo(std::string_view text, const RecipeParamValues& params) {
    const auto said = plain(text);
    return firstFit(params, 1, [&](const std::string& value) { return said == value; });
}

const RecipeParamValue* ParamWithin(std::string_view text, const RecipeParamValues& params) {
    const auto said = plain(text);
    return firstFit(params, 2, [&](const std::string& value) { return ContainsWords(said, value); });
}

// The value needs at least three bytes and a boundary behind it: "Economy" fits "Economy 90 EUR"
// but not "Economyplus".
const RecipeParamValue* ParamAtStart(std::string_view text, const RecipeParamValues& params) {
    const auto said = plain(text);
    return firstFit(params, 3, [&](const std::string& value) {
        return said.starts_with(value) && isBoundary(said, value.size());
    });
}

std::string WithParams(std::string_view text, const RecipeParamValues& params) {
    // What is a placeholder already stays one.
    std::string out;
    // Each round handles the text before the next placeholder, copies that placeholder and drops
    // both from the front.
    for (re2::StringPiece found;
         assistant::PlaceholderPattern().Match(text, 0, text.size(), RE2::UNANCHORED, &found, 1);) {
        const std::size_t at = found.data() - text.data();
        out += replaceFrom(text.substr(0, at), params, 0) + std::string(found);
        text.remove_prefix(at + found.size());
    }
    return out + replaceFrom(text, params, 0);
}

std::string StableName(std::string_view name, const RecipeParamValues& params, NameOf of) {
    auto whole = text::OneLine(name);
    for (const auto& param : params) {
        const auto value = plain(param.Value);
        // Just the first occurrence of each value is considered. Values under three bytes are left
        // alone, as they would match by chance.
        const auto at = value.size() < 3 ? nowhere : lowered(whole).find(value);
        if (at == nowhere || !isBoundary(whole, at + value.size())) continue;
        // Not the name in an earlier placeholder.
        if (at == 0 || (isBoundary(whole, at - 1) && whole[at - 1] != '{'))
            whole.replace(at, value.size(), param.Placeholder());
    }
    const bool isDate = pattern::In(whole, pattern::MonthOrWeekday);
    // A name that starts with a figure, such as "2 adults", would lose what sets it apart, so it
    // stays whole. A date does not: "14 April" becomes "… April".
    if (!isDate && pattern::In(whole, beginsWithFigure)) return whole;
    const auto words = text::Words(whole);
    std::vector<std::string> stable;
    for (const auto word : words) {
        auto& kept = stable.emplace_back(word);
        // In a field's name a number of up to three digits stays, and in a press just as the last
        // word: "Page 2" is kept, while "Zahle 95 EUR" becomes "Zahle … EUR". In a date no number
        // stays.
        const bool tellsApart =
            !isDate && pattern::In(word, shortNumber) && (of == NameOf::Field || stable.size() == words.size());
        if (!tellsApart && !word.contains("{{")) RE2::GlobalReplace(&kept, *figure, " … ");
    }
    auto joined = text::OneLine(text::Join(stable, " "));
    RE2::GlobalReplace(&joined, *severalFigures, "…");
    return joined;
}

// The text must contain the value. The mark shows that words come before it: "Large Blue vase"
// gives "… " and the placeholder, while "3 Blue vase" gives the placeholder alone, since figures
// don't count.
std::string BesideParam(const RecipeParamValue& param, std::string_view text) {
    const auto said = plain(text);
    auto before = said.substr(0, said.find(plain(param.Value)));
    RE2::GlobalReplace(&before, *figure, " ");
    return (pattern::In(before, letter) ? "… " : "") + param.Placeholder();
}

bool ContainsWords(std::string_view text, std::string_view word) {
    // The search goes on after a hit inside a longer word, so "art" is still found in "party art".
    for (auto at = text.find(word); at != nowhere; at = text.find(word, at + 1))
        if ((at == 0 || isBoundary(text, at - 1)) && isBoundary(text, at + word.size())) return true;
    return false;
}

// Unlike the search for words, this also finds a part in the middle of a word.
bool ContainsFold(std::string_view text, std::string_view part) {
    return lowered(text).contains(lowered(part));
}

std::string FirstWords(std::string_view text, std::size_t count) {
    const auto words = text::Words(text);
    return text::Join({words.begin(), words.begin() + std::min(count, words.size())}, " ");
}

}  // namespace tools
