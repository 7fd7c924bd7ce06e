#include "assistant/tools/office/sheet_effects.h"

#include <fmt/format.h>

#include "base/text_forms.h"
#include "xlsx/calc/choices.h"
#include "xlsx/calc/references.h"
#include "xlsx/moved_rows.h"

namespace tools {
namespace {

using xlsx::Place;
using xlsx::Position;

constexpr std::size_t maxNamed = 20, maxShownRunes = 40;

std::string listed(std::vector<std::string> cells) {
    const auto more = cells.size() > maxNamed ? cells.size() - maxNamed : 0;
    cells.resize(cells.size() - more);
    return text::Join(cells, ", ") + (more ? fmt::format(" and {} more", more) : "");
}

// "\n\nNegative times: S!A1, S!A2. More." Nothing, when there are none.
std::string paragraph(std::string_view before, std::vector<std::string> cells, std::string_view after) {
    return cells.empty() ? "" : fmt::format("\n\n{}: {}.{}", before, listed(std::move(cells)), after);
}

std::string nameOf(const xlsx::Workbook& book, Place place) {
    return fmt::format("{}!{}", book.Sheets[place.Sheet].Name, xlsx::CellName(place.At));
}

std::string shownAt(const xlsx::Workbook& book, Place place) {
    const auto cell = book.Sheets[place.Sheet].Find(place.At);
    return cell ? text::Fit(text::OneLine(book.Shown(cell->Stored, cell->Style)), maxShownRunes) : "";
}

std::string formulaAt(const xlsx::Workbook& book, Place place) {
    return fmt::format("{} ={}", nameOf(book, place),
                       book.Sheets[place.Sheet].Find(place.At)->Formula->TextAt(place.At));
}

// Cells that a formula sums up, counts or the like.
struct total {
    Place At;
    xlsx::Range Cells;
    bool NeedsNumbers = false;  // it leaves out texts
    bool IsOfTable = false;     // the range grows by itself
};

void addTotals(const xlsx::Workbook& book, Place place, std::vector<total>& all) {
    enum class adds { None, All, First, Last };  // of its ranges; the others are conditions
    static const std::map<std::string_view, adds> functions = {
        {"AVERAGE", adds::All},  {"AVERAGEIF", adds::Last},  {"AVERAGEIFS", adds::First}, {"COUNT", adds::All},
        {"COUNTA", adds::None},  {"COUNTIF", adds::None},    {"COUNTIFS", adds::None},    {"MAX", adds::All},
        {"MIN", adds::All},      {"SUBTOTAL", adds::All},    {"SUM", adds::All},          {"SUMIF", adds::Last},
        {"SUMIFS", adds::First}, {"SUMPRODUCT", adds::None},
    };
    const auto formula = book.Sheets[place.Sheet].Find(place.At)->Formula->TextAt(place.At);
    auto function = functions.end();
    std::size_t first = 0;  // of its ranges
    for (const auto& token : TokensRead(formula, xlsx::Reads::Surely)) {
        if (token.Is == xlsx::Token::Kind::Function) {
            function = functions.find(xlsx::FunctionName(token.Body));
            first = all.size();
            continue;
        }
        if (function == functions.end()) continue;
        for (const auto& range : CellsRead(book, token, place).Ranges) {
            const auto which = function->second;
            const bool isFirst = all.size() == first;
            const bool isAdded = which == adds::All || (which != adds::None && isFirst);
            all.push_back({place, range, isAdded, token.Is == xlsx::Token::Kind::Table});
            if (which == adds::Last && !isFirst && range.Area.Height() > 1)  // =SUMIF(A2:A9,D1,B2:B9)
                std::swap(all[first].NeedsNumbers, all.back().NeedsNumbers);
        }
    }
}

std::vector<total> totalsIn(const xlsx::Workbook& book) {
    std::vector<total> all;
    for (int sheet = 0; sheet < std::ssize(book.Sheets); sheet++)
        for (const auto& [at, cell] : book.Sheets[sheet].Cells())
            if (cell->Formula) addTotals(book, {sheet, at}, all);
    return all;
}

// The person would believe a total that leaves some of its numbers out. What was typed just now is named in any
// case, but for article numbers and the like, which are texts on purpose; of other cells those that a new total
// adds up: exports hold some numbers as text.
std::string numbersAsText(const Effects& effects, const std::vector<total>& totals) {
    const auto& book = effects.Book;
    std::set<Place> leftOut;
    for (const auto& place : effects.Rows.NumberLike) {
        const bool isOnPurpose = book.Styles.FormatAt(book.Sheets[place.Sheet].StyleAt(place.At)).IsText();
        if (!isOnPurpose || std::ranges::any_of(totals, [&](const total& total) {
                return total.NeedsNumbers && total.Cells.Sheet == place.Sheet &&
                       total.Cells.Area.Holds(place.At);
            }))
            leftOut.insert(place);
    }
    for (const auto& [at, range, needsNumbers, isOfTable] : totals) {
        if (!needsNumbers || !book.Sheets[at.Sheet].Edited.contains(at.At)) continue;
        const auto& columns = book.Sheets[range.Sheet].Columns;
        for (auto column = columns.lower_bound(range.Area.Left);
             column != columns.end() && column->first <= range.Area.Right; column++)
            for (auto cell = column->second.lower_bound(range.Area.Top);
                 cell != column->second.end() && cell->first <= range.Area.Bottom; cell++) {
                const auto& [row, held] = *cell;
                const bool isHeading = cell == column->second.begin();  // "2025"
                if (!isHeading && !held.Formula && held.Stored.IsText() &&
                    IsNumberLike(held.Stored.Text(), book.Calendar))
                    leftOut.insert({range.Sheet, {row, column->first}});
            }
    }
    std::vector<std::string> cells;
    for (const auto& place : leftOut)
        cells.push_back(fmt::format("{} ({})", nameOf(book, place), shownAt(book, place)));
    return paragraph("Stored as text, which totals leave out", std::move(cells),
                     " Write them as plain numbers, with a number format.");
}

// Totals that end right above a new row of their list.
std::string endAbove(const Effects& effects, const std::vector<total>& totals) {
    const auto& book = effects.Book;
    const auto isLeftOut = [&](const total& total, Position at) {
        const auto& sheet = book.Sheets[total.Cells.Sheet];
        if (!sheet.Edited.contains(at)) return false;
        auto above = at;
        const xlsx::Cell* last = nullptr;
        while ((!last || last->IsEmpty()) && --above.Row >= total.Cells.Area.Top) last = sheet.Find(above);
        const auto was = sheet.FindOld(above);
        const auto goesOn = [&](const xlsx::Cell* cell) {
            if (!cell || cell->IsEmpty() || !last || last->IsEmpty()) return false;
            if (cell->Formula) return last->Formula && last->Formula->TextAt(at) == cell->Formula->TextAt(at);
            return cell->Stored.Type() == last->Stored.Type();
        };
        // A tax rate was there before. What is new as a whole has the totals that it is meant to have.
        return goesOn(sheet.Find(at)) && !goesOn(sheet.FindOld(at)) && was && !was->IsEmpty();
    };
    std::set<Place> found;
    for (const auto& total : totals) {
        const auto& [sheet, area] = total.Cells;
        // A running total, or a month's beside its last row.
        const bool endsHere = total.At.Sheet == sheet && total.At.At.Row == area.Bottom;
        if (total.IsOfTable || area.Height() == 1 || endsHere || effects.Created.contains(sheet)) continue;
        const int next = area.Bottom + 1;
        if (std::ranges::any_of(totals, [&](const auto& other) {  // the next month's
                return other.Cells.Sheet == sheet && other.Cells.Area.Top == next &&
                       other.Cells.Area.Left == area.Left;
            }))
            continue;
        for (int column = area.Left; column <= area.Right; column++)
            if (isLeftOut(total, {next, column})) found.insert(total.At);
    }
    std::vector<std::string> formulas;
    for (const auto& place : found) formulas.push_back(formulaAt(book, place));
    return paragraph("These end above the rows that you have set, and leave them out", std::move(formulas),
                     " Extend them where the rows belong to them.");
}

// Sums, counts and means over a table change with its rows.
std::string tableRows(const std::vector<xlsx::RowsBelow>& tables) {
    const auto rows = [](int first, int count) {
        return count == 1 ? fmt::format("row {}", first)
                          : fmt::format("rows {} to {}", first, first + count - 1);
    };
    std::string out;
    for (const auto& below : tables) {
        if (below.Joined > 0)
            out += fmt::format(
                "\n\nNow part of the table {}, and of what adds it up: {}. "
                "A total or a note belongs below an empty row.",
                below.Table, rows(below.FirstJoined, below.Joined));
        if (below.LeftOut > 0)
            out += fmt::format(
                "\n\nNot part of the table {}, nor of what adds it up: {}. {}", below.Table,
                rows(below.FirstLeftOut, below.LeftOut),
                below.HasTotals
                    ? "It ends with its row of totals, and takes in no rows below that: write a new row over "
                      "the "
                      "totals, and they move down."
                    : "It takes in rows right below it that hold what its other rows hold, and no totals.");
    }
    return out;
}

// The reply shows only the edited sheets. Where a total has moved down a row, an overview elsewhere now reads
// what stands in its old place.
std::string changedElsewhere(const Effects& effects) {
    std::vector<std::string> results;
    for (const auto& place : effects.Done.Computed)
        if (!effects.Changed.contains(place.Sheet) && effects.Book.Sheets[place.Sheet].Find(place.At))
            results.push_back(
                fmt::format("{} = {}", nameOf(effects.Book, place), shownAt(effects.Book, place)));
    return paragraph("Results that changed in other sheets", std::move(results), "");
}

// Formulas that name one cell, whose row now stands elsewhere.
std::vector<std::string> readersOf(const xlsx::Workbook& book, int index, const xlsx::MovedRows& moved) {
    std::vector<std::string> readers;
    for (int sheet = 0; sheet < std::ssize(book.Sheets); sheet++)
        for (const auto& [at, cell] : book.Sheets[sheet].Cells()) {
            if (!cell->Formula || book.Sheets[sheet].Edited.contains(at)) continue;
            const auto formula = cell->Formula->TextAt(at);
            const auto repeats = [&](int distance) {
                const auto other = book.Sheets[sheet].Find({at.Row + distance, at.Column});
                return other && other->Formula && other->Formula->TextAt(at) == formula;
            };
            for (const auto& token : TokensRead(formula, xlsx::Reads::Surely)) {
                if (token.Is != xlsx::Token::Kind::Reference || token.Body.contains(':')) continue;
                const auto read = CellsRead(book, token, {sheet, at}).Ranges;
                if (read.empty() || read[0].Sheet != index) continue;
                const Position from{read[0].Area.Top, read[0].Area.Left};
                const auto to = moved.Written.Holds(from) ? moved.To.find(from.Row) : moved.To.end();
                if (to == moved.To.end() || to->second == 0 || to->second == from.Row) continue;
                // A column that each row calculates belongs to whoever stands there.
                if (sheet == index && at.Row == from.Row && (repeats(-1) || repeats(1))) continue;
                readers.push_back(fmt::format("{} (now in {})", formulaAt(book, {sheet, at}),
                                              xlsx::CellName({to->second, from.Column})));
                break;
            }
        }
    return readers;
}

std::string movedRows(const Effects& effects) {
    std::vector<std::string> readers, columns;
    for (const auto& [index, cells] : effects.Changed) {
        const auto& sheet = effects.Book.Sheets[index];
        for (const auto& moved : FindMovedRows(sheet)) {
            if (!moved.Any()) continue;
            std::ranges::move(readersOf(effects.Book, index, moved), std::back_inserter(readers));
            for (const int column : moved.LeftBehind)
                columns.push_back(fmt::format("{}!{}{}", sheet.Name, xlsx::ColumnName(column),
                                              sheet.ColumnAt(column).Hidden ? " (hidden)" : ""));
        }
    }
    return paragraph("Not written along with the rows that moved, so that it now stands beside others",
                     std::move(columns), " Write these columns in the new order, too.") +
           paragraph("These read a cell whose row has moved", std::move(readers),
                     " Point them to the new cell where they mean that row.");
}

std::string refusedChoices(const Effects& effects) {
    std::vector<std::string> refused;
    for (const auto& [index, changed] : effects.Changed)
        for (const auto& [cells, choices] : RefusedByChoices(effects.Book, index)) {
            std::vector<std::string> names;
            for (const auto at : cells)
                names.push_back(fmt::format("{} ({})", nameOf(effects.Book, {index, at}),
                                            shownAt(effects.Book, {index, at})));
            refused.push_back(fmt::format("{}, where the list offers \"{}\"", listed(std::move(names)),
                                          text::Fit(text::Join(choices, " / "), 300)));
        }
    return paragraph("Not among the choices of a drop-down list", std::move(refused), "");
}

// What the applications show otherwise than the reply does.
std::string hidden(const Effects& effects) {
    const auto& book = effects.Book;
    std::vector<std::string> negative, covered, notes;
    for (const auto& [index, cells] : effects.Changed) {
        const auto& sheet = book.Sheets[index];
        for (const auto at : cells) {
            const Place place{index, at};
            const auto cell = sheet.Find(at);
            const bool isEmpty = !cell || cell->IsEmpty();
            if (const auto note = sheet.Notes.find(at); note != sheet.Notes.end() && (!cell || !cell->Formula))
                notes.push_back(
                    fmt::format("{} ({}) {}", nameOf(book, place), isEmpty ? "empty" : shownAt(book, place),
                                text::Quote(text::Fit(text::OneLine(note->second), maxShownRunes))));
            if (isEmpty) continue;
            if (cell->Stored.IsNumber() && cell->Stored.Number() < 0 && !book.Calendar.From1904) {
                const auto shows = book.Styles.FormatAt(cell->Style).Shows();
                if (shows.Day || shows.Hour) negative.push_back(nameOf(book, place));
            }
            if (std::ranges::any_of(sheet.Merges, [&](const auto& area) {
                    return area.Holds(at) && at != Position{area.Top, area.Left};
                }))
                covered.push_back(nameOf(book, place));
        }
    }
    return paragraph("Negative times, which Excel shows as ####", std::move(negative),
                     " Past midnight, =MOD(end-start,1) gives the hours.") +
           paragraph("Notes on cells that you have set, with what stands there now", std::move(notes), "") +
           paragraph("Hidden behind merged cells, though totals count them", std::move(covered), "");
}

}  // namespace

std::string UnseenEffects(const Effects& effects) {
    const auto totals = totalsIn(effects.Book);
    return changedElsewhere(effects) + movedRows(effects) + endAbove(effects, totals) +
           tableRows(effects.Rows.Below) + (totals.empty() ? "" : numbersAsText(effects, totals)) +
           refusedChoices(effects) + hidden(effects);
}

}  // namespace tools
