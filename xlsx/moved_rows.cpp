/*
 * Works out from the cells before and after an edit which row each rewritten row came from.
 * FindMovedRows splits the edited area into lists side by side and gives each to a comparison,
 * which turns its rows into words, old and new. Find first tries whether the names stayed in
 * place; if not, it pairs equal rows and then similar ones among the rest. Inside, rows go by
 * their position in `rows`; only the results carry row numbers of the sheet.
 */
#include "xlsx/moved_rows.h"

#include <cmath>
#include <set>
#include <string>

#include "base/text.h"

namespace xlsx {
namespace {

// What a row is known by: its cells. Formulas follow from the others.
using Row = std::vector<std::string>;

// A calculated cell gives the same empty word as a missing one, so a changed result does not make
// a row look different.
std::string wordOf(const Cell* cell) {
    return cell && !cell->Formula ? std::string(text::Trim(cell->Stored.Plain())) : "";
}

bool isEmpty(const Cell* cell) { return !cell || cell->IsEmpty(); }

// The columns of each list that was written in, headings and all: an empty column ends a list.
std::vector<Area> listsWritten(const Sheet& sheet) {
    std::set<int> rows;  // that hold or held something
    for (const auto& [column, cells] : sheet.Columns)
        for (const auto& [row, cell] : cells)
            if (!cell.IsEmpty() || !isEmpty(sheet.FindOld({row, column}))) rows.insert(row);
    // Needs at least one edited cell, which FindMovedRows has made sure of. The top then climbs
    // over filled rows, so that headings help to tell which columns belong together.
    int top = sheet.Edited.begin()->first.Row;
    const int bottom = sheet.Edited.rbegin()->first.Row;
    while (rows.contains(top - 1)) top--;

    std::vector<Area> lists;
    for (const auto& [column, cells] : sheet.Columns) {
        const auto end = cells.upper_bound(bottom);
        // Cells that were emptied by the edit still count as filled here, or clearing a column
        // would split its list in two.
        if (std::all_of(cells.lower_bound(top), end, [&](const auto& cell) {
                return cell.second.IsEmpty() && isEmpty(sheet.FindOld({cell.first, column}));
            }))
            continue;
        // Filled columns 1, 2 and 4 make two lists, 1 to 2 and 4. Top and Bottom start at the
        // wrong ends so that the loop below can narrow them to the edited rows; a list without any
        // keeps Bottom 0 and is dropped.
        if (lists.empty() || lists.back().Right != column - 1) lists.push_back({MaxRow, column, 0, column});
        lists.back().Right = column;
    }
    for (auto& list : lists)
        for (const auto& [at, was] : sheet.Edited)
            if (at.Column >= list.Left && at.Column <= list.Right) {
                list.Top = std::min(list.Top, at.Row);
                list.Bottom = std::max(list.Bottom, at.Row);
            }
    std::erase_if(lists, [](const Area& list) { return list.Bottom == 0; });
    return lists;
}

// "No." says which row it is, whoever stands there.
bool countsRows(const Sheet& sheet, const std::vector<int>& rows, int column) {
    std::optional<double> offset;
    int count = 0;
    for (const int row : rows)
        for (const auto cell : {sheet.FindOld({row, column}), sheet.Find({row, column})}) {
            if (isEmpty(cell)) continue;
            if (cell->Formula || !cell->Stored.IsNumber()) return false;
            // Rows 5, 6 and 7 that hold 1, 2 and 3 all give 4. Old and new cells must agree on it,
            // since such a column looks the same after a sort.
            const double own = row - cell->Stored.Number();
            if (own < 0 || offset.value_or(own) != own) return false;
            offset = own;
            count++;
        }
    // Old and new cells count separately: two rows numbered before and after make 4, while a
    // single row makes 2 and proves nothing.
    return count > 2;
}

class comparison {
public:
    comparison(const Sheet& sheet, const Area& list) : sheet(sheet), list(list) {
        std::set<int> written;
        for (const auto& [at, was] : sheet.Edited)
            if (list.Holds(at)) written.insert(at.Row);
        rows.assign(written.begin(), written.end());
        for (int column = list.Left; column <= list.Right; column++) {
            const bool any = std::ranges::any_of(rows, [&](int row) {
                return wordOf(sheet.Find({row, column})) + wordOf(sheet.FindOld({row, column})) != "";
            });
            const auto edited = std::ranges::count_if(rows, [&](int row) {
                return sheet.Edited.contains({row, column});
            });
            const bool isWritten = 2 * edited >= std::ssize(rows), counts = countsRows(sheet, rows, column);
            // A written column is left out if it only counts rows, as its numbers stay while the
            // rows move. One that was not written is left out only when hidden.
            if (!any || (isWritten ? counts : sheet.ColumnAt(column).Hidden)) continue;
            // The days of a duty roster stay, whoever has them now.
            if (columns.empty() && !isWritten && !counts) {
                // Without rows, Find reports nothing as moved. This happens when the first column
                // that could name the rows was left alone.
                rows.clear();
                return;
            }
            isWhole = isWhole && isWritten;
            columns.push_back(column);
        }
        for (const int row : rows) {
            auto &old = before.emplace_back(), &anew = now.emplace_back();
            for (const int column : columns) {
                old.push_back(wordOf(sheet.FindOld({row, column})));
                anew.push_back(wordOf(sheet.Find({row, column})));
            }
            // A row without words would be passed over as blank, so its formulas stand in for
            // them.
            if (isBlank(old)) old = formulasIn(row, &Sheet::FindOld);
            if (isBlank(anew)) anew = formulasIn(row, &Sheet::Find);
        }
    }

    MovedRows Find() {
        MovedRows found{.Written = list};
        if (namesStay()) {
            for (std::size_t at = 0; at < rows.size(); at++) {
                if (isBlank(now[at])) continue;
                found.From[rows[at]] = isBlank(before[at]) ? 0 : rows[at];
                if (!isBlank(before[at])) found.To[rows[at]] = rows[at];
            }
            return found;
        }
        // The order matters: pairEqual fills `gone` and `added`, and pairSimilar works on nothing
        // else.
        pairEqual(found);
        pairSimilar(found);
        for (int column = list.Left; found.Any() && column <= list.Right; column++)
            if (isLeftBehind(found, column)) found.LeftBehind.push_back(column);
        return found;
    }

private:
    static bool isBlank(const Row& row) { return std::ranges::all_of(row, &std::string::empty); }

    Row formulasIn(int row, const Cell* (Sheet::*find)(Position) const) const {  // of totals without a word
        Row formulas;
        for (const int column : columns) {
            const auto cell = (sheet.*find)({row, column});
            formulas.push_back(cell && cell->Formula ? "=" + cell->Formula->TextAt({row, column}) : "");
        }
        return formulas;
    }

    // A day whose hours are entered anew is the same day, even if another one had these hours before.
    bool namesStay() const {
        std::set<std::string> names;
        for (std::size_t at = 0; at < rows.size(); at++) {
            if (columns.empty() || !sheet.Edited.contains({rows[at], columns[0]})) return false;
            if (isBlank(before[at])) continue;  // set below the others
            const auto& name = now[at][0];
            if (name.empty() || name != before[at][0] || !names.insert(name).second) return false;
        }
        return !names.empty();
    }

    // One row is enough: if row 5 now holds what was in row 3, but its unwritten note is not the
    // one that row 3 had, the note stands beside the wrong entry. For a new row, any word here is
    // left behind. Formulas don't count.
    bool isLeftBehind(const MovedRows& found, int column) const {
        return !countsRows(sheet, rows, column) && std::ranges::any_of(found.From, [&](const auto& moved) {
            const auto [row, from] = moved;
            const auto cell = sheet.Find({row, column});
            return row != from && !sheet.Edited.contains({row, column}) && !(cell && cell->Formula) &&
                   wordOf(cell) != (from > 0 ? wordOf(sheet.FindOld({from, column})) : "");
        });
    }

    // Rows that are wholly alike keep their order, as in every sort. With one more or less, nobody can tell.
    void pairEqual(MovedRows& found) {
        std::map<Row, std::pair<std::vector<int>, std::vector<int>>> places;
        for (int at = 0; at < std::ssize(rows); at++) {
            places[before[at]].first.push_back(at);
            places[now[at]].second.push_back(at);
        }
        for (const auto& [row, pair] : places) {
            const auto& [old, anew] = pair;
            if (isBlank(row)) continue;
            // Two alike rows at 4 and 9 that are now at 5 and 6 pair as 4 with 5 and 9 with 6. Two
            // that became three get no entry at all, which leaves them undecided.
            for (std::size_t at = 0; old.size() == anew.size() && at < old.size(); at++) {
                found.From[rows[anew[at]]] = rows[old[at]];
                found.To[rows[old[at]]] = rows[anew[at]];
            }
            if (old.empty() || anew.empty()) {
                gone.insert(old.begin(), old.end());
                added.insert(anew.begin(), anew.end());
            }
        }
    }

    // A telephone number may have been corrected in the same edit. The first cell mostly names the row, and
    // counts twice; but not against columns that were left as they are.
    int likeness(const Row& a, const Row& b) const {
        int equal = 0, ofA = 0, ofB = 0;
        for (std::size_t at = 0; at < a.size(); at++) {
            const int weight = at == 0 && isWhole ? 2 : 1;
            ofA += a[at].empty() ? 0 : weight;
            ofB += b[at].empty() ? 0 : weight;
            equal += a[at].empty() || a[at] != b[at] ? 0 : weight;
        }
        // More than half of the fuller row must agree. With four filled columns and a name that
        // counts twice, the weight is 5: one corrected number leaves 4, and 8 > 5 passes; the name
        // alone gives 2, and 4 > 5 fails.
        return 2 * equal > std::max(ofA, ofB) ? equal : 0;
    }

    void pairSimilar(MovedRows& found) {
        constexpr std::size_t common = 20;  // a word of so many rows tells none of them
        std::map<std::pair<std::size_t, std::string>, std::set<int>> withWord;
        for (const int old : gone)
            for (std::size_t at = 0; at < columns.size(); at++)
                if (!before[old][at].empty()) withWord[{at, before[old][at]}].insert(old);

        struct best {
            int Likeness = 0, Other = -1;  // -1: several are as good
            void Offer(int likeness, int other) {
                // Offers of 3, 3 and 4 leave the last one as the best: a tie is forgotten as soon
                // as something better comes.
                if (likeness < Likeness || likeness == 0) return;
                Other = likeness == Likeness ? -1 : other;
                Likeness = likeness;
            }
        };
        std::map<int, best> ofOld, ofNew;
        for (const int anew : added) {
            // A set, because an old row offered twice would tie with itself. The same place is
            // tried even if its words are too common to be looked up.
            std::set<int> candidates;
            if (gone.contains(anew)) candidates.insert(anew);
            for (std::size_t at = 0; at < columns.size(); at++)
                if (const auto rows = withWord.find({at, now[anew][at]});
                    rows != withWord.end() && rows->second.size() <= common)
                    candidates.insert(rows->second.begin(), rows->second.end());
            for (const int old : candidates) {
                const int like = likeness(before[old], now[anew]);
                ofNew[anew].Offer(like, old);
                ofOld[old].Offer(like, anew);
            }
        }
        const auto settle = [&](const std::set<int>& all, std::map<int, best>& own, std::map<int, best>& others,
                                std::map<int, int>& places) {
            for (const int at : all) {
                const auto& [like, other] = own[at];
                // Reads 0 if nothing is alike or the best match has a better one itself. Two that
                // are each other's best are paired. A tie on either side falls through both
                // branches and leaves no entry.
                if (like == 0 || (other >= 0 && others[other].Likeness > like))
                    places[rows[at]] = 0;
                else if (other >= 0 && others[other].Other == at)
                    places[rows[at]] = rows[other];
            }
        };
        settle(added, ofNew, ofOld, found.From);
        settle(gone, ofOld, ofNew, found.To);
    }

    const Sheet& sheet;
    const Area list;
    bool isWhole = true;  // all of its columns were written
    std::vector<int> rows, columns;
    std::vector<Row> before, now;  // in the order of `rows`, as the two below name them
    std::set<int> gone, added;     // that have no equal
};

}  // namespace

bool MovedRows::Any() const {
    // New rows and those that kept their place don't count as moved.
    return std::ranges::any_of(From, [](const auto& row) { return row.second > 0 && row.second != row.first; });
}

std::vector<MovedRows> FindMovedRows(const Sheet& sheet) {
    std::vector<MovedRows> all;
    if (sheet.Edited.empty()) return all;
    for (const auto& list : listsWritten(sheet)) all.push_back(comparison(sheet, list).Find());
    return all;
}

}  // namespace xlsx
