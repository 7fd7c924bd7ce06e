#include "assistant/tools/browser/recipes/making/values.h"

#include <algorithm>
#include <cctype>

#include "base/text_forms.h"

namespace tools {
namespace {

constexpr auto nowhere = std::string_view::npos;
constexpr std::size_t mostNameWords = 7;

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

bool isBoundary(std::string_view text, std::size_t at) {
    if (at >= text.size()) return true;
    const auto byte = static_cast<unsigned char>(text[at]);
    return byte >= 0x80 || !(std::isalnum(byte) || byte == '_');
}

template <typename Fits>
const RecipeParamValue* firstFit(const RecipeParamValues& params, std::size_t shortest, Fits fits) {
    for (const auto& param : params)
        if (const auto value = plain(param.Value); value.size() >= shortest && fits(value)) return &param;
    return nullptr;
}

// In what stands between the placeholders of earlier values, the values from `next` on.
std::string replaceFrom(std::string_view text, const RecipeParamValues& params, std::size_t next) {
    const auto lower = lowered(text);
    for (; next < params.size(); next++) {
        const auto value = plain(params[next].Value);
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

std::size_t firstFigure(std::string_view name) {
    auto first = name.find_first_of("0123456789$");
    for (const auto* sign : {"₹", "€", "£"}) first = std::min(first, name.find(sign));
    return first;
}

std::string_view withoutTrailingMarks(std::string_view text) {
    for (auto size = nowhere; size != text.size();) {
        size = text.size();
        for (const std::string_view mark : {" ", ",", ":", ";", "-", "–", "—", "|", "·"})
            if (text.ends_with(mark)) text.remove_suffix(mark.size());
    }
    return text;
}

}  // namespace

RecipeParamValues LongestFirst(RecipeParamValues params) {
    std::ranges::stable_sort(params, std::greater(), [](const auto& param) { return param.Value.size(); });
    return params;
}

const RecipeParamValue* ParamEqualTo(std::string_view text, const RecipeParamValues& params) {
    const auto said = plain(text);
    return firstFit(params, 2, [&](const std::string& value) { return said == value; });
}

const RecipeParamValue* ParamWithin(std::string_view text, const RecipeParamValues& params) {
    const auto said = plain(text);
    return firstFit(params, 2, [&](const std::string& value) { return ContainsWords(said, value); });
}

const RecipeParamValue* ParamAtStart(std::string_view text, const RecipeParamValues& params) {
    const auto said = plain(text);
    return firstFit(params, 3, [&](const std::string& value) {
        return said.starts_with(value) && isBoundary(said, value.size());
    });
}

std::string WithParams(std::string_view text, const RecipeParamValues& params) {
    return replaceFrom(text, params, 0);
}

std::string StableName(std::string_view name, const RecipeParamValues& params) {
    const auto whole = text::OneLine(name), lower = lowered(whole);
    auto cut = whole.size();
    const auto cutAt = [&](std::size_t at) {
        if (at > 0) cut = std::min(cut, at);
    };
    for (const auto& param : params)
        if (const auto value = plain(param.Value); value.size() >= 3) cutAt(lower.find(value));
    cutAt(firstFigure(whole));
    // The word before a comma is a place or a day.
    if (const auto comma = whole.find(", "); comma > 0 && comma < cut) cutAt(whole.rfind(' ', comma));

    const auto stable = withoutTrailingMarks(std::string_view(whole).substr(0, cut));
    return FirstWords(text::CountRunes(stable) < 2 ? whole : stable, mostNameWords);
}

bool ContainsWords(std::string_view text, std::string_view word) {
    for (auto at = text.find(word); at != nowhere; at = text.find(word, at + 1))
        if ((at == 0 || isBoundary(text, at - 1)) && isBoundary(text, at + word.size())) return true;
    return false;
}

bool ContainsFold(std::string_view text, std::string_view part) {
    return lowered(text).contains(lowered(part));
}

std::string FirstWords(std::string_view text, std::size_t count) {
    const auto words = text::Words(text);
    return text::Join({words.begin(), words.begin() + std::min(count, words.size())}, " ");
}

}  // namespace tools
