/*
 * Finds values in rows, columns and tables, and builds or resolves references. Searches yield a
 * place counted from 0, or nothing, and the handlers turn that into a position counted from 1, a
 * cell or a whole line of results. Three searches serve them: findEqual for exact and wildcard
 * matches, findSorted for halving, and findNearest for the closest value in an unsorted list.
 * Other handlers compute with positions alone and return a Range, leaving its cells unread.
 */
#include "base/text.h"
#include "xlsx/calc/functions.h"
#include "xlsx/calc/references.h"

namespace xlsx {
namespace {

using Found = std::optional<int>;  // along a row or a column, from 0

struct search {
    bool Wildcards = true, Backwards = false;
};

Found findEqual(const Grid& list, const Value& wanted, search how = {}) {
    const bool isPattern = how.Wildcards && wanted.IsText() && HasWildcards(wanted.Text());
    // The index is used only for the first exact match. Patterns and searches from the end have to
    // go through the values themselves.
    if (const auto line = isPattern || how.Backwards ? nullptr : list.Indexed()) {
        const auto rows = line->RowsOf(wanted);
        // The index covers the sheet's column, so rows above the list are skipped and a row below
        // it is no match. With a list from row 5 and hits in rows 2, 7 and 9, the answer is 7 - 5
        // = 2. This needs the rows in ascending order.
        const auto row = std::ranges::lower_bound(rows, list.Source->Area.Top);
        return row != rows.end() && *row <= list.Source->Area.Bottom ? Found(*row - list.Source->Area.Top)
                                                                     : std::nullopt;
    }
    const auto pattern = isPattern ? Folded(wanted.Text()) : "";
    Found found;
    list.Each([&](const Value& value, int row, int column) {
        // Types have to agree, so the number 1 does not match the text "1".
        if (value.Type() != wanted.Type()) return true;
        if (isPattern ? MatchesPattern(pattern, Folded(value.Text())) : Compare(value, wanted) == 0)
            found = row + column;
        // True goes on to the next value. Backwards visits them all, so that the last match
        // overwrites earlier ones.
        return !found || how.Backwards;
    });
    return found;
}

// By halving, like the applications: on a list that is not sorted, the answer depends on the very steps. Values
// of another kind are passed over. `direction` is 1 for an ascending list.
Found findSorted(Call& c, const Grid& list, const Value& wanted, int direction = 1) {
    const auto& sought = wanted.IsBlank() ? Value(0) : wanted;
    // For a column of cells, `used` ends at the last row the column holds, which spares a walk
    // through the blank tail. The halving itself must still run over the full length, since its
    // steps decide the answer on unsorted lists.
    int used = list.Length();
    if (list.Source && list.Width == 1) {
        const auto line = c.In.Values.LineAt(list.Source->Sheet, list.Source->Area.Left);
        used = line ? std::min(used, line->Rows.back() - list.Source->Area.Top + 1) : 0;
    }
    Found found;
    for (int low = 0, high = list.Length() - 1; low <= high;) {
        const int middle = (low + high) / 2, end = std::min(high + 1, used);
        int at = middle;
        while (at < end && list.Along(at).Type() != sought.Type()) at++;
        // If no value of the sought kind is left in this part, the search goes on to the left, as
        // if the value were too large.
        const int order = at < end ? Compare(list.Along(at), sought) * direction : 1;
        if (order > 0) {
            // Continues below `middle` and not below `at`, because everything between them was of
            // another kind.
            high = middle - 1;
            continue;
        }
        if (order == 0) {
            // In an ascending list the last of a run of equal values wins. A descending list keeps
            // the one the halving hit.
            while (direction > 0 && list.Along(at + 1).Type() == sought.Type() &&
                   Compare(list.Along(at + 1), sought) == 0)
                at++;
            return at;
        }
        // The best so far, in case no equal value turns up. For 25 in 10, 20, 30, 40 the middle is
        // 20, which is kept as place 1, then 30 is too large and the search ends with 1.
        found = at;
        low = at + 1;
    }
    return found;
}

// The nearest above (`side` 1) or below (-1), in a list of any order.
Found findNearest(const Grid& list, const Value& wanted, int side) {
    Found found;
    list.Each([&](const Value& value, int row, int column) {
        // Multiplying by `side` turns both comparisons round, so one condition serves both
        // directions. For 6 in 5, 9, 7 with side 1, first 9 is taken and then 7, which is closer.
        // Of equal candidates the first stays.
        if (value.Type() == wanted.Type() && Compare(value, wanted) * side > 0 &&
            (!found || Compare(value, list.Along(*found)) * side < 0))
            found = row + column;
        return true;
    });
    return found;
}

bool isList(const Grid& grid) { return grid.Height == 1 || grid.Width == 1; }

template <bool Vertical>
Operand tableLookup(Call& c) {
    const auto& wanted = c.Sound(0);
    const auto table = c.Table(1);
    const int offset = c.Whole(2) - 1;
    const auto keys = Vertical ? table.Part(0, 0, table.Height, 1) : table.Part(0, 0, 1, table.Width);
    // Only the key line is required here, and later the one cell found, not the whole table.
    if (keys.Source && !c.In.Require(*keys.Source)) return {};
    const auto found = c.Bool(3, true) ? findSorted(c, keys, wanted) : findEqual(keys, wanted);
    if (!found) return Fault::NotAvailable;
    // A key that is not found yields #N/A before a bad column or row number is reported.
    if (offset < 0) return Fault::Value;
    if (offset >= (Vertical ? table.Width : table.Height)) return Fault::Reference;
    const auto cell = Vertical ? table.Part(*found, offset, 1, 1) : table.Part(offset, *found, 1, 1);
    if (cell.Source && !c.In.Require(*cell.Source)) return {};
    return cell.At(0, 0);
}

Operand match(Call& c) {
    const auto& wanted = c.Sound(0);
    const auto list = c.Table(1);
    const auto kind = c.Number(2, 1);
    if (!isList(list)) return Fault::NotAvailable;
    // Above 0 expects an ascending list, below 0 a descending one, and 0 takes any order.
    const auto found = kind == 0 ? findEqual(list, wanted) : findSorted(c, list, wanted, kind > 0 ? 1 : -1);
    return found ? Value(*found + 1) : Value(Fault::NotAvailable);
}

Operand lookup(Call& c) {
    const auto& wanted = c.Sound(0);
    const auto table = c.Table(1);
    // A square table is searched down its first column.
    const bool across = table.Width > table.Height;
    const auto found =
        findSorted(c, across ? table.Part(0, 0, 1, table.Width) : table.Part(0, 0, table.Height, 1), wanted);
    if (!found) return Fault::NotAvailable;
    if (!c.Has(2)) return across ? table.At(table.Height - 1, *found) : table.At(*found, table.Width - 1);
    const auto results = c.Table(2);
    if (*found < results.Length()) return results.Along(*found);
    // A range of results may be shorter than the list: its line is then followed past its end, so
    // place 4 for results in B1:B3 means B5. An array has nothing beyond its end.
    if (!results.Source) return Fault::NotAvailable;
    return (results.Width == 1 ? results.Part(*found, 0, 1, 1) : results.Part(0, *found, 1, 1)).Whole();
}

Found firstBlank(const Grid& list) {
    for (int at = 0; at < list.Length(); at++)
        if (list.Along(at).IsBlank()) return at;
    return std::nullopt;
}

// As XLOOKUP and XMATCH look: `mode` is -1 or 1 for the next smaller or larger one, 2 for wildcards.
Found findAsked(const Grid& keys, const Value& wanted, int mode, bool backwards) {
    const auto found = wanted.IsBlank()
                           ? firstBlank(keys)
                           : findEqual(keys, wanted, {.Wildcards = mode == 2, .Backwards = backwards});
    // The nearest value is sought only when an exact match fails. `mode` is then 1 or -1 and
    // serves directly as the side.
    return found || std::abs(mode) != 1 ? found : findNearest(keys, wanted, mode);
}

Operand xmatch(Call& c) {
    const auto& wanted = c.Sound(0);
    const auto keys = c.Table(1);
    const int mode = c.Whole(2);
    if (mode < -1 || mode > 2 || !isList(keys)) return Fault::Value;
    const auto found = findAsked(keys, wanted, mode, c.Whole(3) == -1);
    return found ? Value(*found + 1) : Value(Fault::NotAvailable);
}

Operand address(Call& c) {
    const int row = c.Whole(0), column = c.Whole(1), kind = c.Has(2) ? c.Whole(2) : 1;
    const Position at{row, column};
    if (!CheckPosition(at) || kind < 1 || kind > 4) return Fault::Value;
    // Kind 1 fixes both, 2 the row, 3 the column and 4 neither. Row 3, column 2 with kind 2 gives
    // "B$3", or "R3C[2]" in the other notation.
    const bool fixedRow = kind <= 2, fixedColumn = kind % 2 == 1;
    const auto number = [](char letter, int place, bool fixed) {
        return letter + (fixed ? std::to_string(place) : "[" + std::to_string(place) + "]");
    };
    const auto cell = !c.Has(3) || c.Bool(3) ? (fixedColumn ? "$" : "") + ColumnName(column) +
                                                   (fixedRow ? "$" : "") + std::to_string(row)
                                             : number('R', row, fixedRow) + number('C', column, fixedColumn);
    if (c.Count() < 5) return cell;
    const auto sheet = c.Text(4);
    // Other names need quotes, with quotes inside them doubled: Bob's becomes 'Bob''s'. Bytes from
    // 128 up belong to letters outside ASCII and pass as plain, which is why the letter is taken
    // as unsigned.
    const bool plain = !sheet.empty() && !(sheet[0] >= '0' && sheet[0] <= '9') &&
                       std::ranges::all_of(sheet, [](unsigned char letter) {
                           return std::isalnum(letter) || letter == '_' || letter == '.' || letter >= 128;
                       });
    return (plain ? sheet : "'" + text::ReplaceAll(sheet, "'", "''") + "'") + "!" + cell;
}

Operand xlookup(Call& c) {
    const auto& wanted = c.Sound(0);
    const auto keys = c.Table(1), results = c.Table(2);
    const int mode = c.Whole(4);
    // Compares used heights, not full ones. If the keys are not such a column, they must be a
    // single row as wide as the results.
    const bool vertical = keys.Width == 1 && keys.UsedHeight() == results.UsedHeight();
    if (mode < -1 || mode > 2 || (!vertical && (keys.Height != 1 || keys.Width != results.Width)))
        return Fault::Value;
    const auto found = findAsked(keys, wanted, mode, c.Whole(5) == -1);
    // The substitute is passed on as the operand it is, so it may also be a range.
    if (!found) return c.Has(3) ? c.Arguments[3] : Operand(Fault::NotAvailable);
    return (vertical ? results.Part(*found, 0, 1, results.Width) : results.Part(0, *found, results.Height, 1))
        .Whole();
}

Operand index(Call& c) {
    const auto& ranges = c.Arguments[0].Ranges;
    const int which = c.Has(3) ? c.Whole(3) : 1;
    // An array has no ranges and counts as a single area.
    if (which < 1 || which > std::max<int>(ranges.size(), 1)) return Fault::Reference;
    const auto table = ranges.empty() ? c.Table(0) : Grid(c.In.Values, ranges[which - 1]);
    int row = c.Whole(1), column = c.Whole(2);
    // With one index, a single row is counted along: 2 in A1:C1 means column 2, not row 2.
    if (c.Count() == 2 && table.Height == 1) std::swap(row, column);
    if (row < 0 || column < 0) return Fault::Value;
    if (c.Count() == 2 && row > 0 && table.Source && !isList(table)) return Fault::Reference;
    if (row > table.Height || column > table.Width) return Fault::Reference;
    // An index of 0 takes the full extent, so row 0 and column 2 of a table of 3 rows give its
    // whole second column.
    return table
        .Part(std::max(row - 1, 0), std::max(column - 1, 0), row ? 1 : table.Height, column ? 1 : table.Width)
        .Whole();
}

Operand offset(Call& c) {
    const auto from = c.Cells(0);
    if (!from) return {};
    const Position first{from->Area.Top + c.Whole(1), from->Area.Left + c.Whole(2)};
    const int height = c.Has(3) ? c.Whole(3) : from->Area.Height(),
              width = c.Has(4) ? c.Whole(4) : from->Area.Width();
    // Negative sizes reach up or left and include the first cell: from row 5, height 3 ends at row
    // 7 and height -2 at row 4. A size of 0 is refused below.
    const Position last{first.Row + height - (height > 0 ? 1 : -1),
                        first.Column + width - (width > 0 ? 1 : -1)};
    if (!height || !width || !CheckPosition(first) || !CheckPosition(last)) return Fault::Reference;
    return Range{from->Sheet, Area::Between(first, last)};
}

Operand indirect(Call& c) {
    const auto written = c.Bool(1, true) ? c.Text(0) : FromR1C1(c.Text(0), c.In.Own.At);
    const auto tokens = Tokenize(text::Trim(written));
    using enum Token::Kind;
    // The text must be one single reference or name, so a formula such as A1+B1 is refused.
    if (tokens.size() != 1 || (tokens[0].Is != Reference && tokens[0].Is != Name && tokens[0].Is != Table))
        return Fault::Reference;
    const auto named = c.In.Resolve(tokens[0], c.AsArray);
    // A name may resolve to something other than cells, which cannot serve as a reference.
    return named.Ranges.empty() ? Operand(Fault::Reference) : named;
}

template <bool Rows>
Operand numbersOf(Call& c) {
    if (!c.Has(0)) return Rows ? c.In.Own.At.Row : c.In.Own.At.Column;
    const auto range = c.Cells(0);
    if (!range) return {};
    const auto& area = range->Area;
    const int first = Rows ? area.Top : area.Left;
    // For whole columns the count stops at the last row in use, which keeps the array small.
    const int count = !Rows ? area.Width() : area.Height() == MaxRow ? c.In.Values.LastRow : area.Height();
    // Notes that several rows or columns were cut down to the first one. The flag is only ever set
    // here, so an earlier note survives.
    c.In.TookOwn = c.In.TookOwn || (count > 1 && !c.AsArray);
    if (count == 1 || !c.AsArray) return first;
    Matrix numbers{Rows ? count : 1, Rows ? 1 : count};
    for (int at = 0; at < count; at++) numbers.Values.push_back(first + at);
    return numbers;
}

constexpr Function functions[] = {
    {"ADDRESS", 2, 5, "v", address},
    {"COLUMN", 0, 1, "p", numbersOf<false>},
    {"COLUMNS", 1, 1, "p", [](Call& c) -> Operand { return c.Table(0).Width; }},
    {"HLOOKUP", 3, 4, "vpv", tableLookup<false>},
    {"HYPERLINK", 1, 2, "v",
     [](Call& c) -> Operand {
         // A fault in the link is shown in place of the caption. With one argument, the last one
         // is the link itself.
         const auto& shown = c.Any(c.Sound(0).IsFault() ? 0 : c.Count() - 1);
         return shown.IsBlank() && c.Count() == 1 ? Value("") : shown;
     }},
    {"INDEX", 2, 4, "pv", index},
    {"INDIRECT", 1, 2, "v", indirect},
    {"LOOKUP", 2, 3, "va", lookup},
    {"MATCH", 2, 3, "vav", match},
    {"OFFSET", 3, 5, "pv", offset},
    {"ROW", 0, 1, "p", numbersOf<true>},
    {"ROWS", 1, 1, "p", [](Call& c) -> Operand { return c.Table(0).Height; }},
    {"VLOOKUP", 3, 4, "vpv", tableLookup<true>},
    {"XLOOKUP", 3, 6, "vaprv", xlookup},
    {"XMATCH", 2, 4, "vav", xmatch},
};

}  // namespace

std::span<const Function> LookupFunctions() { return functions; }

}  // namespace xlsx
