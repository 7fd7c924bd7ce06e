// Lets tables take in the rows that were set right below them.
#include <cmath>
#include <set>

#include "base/text.h"
#include "xlsx/formula.h"
#include "xlsx/parts.h"
#include "xlsx/workbook.h"

namespace xlsx {
namespace {

// A total below the table must stay below it: inside, it would count itself.
bool isTotal(const Sheet& sheet, const Table& table, Position at) {
    const auto& cell = *sheet.Find(at);
    if (!cell.Formula) return false;
    const auto text = cell.Formula->TextAt(at);
    const auto above = sheet.Find({at.Row - 1, at.Column});
    if (above && above->Formula && at.Row - 1 > table.Area.Top && above->Formula->TextAt(at) == text)
        return false;
    const int top = table.Area.Top + table.HeaderRows;
    int first = MaxRow, last = 0;  // of the rows that it names
    bool namesMore = false;        // so =D2+B3-C3 goes on from the row above
    for (const auto& token : Tokenize(text)) {
        if (token.Is == Token::Kind::Table && !token.Body.contains("[#This Row]")) return true;
        if (token.Is == Token::Kind::Number || token.Is == Token::Kind::Table) namesMore = true;
        if (token.Is != Token::Kind::Reference) continue;
        const auto area = *ParseArea(token.Body);
        const bool isHere = token.Prefix.empty() || text::EqualFold(token.SheetName(), sheet.Name);
        if (isHere && area.Meets(table.Area) && area.Bottom >= top) {
            first = std::min(first, std::max(area.Top, top));
            last = std::max(last, std::min(area.Bottom, table.Area.Bottom));
        } else {
            namesMore = true;
        }
    }
    return first < last || (first == last && top == table.Area.Bottom && !namesMore);
}

Area rowBelow(const Table& table, int distance = 1) {
    return {table.Area.Bottom + distance, table.Area.Left, table.Area.Bottom + distance, table.Area.Right};
}

bool holdsTotal(const Sheet& sheet, const Table& table) {  // in the row below it
    const auto row = rowBelow(table);
    for (Position at{row.Top, row.Left}; at.Column <= row.Right; at.Column++)
        if (sheet.Find(at) && isTotal(sheet, table, at)) return true;
    return false;
}

// Whether the row below holds a total that was typed as a number: inside, it would count twice.
bool repeatsSum(const Sheet& sheet, const Table& table) {
    const auto row = rowBelow(table);
    for (int column = row.Left; column <= row.Right; column++) {
        const auto numberAt = [&](int at) {
            const auto cell = sheet.Find({at, column});
            return cell && cell->Stored.IsNumber() ? cell->Stored.Number() : 0;
        };
        double sum = 0;
        int count = 0;
        for (int above = table.Area.Top + table.HeaderRows; above <= table.Area.Bottom; above++) {
            sum += numberAt(above);
            count += numberAt(above) != 0;
        }
        if (count > 1 && sum != 0 && std::abs(sum - numberAt(row.Top)) < 0.005) return true;
    }
    return false;
}

// Whether all that the row holds below the table was set just now, with most of the `needed` columns among it:
// an invoice may still be unpaid.
bool joins(const Sheet& sheet, const Table& table, const std::set<Position>& edited,
           const std::set<int>& needed) {
    const auto row = rowBelow(table);
    if (row.Top > MaxRow ||
        std::ranges::any_of(sheet.Merges, [&](const auto& merged) { return merged.Meets(row); }) ||
        std::ranges::any_of(sheet.Tables, [&](const auto& other) { return other.Area.Meets(row); }))
        return false;
    bool any = false;
    std::size_t missing = 0;
    for (Position at{row.Top, row.Left}; at.Column <= row.Right; at.Column++) {
        const auto cell = sheet.Find(at);
        if (!cell || cell->IsEmpty()) {
            missing += needed.contains(at.Column);
            continue;
        }
        if (!edited.contains(at) || isTotal(sheet, table, at)) return false;
        any = true;
    }
    return any && (missing == 0 || (4 * missing <= needed.size() && !repeatsSum(sheet, table)));
}

// The first one's distance, and how many: others may lie between that were left out before.
std::pair<int, int> rowsSetBelow(const Sheet& sheet, const Table& table, const std::set<Position>& edited) {
    const auto isSet = [&](const Area& row) {
        return std::any_of(edited.lower_bound({row.Top, row.Left}), edited.upper_bound({row.Top, row.Right}),
                           [&](Position at) {
                               const auto cell = sheet.Find(at);
                               return cell && !cell->IsEmpty();
                           });
    };
    const auto holdsAny = [&](const Area& row) {
        for (Position at{row.Top, row.Left}; at.Column <= row.Right; at.Column++)
            if (const auto cell = sheet.Find(at); cell && !cell->IsEmpty()) return true;
        return false;
    };
    int first = 1, count = 0;
    while (!isSet(rowBelow(table, first)) && holdsAny(rowBelow(table, first))) first++;
    while (isSet(rowBelow(table, first + count))) count++;
    return {first, count};
}

// Libraries fill a column with one formula and don't mark it as calculated.
bool repeatsFormula(const Sheet& sheet, const Table& table, int column) {
    Position at{table.Area.Top + table.HeaderRows, column};
    if (at.Row >= table.Area.Bottom) return false;
    for (const Cell* above = nullptr; at.Row <= table.Area.Bottom; at.Row++) {
        const auto cell = sheet.Find(at);
        if (!cell || !cell->Formula || (above && above->Formula->TextAt(at) != cell->Formula->TextAt(at)))
            return false;
        above = cell;
    }
    return true;
}

// A note or the first word of a total leaves columns empty that no row of the table does. Calculated ones are
// continued.
std::set<int> columnsToFill(const Sheet& sheet, const Table& table, const std::vector<bool>& isCalculated) {
    std::set<int> columns;
    for (int column = table.Area.Left; column <= table.Area.Right; column++) {
        const std::size_t index = column - table.Area.Left;
        if (index < isCalculated.size() && isCalculated[index]) continue;
        Position at{table.Area.Top + table.HeaderRows, column};
        for (; at.Row <= table.Area.Bottom; at.Row++)
            if (const auto cell = sheet.Find(at); !cell || cell->IsEmpty()) break;
        if (at.Row > table.Area.Bottom) columns.insert(column);
    }
    return columns;
}

// As in the applications, the new row continues the table's calculated columns and its formats.
base::Result<> continueRow(Sheet& sheet, const Table& table, const std::vector<bool>& isCalculated) {
    for (Position at{table.Area.Bottom, table.Area.Left}; at.Column <= table.Area.Right; at.Column++) {
        const Position above{at.Row - 1, at.Column};
        if (above.Row < table.Area.Top + table.HeaderRows) continue;
        const auto cell = sheet.Find(at), model = sheet.Find(above);
        const std::size_t column = at.Column - table.Area.Left;
        if ((!cell || cell->IsEmpty()) && model && model->Formula && column < isCalculated.size() &&
            isCalculated[column])
            TRY(sheet.SetFormula(at, model->Formula->TextAt(at)));
        if (sheet.StyleAt(at) == 0 && sheet.StyleAt(above) != 0) sheet.SetStyle(at, sheet.StyleAt(above));
    }
    return {};
}

// Within a table a person types [@Price]. Files name the table: applications take it for an error otherwise.
base::Result<> nameTables(Sheet& sheet) {
    const std::set<Position> edited(sheet.Edited.begin(), sheet.Edited.end());
    for (const auto at : edited) {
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

base::Result<std::vector<RowsBelow>> Workbook::GrowTables() {
    std::vector<RowsBelow> all;
    for (auto& sheet : Sheets) {
        const std::set<Position> edited(sheet.Edited.begin(), sheet.Edited.end());
        for (auto& table : sheet.Tables) {
            if (edited.empty()) break;
            std::vector<bool> isCalculated;
            const auto document = TRY(ParsePart(package, table.Part));
            for (auto column :
                 xml::Children(xml::Child(document.document_element(), "tableColumns"), "tableColumn"))
                isCalculated.push_back(xml::Child(column, "calculatedColumnFormula") ||
                                       repeatsFormula(sheet, table, table.Area.Left + isCalculated.size()));
            // Nobody can put a row in between: a new one is written over the row of totals, and that below it.
            const auto whole = table;
            table.Area.Bottom -= table.TotalRows;
            table.TotalRows = 0;
            const auto needed = columnsToFill(sheet, table, isCalculated);
            if (whole.TotalRows > 0 && (!joins(sheet, table, edited, needed) || repeatsSum(sheet, table)))
                table = whole;

            const auto [first, set] = rowsSetBelow(sheet, table, edited);
            if (set == 0) continue;
            auto& below = all.emplace_back(table.Name, table.Area.Bottom + first, 0, set, table.TotalRows > 0);
            if (table.TotalRows > 0) continue;
            while (joins(sheet, table, edited, needed)) {
                table.Area.Bottom++;
                below.Joined++;
                below.LeftOut--;
                TRY(continueRow(sheet, table, isCalculated));
            }
            if (below.Joined == 0) continue;
            const auto filtered = AreaName(table.Area);
            if (whole.TotalRows > 0 && below.LeftOut > 0 && holdsTotal(sheet, table)) {
                table.Area.Bottom++;
                table.TotalRows = 1;
                below.LeftOut--;
            }
            TRY(ChangePart(package, table.Part, [&](xml::Node root) {
                xml::Attribute(root, "ref") = AreaName(table.Area).c_str();
                if (whole.TotalRows > 0) xml::Attribute(root, "totalsRowCount") = table.TotalRows;
                if (auto filter = xml::Child(root, "autoFilter"))
                    xml::Attribute(filter, "ref") = filtered.c_str();
            }));
        }
        TRY(nameTables(sheet));
    }
    return all;
}

}  // namespace xlsx
