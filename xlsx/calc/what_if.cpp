/*
 * Tells whether an edit can reach the results of a what-if table. RestsOnEdits collects the ranges
 * that the table's formula names and hands them to a search, which follows formulas from cell to
 * cell until it meets an edited one or has nothing left to read. The search keeps its state
 * between calls: what one range led to is not visited again for the next, since an edit found
 * there would have ended it all.
 */
#include "xlsx/calc/what_if.h"

#include "xlsx/calc/references.h"

namespace xlsx {
namespace {

class search {
public:
    explicit search(const Workbook& book) : book(book), unseen(book.Sheets.size()) {
        for (int index = 0; index < std::ssize(book.Sheets); index++) {
            const auto& sheet = book.Sheets[index];
            for (const auto& [column, cells] : sheet.Columns)
                for (const auto& [row, cell] : cells)
                    if (cell.Formula) unseen[index][column].insert(unseen[index][column].end(), row);
            for (const auto& [at, from] : sheet.Filled) unseen[index][at.Column].insert(at.Row);
            for (const auto& [at, was] : sheet.Edited) {
                unseen[index][at.Column].insert(at.Row);
                edited.insert({index, at});
            }
        }
    }

    // A cell that is no longer unseen is neither taken for an edit nor followed.
    void Leave(const Range& cell) { unseen[cell.Sheet][cell.Area.Left].erase(cell.Area.Top); }

    bool FindsEdit(const Range& range) {
        if (meetsEdit(range)) return true;
        // A list of work instead of recursion, so that long chains of formulas do not deepen the
        // stack.
        while (!texts.empty()) {
            const auto [from, formula] = std::move(texts.back());
            texts.pop_back();
            for (const auto& token : TokensRead(formula, Reads::Perhaps)) {
                const auto name = token.Is == Token::Kind::Name ? FindName(book, token, from.Sheet) : nullptr;
                if (name) follow(from, name);
                const auto read = CellsRead(book, token, from);
                if (std::ranges::any_of(read.Ranges, [&](const Range& cells) { return meetsEdit(cells); }))
                    return true;
            }
        }
        return false;
    }

private:
    void follow(Place from, const DefinedName* name = nullptr) {
        // The name is part of the key because its relative references mean other cells elsewhere:
        // they are written as seen from A1, and move by 4 rows and 2 columns for C5. Circles end
        // here too.
        if (!followed.emplace(from, name).second) return;
        texts.emplace_back(from, name ? Shifted(name->Formula, from.At.Row - 1, from.At.Column - 1)
                                      : book.Sheets[from.Sheet].Find(from.At)->Formula->TextAt(from.At));
    }

    bool meetsEdit(const Range& range) {
        const auto& sheet = book.Sheets[range.Sheet];
        auto& columns = unseen[range.Sheet];
        for (auto column = columns.lower_bound(range.Area.Left);
             column != columns.end() && column->first <= range.Area.Right; ++column) {
            auto& rows = column->second;
            // Rows are taken out as they are passed, so that overlapping ranges do not visit them
            // twice.
            for (auto row = rows.lower_bound(range.Area.Top); row != rows.end() && *row <= range.Area.Bottom;
                 row = rows.erase(row)) {
                Position at{*row, column->first};
                if (edited.contains({range.Sheet, at})) return true;
                // For a cell that an array fills, follow needs the place of the array's formula.
                if (const auto array = sheet.Filled.find(at); array != sheet.Filled.end()) at = array->second;
                follow({range.Sheet, at});
            }
        }
        return false;
    }

    const Workbook& book;
    std::set<Place> edited;
    std::vector<std::map<int, std::set<int>>> unseen;  // rows by column: formulas, and what was edited
    std::set<std::pair<Place, const DefinedName*>> followed;
    std::vector<std::pair<Place, std::string>> texts;  // of these, where what they read was not looked at yet
};

}  // namespace

bool RestsOnEdits(const Workbook& book, Place table) {
    std::vector<Range> named;  // one or two input cells, then the formulas, then one or two rows of values
    for (const auto& token :
         TokensRead(*book.Sheets[table.Sheet].Find(table.At)->Formula->Source, Reads::Perhaps))
        std::ranges::copy(CellsRead(book, token, table).Ranges, std::back_inserter(named));
    // One input makes three ranges, and 3 / 2 gives 1, the index of the formulas; two inputs make
    // five, and 5 / 2 gives 2.
    const auto inputs = named.size() / 2;
    search edits(book);
    for (auto at = inputs + 1; at < named.size(); at++)
        if (edits.FindsEdit(named[at])) return true;
    // Only now, since the values may themselves rest on what the input cells hold, whereas the
    // formulas see the values in their place.
    for (std::size_t at = 0; at < inputs; at++) edits.Leave(named[at]);
    return edits.FindsEdit(named[inputs]);
}

}  // namespace xlsx
