// Keeps the names of a table's columns the same as its heading cells.
#include <fmt/format.h>

#include <set>

#include "base/text.h"
#include "xlsx/formula.h"
#include "xlsx/parts.h"
#include "xlsx/workbook.h"

namespace xlsx {
namespace {

constexpr std::size_t maxColumnName = 255;

using Renamed = std::map<std::string, std::string>;  // by the old name in small letters

// A heading is a text that no other one has. As in the applications, an empty one becomes "Column3" and a
// second "Price" becomes "Price2".
base::Result<Renamed> renameColumns(const Workbook& book, Sheet& sheet, Table& table) {
    std::set<std::string> taken;
    std::vector<Position> changed;
    for (Position at{table.Area.Top, table.Area.Left}; const auto& name : table.Columns) {
        const auto cell = sheet.Find(at);
        // What is set here never is a shared text.
        const bool stays =
            !cell || cell->SharedText >= 0 || (cell->Stored.IsText() && cell->Stored.Text() == name);
        if (stays)
            taken.insert(text::Lower(name));
        else
            changed.push_back(at);
        at.Column++;
    }
    Renamed renamed;
    for (const auto at : changed) {
        const auto& cell = *sheet.Find(at);
        const int index = at.Column - table.Area.Left;
        auto wanted = book.Shown(cell.Stored, cell.Style);
        if (cell.Formula || text::CountRunes(wanted) > maxColumnName)
            return base::Error(
                fmt::format("{} is a heading of the table {}: it takes a text of {} characters at most",
                            CellName(at), table.Name, maxColumnName));
        if (wanted.empty()) wanted = fmt::format("Column{}", index + 1);
        auto name = wanted;
        for (int number = 2; !taken.insert(text::Lower(name)).second; number++)
            name = wanted + std::to_string(number);
        TRY(sheet.SetValue(at, name));
        renamed[text::Lower(table.Columns[index])] = name;
        table.Columns[index] = name;
    }
    return renamed;
}

void followInCells(Sheet& sheet, bool ownSheet, const Table& table, const Renamed& renamed) {
    using Source = std::shared_ptr<const std::string>;
    std::map<Source, Source> known;  // cells that share a formula go on sharing it
    for (auto& [column, cells] : sheet.Columns)
        for (auto& [row, cell] : cells) {
            if (!cell.Formula) continue;
            auto& source = cell.Formula->Source;
            auto& anew = known[source];
            if (!anew) {
                const bool inTable = ownSheet && table.Area.Holds({row, column});
                anew = std::make_shared<const std::string>(
                    WithColumnsRenamed(*source, table.Name, inTable, renamed));
            }
            sheet.Changed = sheet.Changed || *anew != *source;
            source = anew;
        }
}

// A column may have formulas of its own, for new rows and for its total.
base::Result<> followInTable(Package& package, const Table& other, const Table& table, const Renamed& renamed) {
    return ChangePart(package, other.Part, [&](xml::Node root) {
        const auto columns = xml::Children(xml::Child(root, "tableColumns"), "tableColumn");
        for (std::size_t index = 0; index < columns.size(); index++) {
            const auto name = text::ReplaceAll(xml::EncodeText(other.Columns[index]), "\n", "_x000a_");
            xml::Attribute(columns[index], "name") = name.c_str();
            for (const auto kind : {"calculatedColumnFormula", "totalsRowFormula"})
                if (auto formula = xml::Child(columns[index], kind).text())
                    formula = WithColumnsRenamed(formula.get(), table.Name, &other == &table, renamed).c_str();
        }
    });
}

base::Result<> followInNames(Package& package, std::vector<DefinedName>& names, const Table& table,
                             const Renamed& renamed) {
    for (auto& name : names) name.Formula = WithColumnsRenamed(name.Formula, table.Name, false, renamed);
    return ChangePart(package, MainPart, [&](xml::Node root) {
        for (auto name : xml::Children(xml::Child(root, "definedNames"), "definedName"))
            name.text() = WithColumnsRenamed(name.text().get(), table.Name, false, renamed).c_str();
    });
}

}  // namespace

base::Result<> Workbook::FollowHeadings() {
    for (auto& sheet : Sheets)
        for (auto& table : sheet.Tables) {
            if (!sheet.Changed || table.HeaderRows == 0) continue;
            const auto renamed = TRY(renameColumns(*this, sheet, table), "sheet " + text::Quote(sheet.Name));
            if (renamed.empty()) continue;
            TRY(followInNames(package, Names, table, renamed));
            for (auto& other : Sheets) {
                followInCells(other, &other == &sheet, table, renamed);
                for (const auto& each : other.Tables) TRY(followInTable(package, each, table, renamed));
            }
        }
    return {};
}

}  // namespace xlsx
