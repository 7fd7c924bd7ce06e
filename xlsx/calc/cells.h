// A workbook's values while it is calculated. They lie column by column, so that a range costs what it holds
// and not what it spans.
#pragma once
#include <ranges>
#include <set>
#include <span>
#include <unordered_map>

#include "xlsx/calc/operand.h"
#include "xlsx/workbook.h"

namespace xlsx {

enum class Recalculate { All, Missing };  // Missing trusts the results that the file has

// The cells of one column that hold something.
struct Line {
    std::vector<int> Rows;  // ascending
    std::vector<Value> Values;
    std::set<int> Open;                 // rows whose formula is still to be calculated
    std::map<int, std::string> Failed;  // rows whose formula cannot be, and why

    std::size_t From(int row) const;  // the index of the first cell at or below that row
    void Set(int row, Value value);
    // The rows that hold this number or text, ascending. Only once nothing is Open.
    std::span<const int> RowsOf(const Value& value);

    // The last sum over this column: a running total goes on where the one above it ended.
    struct {
        std::size_t From = 0, To = 0;
        long double Total = 0;
        double Largest = 0;
    } LastSum;

private:
    std::unordered_map<std::string, std::vector<int>> index;
};

class Cells {
public:
    Cells(const Workbook& book, Recalculate what);

    const Value& At(Place place) const;
    Line* LineAt(int sheet, int column);  // null when it holds nothing
    // With their column numbers.
    auto Lines(const Range& range) {
        auto& lines = sheets[range.Sheet];
        return std::ranges::subrange(lines.lower_bound(range.Area.Left), lines.upper_bound(range.Area.Right));
    }
    std::optional<Place> FirstOpen(const Range& range);
    std::optional<Place> FirstFailed(const Range& range);
    // Whether one of them has another value than when the results in the file were calculated.
    bool AnyChanged(const Range& range) const;
    void NoteChange(Place place);

    int LastRow = 1;              // on any sheet
    bool HasResults = false;      // of formulas that are Open; else no change has to be noted
    std::vector<Place> Sizeless;  // formulas that may fill other cells than the workbook says

private:
    std::vector<std::map<int, Line>> sheets;
    std::vector<std::map<int, std::set<int>>> changed;  // rows, by column
};

// An operand as rows and columns, counted from 0; a single value is one of each. It must outlive the Grid.
class Grid {
public:
    Grid(Cells& cells, const Operand& operand);
    Grid(Cells& cells, const Range& range);

    int Height = 1, Width = 1;
    std::optional<Range> Source;  // where it is made of cells

    const Value& At(int row, int column) const;
    // Of a row or a column.
    const Value& Along(int index) const { return Width == 1 ? At(index, 0) : At(0, index); }
    int Length() const { return Width == 1 ? Height : Width; }
    // Whole columns that go through an operator are cut to the rows in use, and still fit those that did not.
    int UsedHeight() const { return Height == MaxRow ? cells->LastRow : Height; }
    double Size() const { return double(Height) * Width; }
    Grid Part(int row, int column, int height, int width) const;
    Operand Whole() const;
    // Where it is a long run of one column that Line::RowsOf can be asked about.
    Line* Indexed() const;

    // visit(value, row, column) for all that are not blank, column by column, until it answers false.
    template <typename Visit>
    void Each(Visit visit) const {
        if (!Source) {
            for (int column = 0; column < Width; column++)
                for (int row = 0; row < Height; row++)
                    if (const auto& value = At(row, column); !value.IsBlank() && !visit(value, row, column))
                        return;
            return;
        }
        const auto& area = Source->Area;
        for (const auto& [column, line] : cells->Lines(*Source))
            for (auto at = line.From(area.Top); at < line.Rows.size() && line.Rows[at] <= area.Bottom; at++)
                if (!visit(line.Values[at], line.Rows[at] - area.Top, column - area.Left)) return;
    }

private:
    Cells* cells;
    const Value* values = nullptr;
    int stride = 1;
};

}  // namespace xlsx
