#include "xlsx/calc/open.h"

#include <cmath>

#include "base/text.h"
#include "xlsx/calc/circular.h"
#include "xlsx/calc/evaluator.h"
#include "xlsx/calc/references.h"

namespace xlsx {
namespace {

constexpr std::chrono::seconds lookingTime{1};  // a contradiction is mostly met at once

// Else it may be a condition, or a number or a date as another language writes them.
bool isWord(std::string_view text) { return text.find_first_of("0123456789<=>*?~") == text.npos; }

// Sums and the like: on those all applications agree. They don't on what is rounded (1.005), equal (0.1+0.2 and
// 0.3) or greater ("co-op" and "coop").
bool isPlain(std::span<const Token> formula) {
    using enum Token::Kind;
    constexpr std::string_view functions[] = {"AVERAGE", "COUNT",   "COUNTA",    "COUNTIF", "COUNTIFS",
                                              "IF",      "IFERROR", "MAX",       "MIN",     "SUM",
                                              "SUMIF",   "SUMIFS",  "SUMPRODUCT"};
    const auto isText = [&](std::size_t at) { return at < formula.size() && formula[at].Is == Text; };
    // There a comparison gives truth values, which only some applications count.
    const bool hasArrays = std::ranges::find(formula, "SUMPRODUCT", &Token::Body) != formula.end();
    for (std::size_t at = 0; at < formula.size(); at++) {
        const auto& [kind, prefix, body] = formula[at];
        const bool compares = kind == Sign && body.find_first_of("<=>&") != body.npos;
        const bool comparesWithText =
            !hasArrays && (body == "=" || body == "<>") && (isText(at - 1) || isText(at + 1));
        const bool isKnown = kind == Number || kind == Sign || kind == Reference || kind == Table ||
                             (kind == Text && isWord(body)) ||
                             (kind == Function && text::IsOneOf(body, functions));
        if (!isKnown || (compares && !comparesWithText)) return false;
    }
    return true;
}

bool readsPlainValues(const Workbook& book, Cells& cells, std::span<const Token> formula, Place place) {
    bool isPlain = true;
    for (const auto& token : formula)
        for (const auto& range : CellsRead(book, token, place).Ranges)
            Grid(cells, range).Each([&](const Value& value, int, int) {
                isPlain = isPlain && !value.IsBool() && (!value.IsText() || isWord(value.Text()));
                return isPlain;
            });
    return isPlain;
}

bool contradicts(base::Context& ctx, const Workbook& book, Cells& cells,
                 std::unordered_map<std::string, Value>& memory, Place place, const Cell& cell) {
    const auto& formula = *cell.Formula;
    if (!cell.Stored.IsNumber() || !formula.Computable || formula.Fills || formula.Grows) return false;
    const auto text = formula.TextAt(place.At);
    const auto tokens = TokensRead(text, Reads::Surely);
    if (!isPlain(tokens)) return false;
    Evaluator now(ctx, book, cells, memory, place);
    const auto result = now.Run(text).Scalar;
    // Of a formula that has no result it can't have been calculated.
    if (now.Awaited) return readsPlainValues(book, cells, tokens, place);
    if (now.Halted() || now.TookOwn || now.ShowsFirst || !result.IsNumber()) return false;
    const auto last = cell.Stored.Number();
    // Large sums that cancel each other leave more than the last digit.
    const auto unsure = std::max(1e-4, 1e-11 * std::abs(last));
    return std::abs(result.Number() - last) > unsure && readsPlainValues(book, cells, tokens, place);
}

bool contradictsItself(base::Context& ctx, const Workbook& book) {
    Cells cells(book, Recalculate::Missing);
    std::unordered_map<std::string, Value> memory;
    for (int sheet = 0; sheet < std::ssize(book.Sheets); sheet++)
        for (const auto& [column, held] : book.Sheets[sheet].Columns)
            for (const auto& [row, cell] : held) {
                if (ctx.Cancelled()) return false;
                if (!cell.Formula || !contradicts(ctx, book, cells, memory, {sheet, {row, column}}, cell))
                    continue;
                // Whoever refers to himself shows nothing that follows from it.
                Cells all(book, Recalculate::All);
                return FindCircles(ctx, book, all).empty() && !ctx.Cancelled();
            }
    return false;
}

}  // namespace

base::Result<Workbook> OpenWorkbook(base::Context& ctx, std::string bytes) {
    auto book = TRY(Workbook::Open(std::move(bytes)));
    base::Context looking(ctx, lookingTime);
    if (book.Results == Results::Unproven && book.Rounds == 0 && !book.IsRounded &&
        contradictsItself(looking, book))
        book.Results = Results::Old;
    return book;
}

}  // namespace xlsx
