#include "xlsx/calc/choices.h"

#include "base/text.h"
#include "xlsx/calc/references.h"

namespace xlsx {
namespace {

constexpr std::size_t mostChoices = 10'000;

std::string shownAt(const Workbook& book, Place place) {
    const auto& sheet = book.Sheets[place.Sheet];
    const auto cell = sheet.Find(place.At);
    return cell ? std::string(text::Trim(book.Shown(cell->Stored, cell->Style))) : "";
}

std::optional<std::vector<std::string>> choicesIn(const Workbook& book, std::string_view formula, Place from) {
    const auto tokens = Tokenize(formula);
    if (tokens.size() != 1) return std::nullopt;
    if (tokens[0].Is == Token::Kind::Text) {
        std::vector<std::string> choices;
        for (const auto choice : text::Split(formula.substr(1, formula.size() - 2), ","))
            choices.emplace_back(text::Trim(choice));
        return choices;
    }
    if (const auto name = tokens[0].Is == Token::Kind::Name ? FindName(book, tokens[0], from.Sheet) : nullptr)
        return name->Formula == formula ? std::nullopt : choicesIn(book, name->Formula, from);
    std::vector<std::string> choices;
    for (const auto& [sheet, area] : CellsRead(book, tokens[0], from).Ranges)
        for (int column = area.Left; column <= area.Right; column++) {
            const auto cells = book.Sheets[sheet].Columns.find(column);
            if (cells == book.Sheets[sheet].Columns.end()) continue;
            for (auto cell = cells->second.lower_bound(area.Top);
                 cell != cells->second.end() && cell->first <= area.Bottom; cell++) {
                if (!cell->second.IsEmpty()) choices.push_back(shownAt(book, {sheet, {cell->first, column}}));
                if (choices.size() > mostChoices) return std::nullopt;
            }
        }
    return choices.empty() ? std::nullopt : std::optional(choices);
}

}  // namespace

std::vector<Refused> RefusedByChoices(const Workbook& book, int index) {
    std::vector<Refused> all;
    const auto& sheet = book.Sheets[index];
    for (const auto& [areas, formula] : sheet.DropDowns) {
        std::map<std::string, std::pair<std::optional<std::vector<std::string>>, std::vector<Position>>> found;
        for (const auto& [at, was] : sheet.Edited) {
            const auto own = shownAt(book, {index, at});
            if (own.empty() || std::ranges::none_of(areas, [&](const Area& area) { return area.Holds(at); }))
                continue;
            const auto here = Shifted(formula, at.Row - areas[0].Top, at.Column - areas[0].Left);
            const auto [known, isNew] = found.try_emplace(here);
            auto& [choices, refused] = known->second;
            if (isNew) choices = choicesIn(book, here, {index, at});
            if (choices && std::ranges::none_of(
                               *choices, [&](const auto& choice) { return text::EqualFold(choice, own); }))
                refused.push_back(at);
        }
        for (auto& [text, list] : found)
            if (!list.second.empty()) all.push_back({std::move(list.second), *std::move(list.first)});
    }
    return all;
}

}  // namespace xlsx
