// Functions whose result fills several cells.
#include <fmt/format.h>

#include <map>
#include <numeric>

#include "base/text.h"
#include "xlsx/calc/functions.h"

namespace xlsx {
namespace {

// Whole columns count as far as they are used.
Matrix valuesOf(Call& c, int at) {
    const auto grid = c.Table(at);
    Matrix all{grid.UsedHeight(), grid.Width};
    // The product is taken in double because two large int sizes could overflow. After a refusal
    // the caller still runs on, so it gets a matrix of one blank value, whose size fits its
    // contents.
    if (double(all.Height) * all.Width > MaxArraySize) {
        c.In.Refuse("it needs an array that is too large");
        return {1, 1, {Value()}};
    }
    all.Values.reserve(std::size_t(all.Height) * all.Width);
    for (int row = 0; row < all.Height && c.In.GoesOn(); row++)
        for (int column = 0; column < all.Width; column++) all.Values.push_back(grid.At(row, column));
    // Readers index by row * Width + column up to the full size, so a loop that was cut short must
    // still leave Height * Width values.
    all.Values.resize(std::size_t(all.Height) * all.Width);  // when the time is up
    return all;
}

// Swaps rows and columns. Values lie row by row, so reading the given matrix down its columns
// yields the new rows in order: a b c / d e f becomes a d / b e / c f. The functions that can work
// across use it to handle columns as rows.
Matrix turned(const Matrix& given) {
    Matrix out{given.Width, given.Height};
    for (int column = 0; column < given.Width; column++)
        for (int row = 0; row < given.Height; row++)
            out.Values.push_back(given.Values[std::size_t(row) * given.Width + column]);
    return out;
}

// A view into the matrix, not a copy: the matrix must outlive it and keep its values in place.
std::span<const Value> rowOf(const Matrix& matrix, int row) {
    return std::span(matrix.Values).subspan(std::size_t(row) * matrix.Width, matrix.Width);
}

// Copies the rows with these indices, from 0, in the order of the list. `turnBack` is for callers
// that turned their data first. An empty list gives a fault instead of a matrix without rows.
Operand withRows(const Matrix& from, const std::vector<int>& rows, bool turnBack) {
    if (rows.empty()) return Fault::Calc;
    Matrix out{int(rows.size()), from.Width};
    for (const int row : rows) {
        const auto values = rowOf(from, row);
        out.Values.insert(out.Values.end(), values.begin(), values.end());
    }
    return turnBack ? turned(out) : out;
}

// Keeps the rows whose entry in the second argument is true. If that is a single row as wide as
// data of several rows, it picks columns instead: the data is turned, and its entries then match
// the turned rows one to one.
Operand filter(Call& c) {
    auto all = valuesOf(c, 0);
    const auto chosen = valuesOf(c, 1);
    const bool across = chosen.Height == 1 && chosen.Width == all.Width && all.Height != 1;
    if (across) all = turned(all);
    if (!across && (chosen.Width != 1 || chosen.Height != all.Height)) return Fault::Value;
    std::vector<int> rows;
    for (int row = 0; row < all.Height; row++) {
        const auto truth = ToBool(chosen.Values[row]);
        // A single entry without a truth value makes the whole result that fault, even if earlier
        // rows were already chosen.
        if (truth.IsFault()) return truth;
        if (truth.Bool()) rows.push_back(row);
    }
    // The third argument stands in as it was given when no row is left; without it, withRows gives
    // the Calc fault.
    return rows.empty() && c.Has(2) ? c.Arguments[2] : withRows(all, rows, across);
}

// Makes rows comparable as one string. The type number keeps a number apart from a text that reads
// the same, and folding makes "Abc" equal "ABC". With the line break, "ab", "c" and "a", "bc" get
// different keys.
std::string keyOf(std::span<const Value> values) {
    std::string key;
    for (const auto& value : values) key += fmt::format("{}{}\n", int(value.Type()), Folded(value.Plain()));
    return key;
}

// The first pass counts how often each row occurs, the second picks rows in their given order. For
// a, b, a the counts are 2 and 1: normally rows 0 and 1 are kept, with `once` just row 1.
Operand unique(Call& c) {
    const bool across = c.Bool(1), once = c.Bool(2);
    const auto all = across ? turned(valuesOf(c, 0)) : valuesOf(c, 0);
    std::map<std::string, int> counts;
    std::vector<std::string> keys;
    for (int row = 0; row < all.Height; row++) counts[keys.emplace_back(keyOf(rowOf(all, row)))]++;
    std::vector<int> rows;
    for (int row = 0; row < all.Height; row++) {
        auto& count = counts[keys[row]];
        if (once ? count == 1 : count > 0) rows.push_back(row);
        // Zero marks the key as already taken, so its later rows are skipped.
        if (!once) count = 0;
    }
    return withRows(all, rows, across);
}

// Blank cells come last in either direction.
bool comesBefore(const Value& a, const Value& b, bool descending) {
    // Two blanks tie: neither comes before the other, as the sort requires of its comparison.
    if (a.IsBlank() || b.IsBlank()) return !a.IsBlank() && b.IsBlank();
    return descending ? Compare(a, b) > 0 : Compare(a, b) < 0;
}

// One value for each row to be sorted, at the index of that row.
struct sortKey {
    std::vector<Value> Values;
    bool Descending = false;
};

// Gives the order as row indices, so that withRows can move whole rows: the key values 3, 1, 2
// give 1, 2, 0. Each key must hold at least `count` values. Being stable, the sort leaves rows
// that tie in all keys in their given order.
std::vector<int> sortedRows(int count, const std::vector<sortKey>& keys) {
    std::vector<int> rows(count);
    std::iota(rows.begin(), rows.end(), 0);
    std::ranges::stable_sort(rows, [&](int a, int b) {
        // The first key that tells the two rows apart decides. The second test is needed so that a
        // later key can't overrule an earlier one.
        for (const auto& [values, descending] : keys) {
            if (comesBefore(values[a], values[b], descending)) return true;
            if (comesBefore(values[b], values[a], descending)) return false;
        }
        return false;
    });
    return rows;
}

// 1 gives false and -1 gives true; anything else gives no value, which callers must test before
// they read it.
std::optional<bool> descending(double order) {
    return order == 1 || order == -1 ? std::optional(order < 0) : std::nullopt;
}

Operand sort(Call& c) {
    const bool across = c.Bool(3);
    const auto all = across ? turned(valuesOf(c, 0)) : valuesOf(c, 0);
    const auto columns = c.Has(1) ? c.Numbers(1, 2) : std::vector<double>{1};
    const auto orders = c.Has(2) ? c.Numbers(2, 3) : std::vector<double>{1};
    // Without this, orders.size() - 1 below would wrap around.
    if (orders.empty()) return Fault::Value;
    std::vector<sortKey> keys;
    for (std::size_t at = 0; at < columns.size(); at++) {
        // When there are fewer orders than columns, the last one serves for the rest: columns 1,
        // 2, 3 with orders 1, -1 sort the third descending too.
        const auto order = descending(orders[std::min(at, orders.size() - 1)]);
        // The bounds are tested before the cast to int, which drops fractions. With a width of 3,
        // 3.9 passes and means the third column, while 4 fails.
        if (!order || columns[at] < 1 || columns[at] >= all.Width + 1) return Fault::Value;
        auto& key = keys.emplace_back();
        key.Descending = *order;
        for (int row = 0; row < all.Height; row++) key.Values.push_back(rowOf(all, row)[int(columns[at]) - 1]);
    }
    return withRows(all, sortedRows(all.Height, keys), across);
}

Operand sortBy(Call& c) {
    auto all = valuesOf(c, 0);
    std::vector<sortKey> keys;
    bool across = false;
    // The arguments after the first come in pairs of values and order; the order of the last pair
    // may be left out.
    for (int at = 1; at < c.Count(); at += 2) {
        const auto by = valuesOf(c, at);
        const auto order = descending(c.Number(at + 1, 1));
        across = by.Height == 1 && by.Width == all.Width && all.Height != 1;
        if (!order || (across ? by.Height : by.Width) != 1 || (!across && by.Height != all.Height))
            return Fault::Value;
        keys.push_back({by.Values, *order});
    }
    if (across) all = turned(all);
    // `across` is now what the last key said. A key of another length would be read past its end
    // in sortedRows, so it is refused here.
    if (std::ranges::any_of(keys, [&](const auto& key) { return std::ssize(key.Values) != all.Height; }))
        return Fault::Value;
    return withRows(all, sortedRows(all.Height, keys), across);
}

Operand sequence(Call& c) {
    const int height = c.Has(0) ? c.Whole(0) : 1, width = c.Has(1) ? c.Whole(1) : 1;
    const double start = c.Has(2) ? c.Number(2) : 1, step = c.Has(3) ? c.Number(3) : 1;
    // A negative size gives another fault than zero: -1 gives Value, 0 gives Calc.
    if (height < 1 || width < 1) return height < 0 || width < 0 ? Fault::Value : Fault::Calc;
    if (double(height) * width > MaxArraySize) return c.In.Refuse("it needs an array that is too large");
    Matrix numbers{height, width};
    // The limit above also keeps height * width within int. Each number comes from the start and
    // not from the one before, so rounding errors don't add up. A height of 2, width of 3, start
    // of 10 and step of 5 give 10 15 20 / 25 30 35.
    for (int at = 0; at < height * width; at++) numbers.Values.push_back(Checked(start + at * step));
    return numbers;
}

// The counts up to each limit, and above the last.
Operand frequency(Call& c) {
    const auto numbers = c.Numbers(0, 1), limits = c.Numbers(1, 2);
    // The map sorts the limits but remembers where each stood, since the counts are returned in
    // the order of the argument. A repeated limit keeps a count of 0.
    std::map<double, int> places;  // of two equal limits the first one counts
    for (int at = 0; at < std::ssize(limits); at++) places.try_emplace(limits[at], at);
    std::vector<int> counts(limits.size() + 1);
    for (const auto number : numbers) {
        // Finds the smallest limit that is not below the number, so a number equal to a limit
        // counts there. For the limits 10, 20 and the numbers 5, 10, 15, 25 the counts are 2, 1,
        // 1.
        const auto limit = places.lower_bound(number);
        counts[limit == places.end() ? limits.size() : limit->second]++;
    }
    return Matrix{int(counts.size()), 1, {counts.begin(), counts.end()}};
}

// Cuts the text at each mark, and of several that fit at one place takes the first in the list,
// not the longest. When `foldCase` is set, the marks must come folded already.
std::vector<std::string> splitAtAny(std::string_view whole, const std::vector<std::string>& marks,
                                    bool foldCase, bool skipEmpty) {
    std::vector<std::string> pieces{""};
    const auto compared = foldCase ? Folded(whole) : std::string(whole);
    const bool sameSize = compared.size() == whole.size();  // folding may change a letter's length
    for (std::size_t at = 0; at < compared.size();) {
        const auto rest = std::string_view(compared).substr(at);
        // An empty mark would fit everywhere without moving `at` on, and the loop would not end.
        const auto mark =
            std::ranges::find_if(marks, [&](const auto& one) { return !one.empty() && rest.starts_with(one); });
        if (mark == marks.end()) {
            // With equal sizes the piece takes its bytes from the given text and so keeps its
            // case; otherwise `at` can't serve as an index into it.
            pieces.back() += sameSize ? whole[at] : compared[at];
            at++;
            continue;
        }
        pieces.emplace_back();
        at += mark->size();
    }
    if (skipEmpty) std::erase(pieces, "");
    return pieces;
}

// Splits into rows first, then each row into columns. "a=1;b" with the marks "=" and ";" gives a,
// 1 / b and a filler: the sixth argument, or NotAvailable without one.
Operand textSplit(Call& c) {
    const bool skipEmpty = c.Bool(3), foldCase = c.Bool(4);
    const auto marksAt = [&](int at) {
        std::vector<std::string> marks;
        if (!c.Has(at)) return marks;
        c.Each(at, at + 1, [&](const Value& value, bool) {
            marks.push_back(foldCase ? Folded(value.Plain()) : value.Plain());
        });
        return marks;
    };
    const auto columns = marksAt(1), rows = marksAt(2);
    if (columns.empty() && rows.empty()) return Fault::Value;
    std::vector<std::vector<std::string>> table;
    // Starts at 1 because a row may lose all its pieces with `skipEmpty`; it then consists of
    // fillers.
    std::size_t width = 1;
    for (const auto& row : splitAtAny(c.Text(0), rows, foldCase, skipEmpty))
        width = std::max(width, table.emplace_back(splitAtAny(row, columns, foldCase, skipEmpty)).size());
    // With `skipEmpty`, a text of nothing but row marks leaves no rows.
    if (table.empty()) return Fault::Calc;
    Matrix out{int(table.size()), int(width)};
    for (const auto& row : table)
        for (std::size_t at = 0; at < width; at++)
            out.Values.push_back(at < row.size() ? Value(row[at])
                                 : c.Has(5)      ? c.Any(5)
                                                 : Value(Fault::NotAvailable));
    return out;
}

// What D2# stands for: all that the formula in D2 fills.
Operand anchored(Call& c) {
    const auto range = c.Cells(0);
    if (!range) return {};
    const Position at{range->Area.Top, range->Area.Left};
    const auto cell = c.In.Book.Sheets[range->Sheet].Find(at);
    // Just the top left cell of the reference is looked up. It must hold a formula that fills a
    // range; the result is that range on the same sheet, not a copy of its values.
    if (!cell || !cell->Formula || !cell->Formula->Fills) return Fault::Reference;
    return Range{range->Sheet, *cell->Formula->Fills};
}

constexpr Function functions[] = {
    {"ANCHORARRAY", 1, 1, "p", anchored},
    {"FILTER", 2, 3, "a", filter},
    {"FREQUENCY", 2, 2, "a", frequency},
    {"SEQUENCE", 1, 4, "v", sequence},
    {"SORT", 1, 4, "aaav", sort},
    {"SORTBY", 2, Many, "a|av", sortBy},
    {"TEXTSPLIT", 2, 6, "vaavvv", textSplit},
    {"TRANSPOSE", 1, 1, "a", [](Call& c) -> Operand { return turned(valuesOf(c, 0)); }},
    {"UNIQUE", 1, 3, "avv", unique},
};

}  // namespace

// The span stays valid for the whole run, as the table is static.
std::span<const Function> ArrayFunctions() { return functions; }

}  // namespace xlsx
