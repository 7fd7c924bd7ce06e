#include "xlsx/sheet.h"

#include <fmt/format.h>

#include "base/text.h"
#include "xlsx/formula.h"

namespace xlsx {

std::string Formula::TextAt(Position at) const {
    return AsTyped(Shifted(*Source, at.Row - Origin.Row, at.Column - Origin.Column));
}

const Cell* Sheet::Find(Position at) const {
    const auto column = Columns.find(at.Column);
    if (column == Columns.end()) return nullptr;
    const auto cell = column->second.find(at.Row);
    return cell == column->second.end() ? nullptr : &cell->second;
}

const Cell* Sheet::FindOld(Position at) const {
    const auto edited = Edited.find(at);
    return edited == Edited.end() ? Find(at) : &edited->second;
}

Position Sheet::Extent() const {
    Position extent;
    for (const auto& [column, cells] : Columns) {
        const auto last =
            std::find_if(cells.rbegin(), cells.rend(), [](const auto& cell) { return !cell.second.IsEmpty(); });
        if (last != cells.rend()) extent = {std::max(extent.Row, last->first), column};
    }
    return extent;
}

ColumnSettings Sheet::ColumnAt(int column) const {
    const auto run = std::ranges::lower_bound(ColumnRuns, column, {}, &ColumnSettings::Last);
    auto settings = run != ColumnRuns.end() && run->First <= column ? *run : ColumnSettings{};
    if (const auto width = NewWidths.find(column); width != NewWidths.end()) settings.Width = width->second;
    return settings;
}

int Sheet::StyleAt(Position at) const {
    if (const auto cell = Find(at)) return cell->Style;
    const auto row = Rows.find(at.Row);
    return row != Rows.end() && row->second.Style ? row->second.Style : ColumnAt(at.Column).Style;
}

std::vector<std::pair<Position, const Cell*>> Sheet::Cells() const {
    std::vector<std::pair<Position, const Cell*>> all;
    for (const auto& [column, cells] : Columns)
        for (const auto& [row, cell] : cells) all.emplace_back(Position{row, column}, &cell);
    std::ranges::stable_sort(all, {}, [](const auto& cell) { return cell.first.Row; });
    return all;
}

Cell& Sheet::touch(Position at) {
    Changed = true;
    const auto style = StyleAt(at);
    auto& cell = Columns[at.Column][at.Row];
    cell.Style = style;
    return cell;
}

Cell& Sheet::empty(Position at) {
    auto& cell = touch(at);
    const int style = cell.Style;
    Edited.try_emplace(at, std::move(cell));
    cell = {.Style = style};
    return cell;
}

// Before the cell is overwritten. A formula takes with it what it has filled; a part of that can't be changed.
base::Result<> Sheet::leaveArray(Position at) {
    if (const auto from = Filled.find(at); from != Filled.end())
        return base::Error(
            fmt::format("{}: it shows a part of what the array formula in {} gives; change or clear {}",
                        CellName(at), CellName(from->second), CellName(from->second)));
    emptyFilled(at);
    return {};
}

void Sheet::emptyFilled(Position from) {
    const auto* cell = Find(from);
    const auto fills = cell && cell->Formula ? cell->Formula->Fills : std::nullopt;
    if (!fills) return;
    for (int row = fills->Top; row <= fills->Bottom; row++)
        for (int column = fills->Left; column <= fills->Right; column++)
            if (const auto filled = Filled.find({row, column});
                filled != Filled.end() && filled->second == from) {
                empty(filled->first);
                Filled.erase(filled);
            }
}

void Sheet::Spill(Position at, Area area) {
    emptyFilled(at);
    Spilled.insert(at);
    auto& formula = *touch(at).Formula;
    formula.Fills = area;
    formula.Grows = true;
    formula.Attributes = fmt::format(" t=\"array\" ref=\"{}\"",
                                     at == Position{area.Bottom, area.Right} ? CellName(at) : AreaName(area));
    for (int row = area.Top; row <= area.Bottom; row++)
        for (int column = area.Left; column <= area.Right; column++) {
            if (Position{row, column} == at) continue;
            auto& shown = touch({row, column});
            if (column == at.Column && shown.Style == 0) shown.Style = Find(at)->Style;
            Filled[{row, column}] = at;
        }
}

base::Result<> Sheet::SetValue(Position at, Value value) {
    TRY(CheckPosition(at));
    if (value.IsText() && text::CountRunes(value.Text()) > MaxTextLength)
        return base::Error(fmt::format("{}: a cell holds {} characters at most", CellName(at), MaxTextLength));
    if (value.IsBlank() && !Find(at)) return {};
    TRY(leaveArray(at));
    empty(at).Stored = std::move(value);
    return {};
}

base::Result<> Sheet::SetFormula(Position at, std::string_view formula) {
    TRY(CheckPosition(at));
    if (text::CountRunes(formula) > MaxFormulaLength)
        return base::Error(
            fmt::format("{}: a formula has {} characters at most", CellName(at), MaxFormulaLength));
    TRY(leaveArray(at));
    auto& cell = empty(at);
    cell.Formula = std::make_unique<Formula>(std::make_shared<const std::string>(AsStored(formula)), at);
    cell.Formula->Typed = true;
    return {};
}

void Sheet::SetResult(Position at, Value result) {
    auto& cell = Columns.at(at.Column).at(at.Row);
    const bool same =
        result.Type() == cell.Stored.Type() &&
        (result.IsNumber() ? result.Number() == cell.Stored.Number() : result.Plain() == cell.Stored.Plain());
    if (same) return;
    Changed = true;
    cell.Stored = std::move(result);
    cell.SharedText = -1;
    if (cell.Kept) cell.Kept->Content.clear();
}

void Sheet::SetStyle(Position at, int style) { touch(at).Style = style; }

void Sheet::SetWidth(int column, double width) {
    Changed = true;
    NewWidths[column] = width;
}

void Sheet::FreezeRows(int rows) {
    Changed = FrozenChanged = true;
    Frozen = {rows, 0};
}

void Sheet::Merge(Area area) {
    Changed = MergesChanged = true;
    for (std::size_t at = 0; at < Merges.size();) {
        const auto other = Merges[at++];
        if (!other.Meets(area)) continue;
        area = {std::min(area.Top, other.Top), std::min(area.Left, other.Left),
                std::max(area.Bottom, other.Bottom), std::max(area.Right, other.Right)};
        std::erase(Merges, other);
        at = 0;
    }
    if (area.Height() > 1 || area.Width() > 1) Merges.push_back(area);
}

}  // namespace xlsx
