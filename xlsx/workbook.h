// Workbooks (.xlsx and its kin): opened, changed and saved with all that is not understood here kept as it was.
// Begin with OpenWorkbook in calc/open.h, which also judges the stored results; calc/calculator.h computes the
// formulas. One thread at a time may use a workbook.
#pragma once
#include <deque>

#include "xlsx/package.h"
#include "xlsx/sheet.h"
#include "xlsx/styles.h"

namespace xlsx {

struct DefinedName {
    std::string Name, Formula;
    int Sheet = -1;  // the one sheet that knows it; -1: all do
};

// Rows that were set right below a table, or over its row of totals.
struct RowsBelow {
    std::string Table;
    int FirstJoined = 0, Joined = 0;  // how many
    int FirstLeftOut = 0, LeftOut = 0;
    bool HasTotals = false;  // the table ends with a row of them, and takes in none below that
};

// How far one can believe what a file holds as the results of its formulas.
enum class Results {
    Right,     // they were calculated here, and the file was not changed since
    Unproven,  // they should be right
    Manual,    // nothing was calculated until somebody asked
    Zeros,     // some programs write that for every formula, and don't say so
    Old,       // a program has changed the cells, and leaves the results to whoever opens the file
};

class Workbook {
public:
    static base::Result<Workbook> New();  // it needs a sheet before it is saved
    static base::Result<Workbook> Open(std::string bytes);
    Workbook(Workbook&&) = default;

    // In any letter case; none when there is no such sheet.
    std::optional<int> FindSheet(std::string_view name) const;
    base::Result<int> AddSheet(const std::string& name);

    // Whether the file has a result for the cell's formula. Among old ones a 0 may be no more than a
    // placeholder.
    bool HasResult(const Cell& cell) const;
    // … that can be taken without a look at the formula.
    bool HasSureResult(const Cell& cell) const { return HasResult(cell) && Results < Results::Zeros; }

    // As the person sees the value in a cell of that style.
    std::string Shown(const Value& value, int style) const;

    // After cells were changed, and before calculating. Rows that were set right below a table join it, so that
    // its totals don't leave them out; but no notes and no totals. Those that were set over its row of totals
    // go in above that.
    base::Result<std::vector<RowsBelow>> GrowTables();
    // Then: looks and notes go with the rows that were written anew elsewhere, and a new row looks like the
    // others.
    base::Result<> FollowRows();
    // Then, too: a table's column takes the name of its heading cell,
    // and formulas follow. Applications take a table whose names differ from its headings for damaged.
    base::Result<> FollowHeadings();

    // Applications are asked to calculate all of it again when they open it.
    base::Result<std::string> Save();

    std::string Path;  // of its file, where that is known: formulas may ask for it
    std::deque<Sheet> Sheets;
    int ActiveSheet = 0;
    xlsx::Results Results = Results::Right;
    bool IsRounded = false;  // it calculates with what the cells show, not with all their digits
    // Cells that refer to themselves are calculated from their last results that often at most, until none
    // moves by more than that. 0: they may not.
    int Rounds = 0;
    double SmallestStep = 0;
    std::vector<DefinedName> Names;
    xlsx::Styles Styles;
    xlsx::Calendar Calendar;

private:
    explicit Workbook(Package package) : package(std::move(package)) {}
    base::Result<> read();
    base::Result<int> growTable(Sheet& sheet, Table& table);
    base::Result<> moveNotes(Sheet& sheet, const std::map<Position, Position>& moved);
    base::Result<> saveStyles();
    base::Result<> markGrowingFormulas();
    bool findOnlyZeros() const;

    Package package;
    std::string stylesPart;  // empty while it has none
};

}  // namespace xlsx
