// Lets tables take in the rows that were set right below them.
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
    return std::ranges::any_of(Tokenize(text), [&](const Token& token) {
        if (token.Is == Token::Kind::Table) return !token.Body.contains("[#This Row]");
        if (token.Is != Token::Kind::Reference) return false;
        const auto area = *ParseArea(token.Body);
        const bool isHere = token.Prefix.empty() || text::EqualFold(token.SheetName(), sheet.Name);
        return isHere && area.Height() > 1 && area.Meets(table.Area);
    });
}

// Whether all that the row holds below the table was set just now.
bool joins(const Sheet& sheet, const Table& table, const std::set<Position>& edited) {
    const Area row{table.Area.Bottom + 1, table.Area.Left, table.Area.Bottom + 1, table.Area.Right};
    if (row.Top > MaxRow ||
        std::ranges::any_of(sheet.Merges, [&](const auto& merged) { return merged.Meets(row); }) ||
        std::ranges::any_of(sheet.Tables, [&](const auto& other) { return other.Area.Meets(row); }))
        return false;
    bool any = false;
    for (Position at{row.Top, row.Left}; at.Column <= row.Right; at.Column++) {
        const auto cell = sheet.Find(at);
        if (!cell || cell->IsEmpty()) continue;
        if (!edited.contains(at) || isTotal(sheet, table, at)) return false;
        any = true;
    }
    return any;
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

base::Result<> Workbook::GrowTables() {
    for (auto& sheet : Sheets) {
        const std::set<Position> edited(sheet.Edited.begin(), sheet.Edited.end());
        for (auto& table : sheet.Tables) {
            if (edited.empty() || table.TotalRows > 0 || !joins(sheet, table, edited)) continue;
            std::vector<bool> isCalculated;
            const auto document = TRY(ParsePart(package, table.Part));
            for (auto column :
                 xml::Children(xml::Child(document.document_element(), "tableColumns"), "tableColumn"))
                isCalculated.push_back(xml::Child(column, "calculatedColumnFormula") ||
                                       repeatsFormula(sheet, table, table.Area.Left + isCalculated.size()));
            while (joins(sheet, table, edited)) {
                table.Area.Bottom++;
                TRY(continueRow(sheet, table, isCalculated));
            }
            TRY(ChangePart(package, table.Part, [&](xml::Node root) {
                const auto area = AreaName(table.Area);
                xml::Attribute(root, "ref") = area.c_str();
                if (auto filter = xml::Child(root, "autoFilter")) xml::Attribute(filter, "ref") = area.c_str();
            }));
        }
        TRY(nameTables(sheet));
    }
    return {};
}

}  // namespace xlsx
