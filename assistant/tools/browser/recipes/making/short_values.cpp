/*
 * Finds where short values stand in addresses, names and typed texts, and decides which parameter
 * each belongs to. Each place carries a step that describes its field, either the recorded one or
 * one named by the neighbouring words, and that step is what the lookup of parameters works on.
 * One entry point replaces the values that the words identify; the other goes over all steps and
 * gives a parameter without such words the one place left, or fails.
 */
#include "assistant/tools/browser/recipes/making/short_values.h"

#include <fmt/format.h>
#include <re2/re2.h>

#include <algorithm>
#include <set>

#include "assistant/tools/browser/recipes/making/fields.h"
#include "assistant/tools/browser/recipes/making/templates.h"
#include "base/text.h"

namespace tools {
namespace {

// "4:30" and "2030-04-14" are one each, and so is what an address has escaped.
const re2::LazyRE2 wordOrFigure{R"(\pN+(?:[.,:-]\pN+)+|(?:%[0-9A-Fa-f]{2}|[\pL\pM\pN])+)"};

struct place {
    std::size_t At;  // in the text
    std::string Value;
    RecordedStep Field;  // called by the words around it
};

// In "/tickets/4/log" the words are "tickets", "4" and "log", which gives one place for "4" with
// "tickets log " as its name.
std::vector<place> placesIn(std::string_view text) {
    std::vector<std::string_view> words;
    re2::StringPiece found(text.data(), 0);
    // Each search begins where the last match ended, with the whole text still in view.
    while (wordOrFigure->Match(text, found.data() + found.size() - text.data(), text.size(), RE2::UNANCHORED,
                               &found, 1))
        words.emplace_back(found.data(), found.size());

    std::vector<place> places;
    for (std::size_t i = 0; i < words.size(); i++) {
        // One-letter words are short too, but in running text just figures count as values.
        if (!IsShort(words[i]) || !text::IsDigits(words[i])) continue;
        std::string around;
        // Up to two words before the figure and one after it.
        for (auto at = i < 2 ? 0 : i - 2; at < std::min(i + 2, words.size()); at++)
            if (at != i) around += std::string(words[at]) + " ";
        places.push_back(
            {static_cast<std::size_t>(words[i].data() - text.data()), std::string(words[i]), {.Name = around}});
    }
    return places;
}

// A value that is the whole of the typed text or of the name keeps the recorded step as its field.
// A longer typed text yields no places, and the context is searched just where several elements
// are alike.
std::vector<place> placesOf(const RecordedStep& step) {
    if (step.Template) return {};
    if (step.Action == "open") return placesIn(OpenedPath(step));
    const auto& whole = step.Action == "type" ? step.Text : step.Name;
    if (IsShort(whole)) return {{0, whole, step}};
    if (step.Action == "type") return {};
    auto places = placesIn(step.Name);
    if (step.Same > 1) std::ranges::move(placesIn(step.Context), std::back_inserter(places));
    return places;
}

}  // namespace

std::string WithShortValues(std::string_view text, const RecipeParamValues& params) {
    std::string out;
    std::size_t done = 0;
    // A value that no parameter claims is skipped without moving `done`, so it is copied along
    // with the text that follows.
    for (const auto& [at, value, field] : placesIn(text)) {
        const auto* param = ParamFor(field, value, params);
        if (!param) continue;
        out.append(text.substr(done, at - done)).append(param->Placeholder());
        done = at + value.size();
    }
    return out.append(text.substr(done));
}

// With the value 4 for both "ticket" and "hours", a field that names "ticket" settles that one,
// and "hours" gets the single place that no parameter claims. The work is done on a copy, so a
// failure leaves `params` as it was.
base::Result<> PlaceShortValues(const std::vector<RecordedStep>& steps, RecipeParamValues& params) {
    std::vector<place> places;
    for (const auto& step : steps) std::ranges::move(placesOf(step), std::back_inserter(places));
    auto placed = params;
    // Values, in lower case, for which a parameter has already taken the place left. A second
    // parameter of the same value would get the same place, so it fails.
    std::set<std::string> unnamed;
    for (auto& param : placed) {
        if (!IsShort(param.Value)) continue;
        std::vector<std::string> left, names;
        bool isNamed = false;
        for (const auto& [at, value, field] : places) {
            // The list is a temporary, so the pointer may be tested for null but not kept.
            if (!ParamEqualTo(value, {param})) continue;
            // Looked up in the unchanged parameters, so a place given earlier in this loop has no
            // effect on later ones.
            const auto* owner = ParamFor(field, value, params);
            isNamed = isNamed || (owner && owner->Name == param.Name);
            if (owner) continue;
            left.push_back(PlaceOf(field));
            names.push_back(text::Quote(text::Trim(field.Name)));
        }
        // Nothing is to be placed when a field already names the parameter, or when its value
        // stands in no unclaimed place.
        if (isNamed || left.empty()) continue;
        if (left.size() > 1 || !unnamed.insert(text::Lower(param.Value)).second)
            return base::Error(
                fmt::format("nothing tells where {} is the param {}: it stands at {}. Name each param after "
                            "the field that it is for",
                            text::Quote(param.Value), param.Name, text::Join(names, ", ")));
        param.Place = left.front();
    }
    params = std::move(placed);
    return {};
}

}  // namespace tools
