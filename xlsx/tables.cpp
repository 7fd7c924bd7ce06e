// Lets tables take in the rows that were set right below them, or over their row of totals.
#include <fmt/format.h>

#include "base/text.h"
#include "xlsx/formula.h"
#include "xlsx/list_shape.h"
#include "xlsx/moved_rows.h"
#include "xlsx/parts.h"
#include "xlsx/workbook.h"

namespace xlsx {
namespace {

Area entriesOf(const Table& table) {
    const auto& [top, left, bottom, right] = table.Area;
    return {top + table.HeaderRows, left, bottom - table.TotalRows, right};
}

// Whether nothing but what was set just now stands there, in the table's columns, apart from totals that move
// away.
bool isFree(const Sheet& sheet, const Table& table, int row, int totals) {
    const Area place{row, table.Area.Left, row, table.Area.Right};
    const auto meets = [&](const Area& area) { return area.Meets(place); };
    if (row > MaxRow || std::ranges::any_of(sheet.Merges, meets)) return false;
    for (const auto& other : sheet.Tables)
        if (&other != &table && meets(other.Area)) return false;
    for (Position at{row, place.Left}; at.Column <= place.Right && row != totals; at.Column++)
        if (const auto cell = sheet.Find(at); cell && !cell->IsEmpty() && !sheet.Edited.contains(at))
            return false;
    return true;
}

// The first row below the table that was set just now, and how many there are. Others may lie between that were
// left out before. Below an empty row stands what is meant to stay outside, unless it looks like one more
// entry.
std::pair<int, int> rowsSetBelow(const Workbook& book, const Sheet& sheet, const Table& table) {
    const auto holds = [&](int row, bool anything) {
        for (Position at{row, table.Area.Left}; at.Column <= table.Area.Right; at.Column++)
            if (const auto cell = sheet.Find(at);
                cell && !cell->IsEmpty() && (anything || sheet.Edited.contains(at)))
                return true;
        return false;
    };
    int last = sheet.Edited.rbegin()->first.Row;
    for (const auto& other : sheet.Tables)
        if (other.Area.Top > table.Area.Bottom && other.Area.Left <= table.Area.Right &&
            other.Area.Right >= table.Area.Left)
            last = std::min(last, other.Area.Top - 1);
    int first = table.Area.Bottom + 1, count = 0;
    while (first <= last && !holds(first, false) && holds(first, true)) first++;
    if (first <= last && !holds(first, true)) {
        while (first <= last && !holds(first, false)) first++;
        if (first > last || !ListShape(book, sheet, entriesOf(table)).Fits(first)) return {first, 0};
    }
    while (first + count <= last && holds(first + count, false)) count++;
    return {first, count};
}

// Libraries fill a column with one formula and don't mark it as calculated.
bool repeatsFormula(const Sheet& sheet, const Area& rows, int column) {
    Position at{rows.Top, column};
    if (at.Row >= rows.Bottom) return false;
    for (const Cell* above = nullptr; at.Row <= rows.Bottom; at.Row++) {
        const auto cell = sheet.Find(at);
        if (!cell || !cell->Formula || (above && above->Formula->TextAt(at) != cell->Formula->TextAt(at)))
            return false;
        above = cell;
    }
    return true;
}

// As in the applications, a new row continues the calculated columns.
base::Result<> continueRow(Sheet& sheet, const Area& rows, int row, const std::vector<bool>& isCalculated) {
    for (Position at{row, rows.Left}; at.Column <= rows.Right; at.Column++) {
        const auto cell = sheet.Find(at), model = sheet.Find({row - 1, at.Column});
        const std::size_t column = at.Column - rows.Left;
        if (row > rows.Top && (!cell || cell->IsEmpty()) && model && model->Formula &&
            column < isCalculated.size() && isCalculated[column])
            TRY(sheet.SetFormula(at, model->Formula->TextAt(at)));
    }
    return {};
}

// Where the row of totals stands now; 0 when nobody can tell.
int totalsAfterEdit(const Sheet& sheet, const Table& table) {
    for (const auto& list : FindMovedRows(sheet))
        if (list.Written.Left <= table.Area.Right && list.Written.Right >= table.Area.Left)
            if (const auto to = list.To.find(table.Area.Bottom); to != list.To.end()) return to->second;
    return 0;
}

// Whether the row begins with the word that the totals began with. Where that was merely left standing, an
// entry may begin further right: it puts values in place of their formulas.
bool keepsLabel(const Sheet& sheet, const Table& table, int row) {
    const int totals = table.Area.Bottom, right = table.Area.Right;
    const auto holds = [](const Cell* cell) { return cell && !cell->IsEmpty(); };
    int column = table.Area.Left;
    while (column < right && !holds(sheet.FindOld({totals, column})) && !holds(sheet.Find({row, column})))
        column++;
    const auto was = sheet.FindOld({totals, column}), now = sheet.Find({row, column});
    if (!holds(was) || !holds(now) || was->Formula || now->Formula || !was->Stored.IsText() ||
        was->Stored.Plain() != now->Stored.Plain())
        return false;
    if (sheet.Edited.contains({row, column})) return true;
    while (++column <= right) {
        const auto old = sheet.FindOld({row, column}), anew = sheet.Find({row, column});
        if (old && old->Formula && holds(anew) && !anew->Formula) return false;
    }
    return true;
}

// A sum over the table's rows takes in the new ones, too, and what reads another total goes on reading it.
std::string stretched(const std::string& formula, const Area& rows, int last) {
    const Area totals{rows.Bottom + 1, rows.Left, rows.Bottom + 1, rows.Right};
    const auto end = std::to_string(rows.Bottom);
    std::string out;
    for (const auto& token : Tokenize(formula)) {
        auto written = token.Written();
        if (token.Is == Token::Kind::Reference && token.Prefix.empty()) {
            const auto area = *ParseArea(written);
            if (totals.Holds({area.Top, area.Left}) && totals.Holds({area.Bottom, area.Right}))
                written = text::ReplaceAll(written, std::to_string(totals.Top), std::to_string(last + 1));
            else if (written.contains(':') && area.Meets(rows) && area.Bottom == rows.Bottom)
                written.replace(written.size() - end.size(), end.size(), std::to_string(last));
        }
        out += written;
    }
    return out;
}

// Entries were written over the totals, which now stand below. What was written there anew is kept.
base::Result<> lowerTotals(Sheet& sheet, const Area& rows, int to) {
    const int from = rows.Bottom + 1;
    for (int column = rows.Left; column <= rows.Right; column++) {
        const Position old{from, column}, anew{to, column};
        const auto now = sheet.Find(anew);
        if (const auto was = sheet.FindOld(old); was && !was->IsEmpty() && (!now || now->IsEmpty()))
            TRY(was->Formula ? sheet.SetFormula(anew, stretched(was->Formula->TextAt(old), rows, to - 1))
                             : sheet.SetValue(anew, was->Stored));
        if (!sheet.Edited.contains(old)) TRY(sheet.SetValue(old, {}));
    }
    return {};
}

// Besides what their cells hold, a table says itself what its totals are.
void nameTotals(xml::Node root, const Sheet& sheet, const Table& table, int oldRow) {
    const auto written = [](const Cell* cell) {
        return std::pair(cell && cell->Formula ? *cell->Formula->Source : "",
                         cell && !cell->Formula ? cell->Stored.Plain() : "");
    };
    Position at{table.Area.Bottom, table.Area.Left};
    for (auto column : xml::Children(xml::Child(root, "tableColumns"), "tableColumn")) {
        const auto now = written(sheet.Find(at)), was = written(sheet.FindOld({oldRow, at.Column++}));
        if (now == was) continue;
        const auto& [formula, label] = now;
        column.remove_attribute("totalsRowLabel");
        column.remove_attribute("totalsRowFunction");
        column.remove_child(xml::Child(column, "totalsRowFormula"));
        if (!label.empty()) xml::Attribute(column, "totalsRowLabel") = xml::EncodeText(label).c_str();
        if (formula.empty()) continue;
        xml::Attribute(column, "totalsRowFunction") = "custom";
        xml::Ensure(column, "totalsRowFormula", {"calculatedColumnFormula"}).text() = formula.c_str();
    }
}

// Within a table a person types [@Price]. Files name the table: applications take it for an error otherwise.
base::Result<> nameTables(Sheet& sheet) {
    for (const auto& [at, was] : sheet.Edited) {
        const auto cell = sheet.Find(at);
        const auto table = std::ranges::find_if(sheet.Tables, [&](const auto& t) { return t.Area.Holds(at); });
        if (!cell || !cell->Formula || table == sheet.Tables.end()) continue;
        const auto& typed = *cell->Formula->Source;
        std::string named;
        for (const auto& token : Tokenize(typed)) {
            if (token.Is == Token::Kind::Table && token.Body.starts_with('[')) named += table->Name;
            named += token.Written();
        }
        if (named != typed) TRY(sheet.SetFormula(at, named));
    }
    return {};
}

}  // namespace

// Gives how many rows the table took in.
base::Result<int> Workbook::growTable(Sheet& sheet, Table& table) {
    const bool hasTotals = table.TotalRows > 0;
    const int totals = hasTotals ? table.Area.Bottom : 0, moved = hasTotals ? totalsAfterEdit(sheet, table) : 0;
    const auto filter = [&] {
        return AreaName(
            {table.Area.Top, table.Area.Left, table.Area.Bottom - table.TotalRows, table.Area.Right});
    };
    const auto before = entriesOf(table);
    auto rows = before;
    if (moved > rows.Top && moved < totals) {  // rows were taken out
        rows.Bottom = moved - 1;
    } else if (!hasTotals || moved != totals) {
        std::vector<bool> isCalculated;
        const auto document = TRY(ParsePart(package, table.Part));
        for (auto column :
             xml::Children(xml::Child(document.document_element(), "tableColumns"), "tableColumn"))
            isCalculated.push_back(xml::Child(column, "calculatedColumnFormula") ||
                                   repeatsFormula(sheet, rows, rows.Left + isCalculated.size()));
        ListShape shape(*this, sheet, rows);
        // Totals are lost where an entry is taken for them; a note below a table without them is just left out.
        const auto joins = [&](int row) {
            if (moved > 0) return row < moved;
            return hasTotals ? shape.IsEntry(row) && !keepsLabel(sheet, table, row) : shape.Fits(row);
        };
        while (isFree(sheet, table, rows.Bottom + 1, totals) && joins(rows.Bottom + 1)) {
            rows.Bottom++;
            shape.TakeIn();
        }
        if (hasTotals && rows != before) {
            const int next = rows.Bottom + 1;
            if (moved <= 0 && (!isFree(sheet, table, next, 0) ||
                               !(shape.IsEmptyOrTotal(next) || keepsLabel(sheet, table, next))))
                return base::Error(fmt::format(
                    "sheet {}: row {} holds the totals of the table {}, and no other row fits in above them, "
                    "since row {} is not empty; first write what stands there further down",
                    text::Quote(sheet.Name), totals, table.Name, next));
            TRY(lowerTotals(sheet, before, next));
        }
        for (int row = before.Bottom + 1; row <= rows.Bottom; row++)
            TRY(continueRow(sheet, rows, row, isCalculated));
    }
    table.Area.Bottom = rows.Bottom + table.TotalRows;
    table.IsResized = table.IsResized || rows != before;
    const bool isWritten =
        sheet.Edited.lower_bound({totals, rows.Left}) != sheet.Edited.upper_bound({totals, rows.Right});
    if (rows != before || (hasTotals && isWritten))
        TRY(ChangePart(package, table.Part, [&](xml::Node root) {
            xml::Attribute(root, "ref") = AreaName(table.Area).c_str();
            if (auto list = xml::Child(root, "autoFilter")) xml::Attribute(list, "ref") = filter().c_str();
            if (hasTotals) nameTotals(root, sheet, table, totals);
        }));
    return std::max(rows.Bottom - before.Bottom, 0);
}

base::Result<std::vector<RowsBelow>> Workbook::GrowTables() {
    std::vector<RowsBelow> all;
    for (auto& sheet : Sheets) {
        if (sheet.Edited.empty()) continue;
        for (auto& table : sheet.Tables) {
            const int joined = TRY(growTable(sheet, table));
            const auto [first, leftOut] = rowsSetBelow(*this, sheet, table);
            if (joined + leftOut > 0)
                all.emplace_back(table.Name, table.Area.Bottom - table.TotalRows - joined + 1, joined, first,
                                 leftOut, table.TotalRows > 0);
        }
        TRY(nameTables(sheet));
    }
    return all;
}

}  // namespace xlsx
