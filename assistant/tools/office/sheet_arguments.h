// One sheet as the model describes it, and how it gets into a workbook.
#pragma once

#include "base/json/json.h"
#include "xlsx/calc/operand.h"
#include "xlsx/workbook.h"

namespace tools {

struct SheetArgs {
    std::string Name;
    std::vector<std::vector<json::Value>> Rows;
    std::string Start;
    std::map<std::string, json::Value> Cells;
    std::map<std::string, std::string> Formats;
    std::optional<int> HeaderRow;
    std::vector<int> BoldRows;
    std::map<std::string, double> Widths;
    std::vector<std::string> Merge;
};
constexpr auto JsonFields(const SheetArgs&) {
    return json::Fields{
        json::Field("name", &SheetArgs::Name),          json::Field("rows", &SheetArgs::Rows),
        json::Field("start", &SheetArgs::Start),        json::Field("cells", &SheetArgs::Cells),
        json::Field("formats", &SheetArgs::Formats),    json::Field("header_row", &SheetArgs::HeaderRow),
        json::Field("bold_rows", &SheetArgs::BoldRows), json::Field("widths", &SheetArgs::Widths),
        json::Field("merge", &SheetArgs::Merge),
    };
}
base::Result<std::vector<SheetArgs>> ParseSheets(json::Value sheets);

// Whether totals leave out a text that a person takes for a number: "1,200.00", but not "007" or "3-4".
bool IsNumberLike(std::string_view typed, xlsx::Calendar calendar);

struct SheetChange {
    int Sheet = 0;
    bool IsNew = false;
    const SheetArgs* Args = nullptr;
};
struct Applied {
    std::vector<xlsx::Place> NumberLike;  // cells that were given such a text
    std::vector<xlsx::RowsBelow> Below;   // of tables
};
// A failure leaves the workbook half changed: don't save it.
base::Result<Applied> ApplySheets(xlsx::Workbook& book, const std::vector<SheetChange>& changes);
// Typed formulas show a date or hours where they give one. For all sheets at once, since a summary often stands
// before what it sums up.
base::Result<> FormatFormulas(xlsx::Workbook& book, const std::vector<int>& sheets);
// Those that were given no width. Formulas must have their results.
void FitColumns(const xlsx::Workbook& book, xlsx::Sheet& sheet);

}  // namespace tools
