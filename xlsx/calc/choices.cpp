#include "xlsx/calc/choices.h"

#include "base/text.h"
#include "xlsx/calc/references.h"

namespace xlsx {
namespace {

constexpr std::size_t mostChoices = 10'000;
constexpr int deepest = 10;  // names may stand for each other

// A rate of 0.19 may be shown as 19% in one of them only.
struct offer {
    std::vector<std::string> Shown, Plain;

    bool Has(const std::string& shown, const std::string& plain) const {
        const auto isIn = [](const auto& choices, const std::string& own) {
            return std::ranges::any_of(choices,
                                       [&](const auto& choice) { return text::EqualFold(choice, own); });
        };
        return isIn(Shown, shown) || isIn(Plain, plain);
    }
};

std::string shownIn(const Workbook& book, const Cell& cell) {
    return std::string(text::Trim(book.Shown(cell.Stored, cell.Style)));
}

std::optional<offer> choicesIn(const Workbook& book, std::string_view formula, Place from, int depth = 0) {
    const auto tokens = Tokenize(formula);
    if (tokens.size() != 1) return std::nullopt;
    offer choices;
    if (tokens[0].Is == Token::Kind::Text) {
        for (const auto choice : text::Split(formula.substr(1, formula.size() - 2), ","))
            choices.Shown.emplace_back(text::Trim(choice));
        choices.Plain = choices.Shown;
        return choices;
    }
    if (const auto name = tokens[0].Is == Token::Kind::Name ? FindName(book, tokens[0], from.Sheet) : nullptr)
        return depth < deepest ? choicesIn(book, name->Formula, from, depth + 1) : std::nullopt;
    for (const auto& [sheet, area] : CellsRead(book, tokens[0], from).Ranges)
        for (int column = area.Left; column <= area.Right; column++) {
            const auto cells = book.Sheets[sheet].Columns.find(column);
            if (cells == book.Sheets[sheet].Columns.end()) continue;
            for (auto cell = cells->second.lower_bound(area.Top);
                 cell != cells->second.end() && cell->first <= area.Bottom; cell++) {
                if (cell->second.IsEmpty()) continue;
                choices.Shown.push_back(shownIn(book, cell->second));
                choices.Plain.push_back(cell->second.Stored.Plain());
                if (choices.Shown.size() > mostChoices) return std::nullopt;
            }
        }
    return choices.Shown.empty() ? std::nullopt : std::optional(choices);
}

}  // namespace

std::vector<Refused> RefusedByChoices(const Workbook& book, int index) {
    std::vector<Refused> all;
    const auto& sheet = book.Sheets[index];
    for (const auto& [areas, formula] : sheet.DropDowns) {
        std::map<std::string, std::pair<std::optional<offer>, std::vector<Position>>> found;
        for (const auto& [at, was] : sheet.Edited) {
            const auto cell = sheet.Find(at);
            if (!cell || cell->IsEmpty() ||
                std::ranges::none_of(areas, [&](const Area& area) { return area.Holds(at); }))
                continue;
            const auto here = Shifted(formula, at.Row - areas[0].Top, at.Column - areas[0].Left);
            const auto [known, isNew] = found.try_emplace(here);
            auto& [choices, refused] = known->second;
            if (isNew) choices = choicesIn(book, here, {index, at});
            if (choices && !choices->Has(shownIn(book, *cell), cell->Stored.Plain())) refused.push_back(at);
        }
        for (auto& [text, list] : found)
            if (!list.second.empty()) all.push_back({std::move(list.second), std::move(list.first->Shown)});
    }
    return all;
}

}  // namespace xlsx
