/*
 * Looks for a stored number that the cells its formula reads no longer give, and marks the
 * workbook as one to be calculated if there is one. Formulas are tried sheet by sheet and only if
 * they are plain enough for applications to agree on them. The first contradiction ends the
 * search, and it counts only when the workbook has no circular references. Running out of time
 * counts as having found none.
 */
#include "xlsx/calc/old_results.h"

#include <cmath>

#include "base/text.h"
#include "xlsx/calc/circular.h"
#include "xlsx/calc/evaluator.h"
#include "xlsx/calc/references.h"

namespace xlsx {
namespace {

constexpr std::chrono::seconds lookingTime{2};  // a contradiction is mostly met at once

// It may be a number or a date as another language writes them.
bool hasDigits(std::string_view text) { return text.find_first_of("0123456789") != text.npos; }

// Sums and the like: on those all applications agree. They don't on ROUND(1.005,2).
bool isPlain(const Workbook& book, const Cells& cells, std::string_view formula, Place place) {
    using enum Token::Kind;
    constexpr std::string_view functions[] = {"AVERAGE", "COUNT",   "COUNTA",    "COUNTIF", "COUNTIFS",
                                              "IF",      "IFERROR", "MAX",       "MIN",     "SUM",
                                              "SUMIF",   "SUMIFS",  "SUMPRODUCT"};
    // One token outside the list is enough to leave the formula out; that includes defined names.
    return std::ranges::all_of(Tokenize(formula), [&](const Token& token) {
        if (token.Is == Function) return text::IsOneOf(token.Body, functions);
        if (token.Is == Text) return !hasDigits(token.Body);
        if (token.Is != Reference && token.Is != Table)
            return token.Is == Number || token.Is == Sign || token.Is == Space;
        // A run of sheets gives several ranges and is refused, as is a prefix with "[", which
        // points into another workbook.
        const auto named = CellsRead(book, token, place).Ranges;
        if (named.size() != 1 || token.Prefix.contains('[')) return false;
        const auto& area = named[0].Area;
        // Larger areas pass without a look at their values. A single cell is looked at: "apple"
        // passes, "5" as text doesn't.
        if (area.Height() > 1 || area.Width() > 1) return true;
        const auto& value = cells.At({named[0].Sheet, {area.Top, area.Left}});
        return !value.IsText() || !hasDigits(value.Text());
    });
}

bool contradicts(base::Context& ctx, const Workbook& book, Cells& cells,
                 std::unordered_map<std::string, Value>& memory, Place place, const Cell& cell) {
    const auto& formula = *cell.Formula;
    // Only a single stored number can be compared, so formulas that fill further cells are passed
    // over.
    if (!cell.Stored.IsNumber() || !formula.Computable || formula.Fills || formula.Grows) return false;
    const auto text = formula.TextAt(place.At);
    if (!isPlain(book, cells, text, place)) return false;
    Evaluator now(ctx, book, cells, memory, place);
    const auto result = now.Run(text).Scalar;
    if (now.Awaited) return true;  // of a formula that has no result it can't have been calculated
    if (now.Halted() || now.TookOwn || now.ShowsFirst || !result.IsNumber()) return false;
    // The tolerance is relative, but never below 1e-6: a stored 2000 is contradicted by 2000.01
    // and not by 2000.001, as the limit is about 0.002.
    const auto size = std::max({1.0, std::abs(result.Number()), std::abs(cell.Stored.Number())});
    return std::abs(result.Number() - cell.Stored.Number()) > 1e-6 * size;
}

bool contradictsItself(base::Context& ctx, const Workbook& book) {
    Cells cells(book, Recalculate::Missing);
    // Shared by the evaluators of all formulas tried here.
    std::unordered_map<std::string, Value> memory;
    for (int sheet = 0; sheet < std::ssize(book.Sheets); sheet++)
        for (const auto& [column, held] : book.Sheets[sheet].Columns)
            for (const auto& [row, cell] : held) {
                if (ctx.Cancelled()) return false;
                if (!cell.Formula || !contradicts(ctx, book, cells, memory, {sheet, {row, column}}, cell))
                    continue;
                // Whoever refers to himself shows nothing that follows from it.
                Cells all(book, Recalculate::All);
                // If time ran out during the search for circles, finding none proves nothing, so
                // the results stay.
                return FindCircles(ctx, book, all).empty() && !ctx.Cancelled();
            }
    return false;
}

}  // namespace

void DistrustOldResults(base::Context& ctx, Workbook& book) {
    const bool isKnown = book.IsCalculated || book.IsToBeCalculated || book.IsManual || book.HasOnlyZeros;
    // Limits the search to lookingTime; the caller's own context is not the one that runs out.
    base::Context looking(ctx, lookingTime);
    // The flags are asked first, so that a workbook they settle costs no evaluation.
    if (!isKnown && book.Rounds == 0 && !book.IsRounded && contradictsItself(looking, book))
        book.IsToBeCalculated = true;
}

}  // namespace xlsx
