// One sheet: its cells, and what lies around them.
#pragma once
#include <map>
#include <memory>
#include <set>
#include <string>
#include <vector>

#include "xlsx/address.h"
#include "xlsx/values/value.h"

namespace xlsx {

inline constexpr std::size_t MaxFormulaLength = 8192;  // characters
// Cells of a workbook's array formulas that are computed: a few letters can ask for millions.
inline constexpr int MostFilled = 250'000;

struct Formula {
    std::shared_ptr<const std::string> Source;  // as stored; cells that share a formula share its text
    Position Origin;                            // the cell that Source is written for
    std::string Attributes;                     // of its element in the file
    int Group = -1;                             // of a shared formula
    bool Computable = true;                     // what-if tables and what has metadata are left to Excel
    bool IsWhatIf = false;      // its Source is ours, and names what it rests on: files have none
    std::optional<Area> Fills;  // an array formula's: the cells that show its result
    bool Grows = false;         // … and the area is as large as that
    bool Typed = false;         // not read from a file: it may turn out to be an array formula, see Spill

    std::string TextAt(Position at) const;  // as a person would type it, without the "="
};

struct Cell {
    // What the file says of a cell and we do not understand.
    struct Remains {
        std::string Attributes, Elements;
        std::string Content;  // its value's element, where that is more than Stored can tell
        std::string Type;     // of Content
    };

    Value Stored;  // for a formula its last result, if any
    int Style = 0;
    int SharedText = -1;  // where Stored stands among the workbook's shared strings
    std::unique_ptr<xlsx::Formula> Formula;
    std::unique_ptr<Remains> Kept;

    bool IsEmpty() const {
        return !Formula && (Stored.IsBlank() || (Stored.IsText() && Stored.Text().empty()));
    }
};

struct RowSettings {
    std::string Attributes;
    double Height = 0;  // points; 0: the sheet's
    bool Hidden = false;
    int Style = 0;
};

struct ColumnSettings {
    int First = 0, Last = 0;
    std::optional<double> Width;  // characters
    bool Hidden = false;
    int Style = 0;
};

struct Table {
    std::string Name;
    xlsx::Area Area;
    int HeaderRows = 1, TotalRows = 0;
    std::vector<std::string> Columns;
    std::string Part{};      // its name in the package
    bool IsResized = false;  // since the file was read
};

// Only applications make its numbers, from a copy of the cells that it sums up.
struct Pivot {
    std::string Source;  // those cells, as a formula names them; empty: they lie elsewhere
    std::string Cache;   // the part of the copy
    bool IsOld = false;  // … which is to be renewed on opening, and was not since
};

// Cells that offer a list of values.
struct DropDown {
    std::vector<Area> Cells;
    std::string
        Formula;  // "Open,Paid" in quotes, or what names the cells that hold them, as the first cell sees it
};

// Read the fields; change it through the functions, which note what has to be saved.
struct Sheet {
    std::string Name;
    bool Hidden = false;
    std::map<int, std::map<int, Cell>> Columns;  // by column, then row: as formulas read them
    std::map<int, RowSettings> Rows;
    std::vector<ColumnSettings> ColumnRuns;  // ascending
    std::vector<Area> Merges;
    std::vector<Table> Tables;
    std::vector<Pivot> Pivots;
    std::vector<DropDown> DropDowns;
    std::map<Position, std::string> Notes;  // by the cells that they hang on
    std::map<Position, Position> Filled;    // cells that an array formula fills, and where it stands
    std::optional<Area> Dimension;          // as the file states it
    Position Frozen;                        // how many rows and columns
    bool Gridlines = true;
    bool Filtered = false;
    double RowHeight = 0;  // points; 0: not stated
    double ColumnWidth = 9.140625;

    std::string Part;   // its name in the package
    std::string Frame;  // the part's XML without the rows; empty for a chart's tab, which holds no cells
    std::map<int, double> NewWidths;
    bool Changed = false, FrozenChanged = false, MergesChanged = false;
    std::map<Position, Cell> Edited;  // what these held when the file was read; results count for nothing
    std::set<Position> Spilled;       // formulas that were given to Spill

    const Cell* Find(Position at) const;
    const Cell* FindOld(Position at) const;  // as the file has it
    Position Extent() const;                 // the last row and the last column that hold something
    ColumnSettings ColumnAt(int column) const;
    int StyleAt(Position at) const;  // where there is no cell, the row's or the column's
    // In the order in which one reads them.
    std::vector<std::pair<Position, const Cell*>> Cells() const;

    // These keep the cell's style. A blank value clears it.
    base::Result<> SetValue(Position at, Value value);
    base::Result<> SetFormula(Position at, std::string_view formula);
    void SetResult(Position at, Value result);  // of the formula there
    // The formula there is one that grows, and these cells show its result. Those that it leaves become empty.
    void Spill(Position at, Area area);
    void SetStyle(Position at, int style);
    void SetWidth(int column, double width);
    void FreezeRows(int rows);
    // It grows to take in the merged areas that it meets: applications refuse a file in which two overlap.
    void Merge(Area area);

private:
    Cell& touch(Position at);
    Cell& empty(Position at);  // noting what it held
    base::Result<> leaveArray(Position at);
    void emptyFilled(Position from);
};

}  // namespace xlsx
