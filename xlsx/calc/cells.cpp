#include "xlsx/calc/cells.h"

#include <algorithm>

#include "xlsx/calc/functions.h"

namespace xlsx {
namespace {

constexpr int worthAnIndex = 32;  // rows
const Value blank;

std::string keyOf(const Value& value) {
    if (value.IsText()) return "t" + Folded(value.Text());
    if (!value.IsNumber()) return "o" + value.Plain();
    const double number = Significant(value.Number()) + 0.0;
    return "n" + std::string(reinterpret_cast<const char*>(&number), sizeof number);
}

}  // namespace

std::size_t Line::From(int row) const {
    if (row <= Rows.front()) return 0;
    const std::size_t withoutGaps = row - Rows.front();
    if (withoutGaps < Rows.size() && Rows[withoutGaps] == row) return withoutGaps;
    return std::ranges::lower_bound(Rows, row) - Rows.begin();
}

void Line::Set(int row, Value value) {
    const auto at = From(row);
    if (at < LastSum.To) LastSum = {};
    index.clear();
    Values[at] = std::move(value);
}

std::span<const int> Line::RowsOf(const Value& value) {
    if (index.empty())
        for (std::size_t at = 0; at < Rows.size(); at++) index[keyOf(Values[at])].push_back(Rows[at]);
    const auto found = index.find(keyOf(value));
    return found == index.end() ? std::span<const int>() : found->second;
}

Cells::Cells(const Workbook& book, Recalculate what) {
    for (const auto& sheet : book.Sheets) {
        auto& lines = sheets.emplace_back();
        for (const auto& [column, held] : sheet.Columns) {
            Line line;
            for (const auto& [row, cell] : held) {
                const bool isFilled = !sheet.Filled.empty() && sheet.Filled.contains({row, column});
                if (!cell.Formula && cell.Stored.IsBlank() && !isFilled) continue;
                line.Rows.push_back(row);
                line.Values.push_back(cell.Stored);
                LastRow = std::max(LastRow, row);
                const bool hasResult = book.HasResult(cell);
                if (!cell.Formula || (what == Recalculate::Missing && book.HasSureResult(cell))) continue;
                HasResults = HasResults || hasResult;
                if (cell.Formula->Typed || cell.Formula->Grows)
                    Sizeless.push_back({int(sheets.size()) - 1, {row, column}});
                if (cell.Formula->Computable || hasResult)
                    line.Open.insert(line.Open.end(), row);
                else
                    line.Failed[row] = "array and data-table formulas are left to the application";
            }
            if (!line.Rows.empty()) lines[column] = std::move(line);
        }
        for (const auto& [at, from] : sheet.Filled) {
            const auto& formula = lines[from.Column];
            const auto failed = formula.Failed.find(from.Row);
            if (formula.Open.contains(from.Row)) lines[at.Column].Open.insert(at.Row);
            if (failed != formula.Failed.end()) lines[at.Column].Failed[at.Row] = failed->second;
        }
    }
    changed.resize(sheets.size());
    for (int sheet = 0; HasResults && sheet < std::ssize(book.Sheets); sheet++) {
        for (const auto& [at, was] : book.Sheets[sheet].Edited) NoteChange({sheet, at});
        // Who names it reads other rows now, even where no cell of them was set.
        for (const auto& table : book.Sheets[sheet].Tables)
            for (int column = table.Area.Left; table.IsResized && column <= table.Area.Right; column++)
                NoteChange({sheet, {table.Area.Top + table.HeaderRows, column}});
    }
}

void Cells::NoteChange(Place place) { changed[place.Sheet][place.At.Column].insert(place.At.Row); }

bool Cells::AnyChanged(const Range& range) const {
    const auto& [top, left, bottom, right] = range.Area;
    const auto& columns = changed[range.Sheet];
    return std::any_of(columns.lower_bound(left), columns.upper_bound(right), [&](const auto& column) {
        const auto row = column.second.lower_bound(top);
        return row != column.second.end() && *row <= bottom;
    });
}

const Value& Cells::At(Place place) const {
    const auto found = sheets[place.Sheet].find(place.At.Column);
    if (found == sheets[place.Sheet].end()) return blank;
    const auto& line = found->second;
    const auto at = line.From(place.At.Row);
    return at < line.Rows.size() && line.Rows[at] == place.At.Row ? line.Values[at] : blank;
}

Line* Cells::LineAt(int sheet, int column) {
    const auto found = sheets[sheet].find(column);
    return found == sheets[sheet].end() ? nullptr : &found->second;
}

std::optional<Place> Cells::FirstOpen(const Range& range) {
    for (const auto& [column, line] : Lines(range))
        if (const auto row = line.Open.lower_bound(range.Area.Top);
            row != line.Open.end() && *row <= range.Area.Bottom)
            return Place{range.Sheet, {*row, column}};
    return std::nullopt;
}

std::optional<Place> Cells::FirstFailed(const Range& range) {
    for (const auto& [column, line] : Lines(range))
        if (const auto row = line.Failed.lower_bound(range.Area.Top);
            row != line.Failed.end() && row->first <= range.Area.Bottom)
            return Place{range.Sheet, {row->first, column}};
    return std::nullopt;
}

Grid::Grid(Cells& cells, const Range& range)
    : Height(range.Area.Height()), Width(range.Area.Width()), Source(range), cells(&cells) {}

Grid::Grid(Cells& cells, const Operand& operand) : cells(&cells), values(&operand.Scalar) {
    if (!operand.Ranges.empty()) *this = Grid(cells, operand.Ranges[0]);
    if (!operand.Array) return;
    values = operand.Array->Values.data();
    Height = operand.Array->Height;
    Width = stride = operand.Array->Width;
}

const Value& Grid::At(int row, int column) const {
    if (row < 0 || row >= Height || column < 0 || column >= Width) return blank;
    if (!Source) return values[row * stride + column];
    return cells->At({Source->Sheet, {Source->Area.Top + row, Source->Area.Left + column}});
}

Grid Grid::Part(int row, int column, int height, int width) const {
    if (Source) {
        const int top = Source->Area.Top + row, left = Source->Area.Left + column;
        return Grid(*cells, Range{Source->Sheet, {top, left, top + height - 1, left + width - 1}});
    }
    auto part = *this;
    part.values += row * stride + column;
    part.Height = height;
    part.Width = width;
    return part;
}

Operand Grid::Whole() const {
    if (Source) return *Source;
    if (Size() == 1) return At(0, 0);
    Matrix matrix{Height, Width};
    for (int at = 0; at < Height * Width; at++) matrix.Values.push_back(At(at / Width, at % Width));
    return matrix;
}

Line* Grid::Indexed() const {
    if (!Source || Width != 1 || Height < worthAnIndex) return nullptr;
    const auto line = cells->LineAt(Source->Sheet, Source->Area.Left);
    return line && line->Open.empty() ? line : nullptr;
}

}  // namespace xlsx
