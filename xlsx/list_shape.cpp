/*
 * Keeps running figures on each column of a block of rows and judges by them whether a row written
 * below is one more entry, an empty row or a total. The constructor counts the rows in, and TakeIn
 * adds the next, so later answers rest on the longer block. Fits compares kinds of values, then
 * asks IsEntry, which asks IsEmptyOrTotal. The figures take in any filled cell, while the
 * questions see only cells in sheet.Edited.
 */
#include "xlsx/list_shape.h"

#include <cmath>

#include "base/text.h"
#include "xlsx/formula.h"

namespace xlsx {

ListShape::ListShape(const Workbook& book, const Sheet& sheet, Area rows)
    : book(book), sheet(sheet), rows(rows), columns(rows.Width()) {
    for (int row = rows.Top; row <= rows.Bottom; row++) add(row);
}

void ListShape::add(int row) {
    for (int index = 0; auto& column : columns) {
        const auto cell = sheet.Find({row, rows.Left + index++});
        if (!cell || cell->IsEmpty()) continue;
        column.Filled++;
        column.Formulas += cell->Formula != nullptr;
        column.Texts += cell->Stored.IsText();
        if (!cell->Stored.IsNumber()) continue;
        const auto number = column.Last = cell->Stored.Number();
        // Numbers is still the count before this cell, so the first number sets both bounds and
        // the initial 0 does not pass for a value.
        column.Least = column.Numbers ? std::min(column.Least, number) : number;
        column.Most = column.Numbers ? std::max(column.Most, number) : number;
        column.Numbers++;
        column.Dates += book.Styles.FormatAt(cell->Style).Shows().Day;
        column.Sum += number;
    }
}

void ListShape::TakeIn() { add(++rows.Bottom); }

const Cell* ListShape::writtenIn(int row, int index) const {
    const Position at{row, rows.Left + index};
    const auto cell = sheet.Edited.contains(at) ? sheet.Find(at) : nullptr;
    return cell && !cell->IsEmpty() ? cell : nullptr;
}

bool ListShape::isTotal(Position at) const {
    const auto& cell = *sheet.Find(at);
    if (!cell.Formula) return false;
    const auto text = cell.Formula->TextAt(at);
    const auto above = sheet.Find({at.Row - 1, at.Column});
    // Both texts are asked for at the same position, so a formula that carries on the one above is
    // a calculated column, not a total.
    if (above && above->Formula && at.Row > rows.Top && above->Formula->TextAt(at) == text) return false;
    int first = MaxRow, last = 0;  // of the rows that it names
    bool namesMore = false;        // so =D2+B3-C3 goes on from the row above
    for (const auto& token : Tokenize(text)) {
        if (token.Is == Token::Kind::Table && !token.Body.contains("[#This Row]")) return true;
        if (token.Is == Token::Kind::Number || token.Is == Token::Kind::Table) namesMore = true;
        if (token.Is != Token::Kind::Reference) continue;
        const auto area = *ParseArea(token.Body);
        const bool isHere = token.Prefix.empty() || text::EqualFold(token.SheetName(), sheet.Name);
        if (isHere && area.Meets(rows)) {
            first = std::min(first, std::max(area.Top, rows.Top));
            last = std::max(last, std::min(area.Bottom, rows.Bottom));
        } else {
            namesMore = true;
        }
    }
    // With rows 2 to 5 above, =SUM(D2:D5) gives first 2 and last 5, a total; =D5+B6-C6 in row 6
    // gives 5 and 5, a running balance. When no row is named, first stays MaxRow and last 0, so
    // neither test holds.
    return first < last || (first == last && rows.Height() == 1 && !namesMore);
}

// Whether the row holds totals that were typed as numbers. An amount may equal the sum by chance; but not all
// of a whole row.
bool ListShape::repeatsSums(int row) const {
    int numbers = 0, sums = 0;
    bool isFirst = true, isWhole = true, ofMany = false;
    for (int index = 0; const auto& column : columns) {
        const auto cell = writtenIn(row, index++);
        if (!cell) {
            isWhole = isWhole && (column.Filled < rows.Height() || column.Formulas > 0);
            continue;
        }
        // Only the first written cell can be a running number. After 1, 2, 3 a 4 is not the sum 6,
        // so the row repeats no sums; after 1, 2 a 3 is both, so this column has no say.
        const bool counts = std::exchange(isFirst, false) && cell->Stored.IsNumber() && column.Numbers > 0 &&
                            cell->Stored.Number() == column.Last + 1;  // "No."
        if (counts && cell->Stored.Number() != column.Sum) return false;
        if (counts || !cell->Stored.IsNumber() || column.Numbers == 0 || column.Dates > 0) continue;
        numbers++;
        if (column.Sum == 0 || std::abs(column.Sum - cell->Stored.Number()) >= 0.005) continue;
        sums++;
        ofMany = ofMany || column.Numbers > 1;
    }
    // One matching sum is enough in a row with unusual gaps. A whole row needs all its compared
    // numbers to match, one of them a sum of several, or a second row equal to the only first one
    // would be a total.
    return sums > 0 && (!isWhole || (sums == numbers && ofMany));
}

bool ListShape::IsEmptyOrTotal(int row) const {
    bool isEmpty = true, isTotal = repeatsSums(row);
    for (int index = 0; index < rows.Width(); index++)
        if (writtenIn(row, index)) {
            isEmpty = false;
            isTotal = isTotal || this->isTotal({row, rows.Left + index});
        }
    return isEmpty || isTotal;
}

bool ListShape::IsEntry(int row) const {
    int filled = 0, typed = 0;  // typed: columns that the rows above don't calculate
    for (int index = 0; const auto& column : columns) {
        typed += column.Filled > column.Formulas;
        filled += writtenIn(row, index++) != nullptr;
    }
    return rows.Height() > 0 && filled >= std::min(typed, 2) && !IsEmptyOrTotal(row);
}

bool ListShape::Fits(int row) const {
    for (int index = 0; const auto& column : columns) {
        const auto cell = writtenIn(row, index++);
        // A column that has held text takes anything. One with dates from 45000 to 45100 takes
        // 22500 to 90200, but not 12.
        if (!cell || cell->Formula || column.Numbers == 0 || column.Texts > 0) continue;
        const auto& value = cell->Stored;
        if (!value.IsNumber()) return false;
        // Not what happens to stand below dates.
        if (column.Dates > 0 && (value.Number() < column.Least / 2 || value.Number() > column.Most * 2))
            return false;
    }
    return IsEntry(row);
}

}  // namespace xlsx
