/*
 * Implements the logical functions, the tests on a value's type and the questions about a cell.
 * Functions that choose among their arguments do so through small pickers that return an
 * argument's index, and the table lists the picker next to the function. AND, OR and XOR share one
 * tally of truth values and differ only in how they judge it. Functions about cells work from a
 * range's position and look into the book or its values only where needed.
 */
#include <fmt/format.h>

#include <cmath>

#include "base/files/files.h"
#include "xlsx/calc/functions.h"

namespace xlsx {
namespace {

// Pickers return an index into the arguments, where 0 is the condition itself. Function and table
// entry use the same picker, so change the choice here and not in the function.
int pickBranch(Call& c) { return c.Bool(0) ? 1 : 2; }
int pickChoice(Call& c) { return c.Whole(0); }

Operand branch(Call& c) {
    const int picked = pickBranch(c);
    // An IF with two arguments has no index 2, so a false condition gives FALSE.
    return picked < c.Count() ? c.Any(picked) : Value(false);
}

Operand choose(Call& c) {
    const int picked = pickChoice(c);
    return picked > 0 && picked < c.Count() ? c.Any(picked) : Value(Fault::Value);
}

Operand firstTrue(Call& c) {
    // Conditions are tried in order and stop at the first true one. A last condition without a
    // partner is not looked at.
    for (int at = 0; at + 1 < c.Count(); at += 2)
        if (c.Bool(at)) return c.Any(at + 1);
    return Fault::NotAvailable;
}

Operand firstEqual(Call& c) {
    const auto& wanted = c.Sound(0);
    for (int at = 1; at + 1 < c.Count(); at += 2)
        if (Compare(wanted, c.Sound(at)) == 0) return c.Any(at + 1);
    // After the wanted value come pairs, so an even count leaves one argument over as the default:
    // with 4 arguments, 1 and 2 are a pair and 3 is the default.
    return c.Count() % 2 == 0 ? c.Any(c.Count() - 1) : Value(Fault::NotAvailable);
}

struct votes {
    int True = 0, False = 0;
};
votes votesOf(Call& c) {
    votes cast;
    c.Each(0, c.Count(), [&](const Value& value, bool direct) {
        // Text found in a range is ignored, while text written directly as an argument must
        // convert to a truth value or the call fails.
        if (value.IsText() && !direct) return;
        const auto truth = ToBool(value);
        if (truth.IsFault())
            c.Fail(truth.Fault());
        else
            (truth.Bool() ? cast.True : cast.False)++;
    });
    // With nothing to count, AND would otherwise be true and OR false.
    if (cast.True + cast.False == 0) c.Fail(Fault::Value);
    return cast;
}

bool isMissing(const Value& value) { return value.IsFault() && value.Fault() == Fault::NotAvailable; }
// The bool becomes the index: 0 keeps the value itself, 1 takes the substitute.
int pickOnError(Call& c) { return c.Any(0).IsFault(); }
int pickOnMissing(Call& c) { return isMissing(c.Any(0)); }
// The fraction is dropped first, and the test is against 0 and not 1 because fmod keeps the sign:
// -3.5 becomes -3, with a remainder of -1.
bool isOdd(Call& c) { return std::fmod(std::trunc(c.Number(0)), 2) != 0; }

Operand asNumber(Call& c) {
    const auto& value = c.Sound(0);
    return value.IsText() ? 0 : c.NumberOf(value);
}

Operand isFormula(Call& c) {
    // Only the top left cell of the range counts. An argument without a range, or a cell that is
    // not found, gives FALSE.
    const auto range = c.Cells(0);
    const auto cell =
        range ? c.In.Book.Sheets[range->Sheet].Find({range->Area.Top, range->Area.Left}) : nullptr;
    return cell && cell->Formula;
}

Operand aboutCell(Call& c) {
    const auto what = Folded(c.Text(0));
    const auto range =
        c.Count() > 1 ? c.Cells(1) : Range{c.In.Own.Sheet, Area::Between(c.In.Own.At, c.In.Own.At)};
    if (!range) return {};
    const Position at{range->Area.Top, range->Area.Left};
    const Range first{range->Sheet, Area::Between(at, at)};
    if (what == "row" || what == "col") return what == "row" ? at.Row : at.Column;
    // Gives "$B$3" for row 3 of column 2. For a cell on another sheet this falls through to the
    // refusal below, as does "filename" for a book without a path.
    if (what == "address" && range->Sheet == c.In.Own.Sheet)
        return fmt::format("${}${}", ColumnName(at.Column), at.Row);
    if (const auto& book = c.In.Book; what == "filename" && !book.Path.empty())
        return fmt::format("{}/[{}]{}", files::Folder(book.Path), files::Base(book.Path),
                           book.Sheets[range->Sheet].Name);
    // Hands back the reference and not the value, so nothing has to be read here.
    if (what == "contents") return first;
    if (what != "type") return c.In.Refuse(fmt::format("CELL(\"{}\") is known only to the application", what));
    // The value is read only after Require has agreed. Faults, numbers and truth values all count
    // as "v".
    if (!c.In.Require(first)) return {};
    const auto& value = c.In.Values.At({range->Sheet, at});
    return value.IsBlank() ? "b" : value.IsText() ? "l" : "v";
}

constexpr Function functions[] = {
    {"AND", 1, Many, "r", [](Call& c) -> Operand { return votesOf(c).False == 0; }},
    {"CELL", 1, 2, "vp", aboutCell},
    {"CHOOSE", 2, Many, "v", choose, false, pickChoice},
    {"FALSE", 0, 0, "v", [](Call&) -> Operand { return false; }},
    {"IF", 2, 3, "v", branch, false, pickBranch},
    {"IFERROR", 2, 2, "v", [](Call& c) -> Operand { return c.Any(pickOnError(c)); }, false, pickOnError},
    {"IFNA", 2, 2, "v", [](Call& c) -> Operand { return c.Any(pickOnMissing(c)); }, false, pickOnMissing},
    {"IFS", 2, Many, "v", firstTrue},
    {"ISBLANK", 1, 1, "v", [](Call& c) -> Operand { return c.Any(0).IsBlank(); }},
    {"ISERR", 1, 1, "v", [](Call& c) -> Operand { return c.Any(0).IsFault() && !isMissing(c.Any(0)); }},
    {"ISERROR", 1, 1, "v", [](Call& c) -> Operand { return c.Any(0).IsFault(); }},
    {"ISEVEN", 1, 1, "v", [](Call& c) -> Operand { return !isOdd(c); }},
    {"ISFORMULA", 1, 1, "p", isFormula},
    {"ISLOGICAL", 1, 1, "v", [](Call& c) -> Operand { return c.Any(0).IsBool(); }},
    {"ISNA", 1, 1, "v", [](Call& c) -> Operand { return isMissing(c.Any(0)); }},
    {"ISNONTEXT", 1, 1, "v", [](Call& c) -> Operand { return !c.Any(0).IsText(); }},
    {"ISNUMBER", 1, 1, "v", [](Call& c) -> Operand { return c.Any(0).IsNumber(); }},
    {"ISODD", 1, 1, "v", [](Call& c) -> Operand { return isOdd(c); }},
    {"ISREF", 1, 1, "p", [](Call& c) -> Operand { return !c.Arguments[0].Ranges.empty(); }},
    {"ISTEXT", 1, 1, "v", [](Call& c) -> Operand { return c.Any(0).IsText(); }},
    {"N", 1, 1, "v", asNumber},
    {"NA", 0, 0, "v", [](Call&) -> Operand { return Fault::NotAvailable; }},
    {"NOT", 1, 1, "v", [](Call& c) -> Operand { return !c.Bool(0); }},
    {"OR", 1, Many, "r", [](Call& c) -> Operand { return votesOf(c).True > 0; }},
    {"SWITCH", 3, Many, "v", firstEqual},
    {"T", 1, 1, "v", [](Call& c) -> Operand { return c.Sound(0).IsText() ? c.Any(0) : Value(""); }},
    {"TRUE", 0, 0, "v", [](Call&) -> Operand { return true; }},
    {"XOR", 1, Many, "r", [](Call& c) -> Operand { return votesOf(c).True % 2 == 1; }},
};

}  // namespace

std::span<const Function> LogicFunctions() { return functions; }

}  // namespace xlsx
