#include "xlsx/calc/calculator.h"

#include <fmt/format.h>

#include <cmath>

#include "base/text.h"
#include "xlsx/calc/circular.h"
#include "xlsx/calc/evaluator.h"
#include "xlsx/calc/references.h"

namespace xlsx {
namespace {

constexpr std::string_view otherSize =
    "its result now takes another number of cells; Excel fills them in on opening";

bool fits(const Operand& result, const Area& area) {
    const int height = result.Array ? result.Array->Height : 1, width = result.Array ? result.Array->Width : 1;
    return height == area.Height() && width == area.Width();
}

// In more than the last digits, on which applications don't agree.
bool differ(const Value& a, const Value& b) {
    if (a.Type() != b.Type() || !a.IsNumber()) return a.Type() != b.Type() || a.Plain() != b.Plain();
    return std::abs(a.Number() - b.Number()) > 1e-9 * std::abs(a.Number());
}

}  // namespace

std::string FormulaProblem::Text() const {
    return fmt::format("{}{}{} ={} {} {}", Sheet, Sheet.empty() ? "" : "!", Ref, Formula,
                       Computed ? "→" : "— not computed:", Result);
}

Calculator::Calculator(base::Context& ctx, const Workbook& book, Recalculate what)
    : ctx(ctx), book(book), cells(book, what) {
    for (const auto& [place, message] : CircularCells(ctx, book, cells))
        if (formulaOf(place) == place) fail(place, message);
}

base::Result<Value> Calculator::Compute(Place place) {
    if (const auto line = cells.LineAt(place.Sheet, place.At.Column)) {
        if (line->Open.contains(place.At.Row)) settle(formulaOf(place));
        if (const auto failed = line->Failed.find(place.At.Row); failed != line->Failed.end())
            return base::Error(failed->second);
    }
    return cells.At(place);
}

// An array formula stands in one of the cells that show its result.
Place Calculator::formulaOf(Place place) const {
    const auto& filled = book.Sheets[place.Sheet].Filled;
    const auto from = filled.find(place.At);
    return from == filled.end() ? place : Place{place.Sheet, from->second};
}

std::vector<Position> Calculator::shownIn(Place place) const {
    const auto& formula = *book.Sheets[place.Sheet].Find(place.At)->Formula;
    const auto own = Area::Between(place.At, place.At);
    const auto area = formula.Computable ? formula.Fills.value_or(own) : own;
    std::vector<Position> all;
    for (int row = area.Top; row <= area.Bottom; row++)
        for (int column = area.Left; column <= area.Right; column++) all.push_back({row, column});
    return all;
}

void Calculator::fail(Place formula, const std::string& why) {
    for (const auto at : shownIn(formula)) {
        auto& line = *cells.LineAt(formula.Sheet, at.Column);
        line.Open.erase(at.Row);
        line.Failed[at.Row] = why;
    }
}

void Calculator::store(Place formula, const Operand& result) {
    for (const auto at : shownIn(formula)) {
        auto& line = *cells.LineAt(formula.Sheet, at.Column);
        auto& value = line.Values[line.From(at.Row)];
        auto anew = ShownValue(result, at.Row - formula.At.Row, at.Column - formula.At.Column);
        if (cells.HasResults && differ(anew, value)) cells.NoteChange({formula.Sheet, at});
        value = std::move(anew);
        line.Open.erase(at.Row);
    }
}

void Calculator::keep(Place formula) {
    for (const auto at : shownIn(formula)) cells.LineAt(formula.Sheet, at.Column)->Open.erase(at.Row);
}

std::optional<Range> Calculator::run(Place place) {
    const auto& cell = *book.Sheets[place.Sheet].Find(place.At);
    const auto& formula = *cell.Formula;
    const auto text = formula.TextAt(place.At);
    Evaluator evaluator(ctx, book, cells, memory, place);
    Operand result;
    if (formula.Computable)
        result = evaluator.Run(text, formula.Fills.has_value());
    else
        evaluator.Refuse("this checker does not compute such a formula; Excel does on opening");
    if (evaluator.Awaited) return evaluator.Awaited;
    if (!evaluator.Halted()) {
        if (result.Scalar.IsNumber() && cancelsToZero(place, text, result.Scalar.Number())) result = 0;
        store(place, result);
        if (formula.Grows && !fits(result, *formula.Fills)) fail(place, std::string(otherSize));
        return std::nullopt;
    }
    // An application that knows more functions may have left a result, on which others rest.
    Evaluator last(ctx, book, cells, memory, place);
    const bool hasResult = book.HasResult(cell) && !ctx.Cancelled();
    if (hasResult) last.CheckLastResult(text);
    if (last.Awaited) return last.Awaited;
    if (!hasResult || last.Halted())
        fail(place, evaluator.Failure);
    else
        keep(place);
    return std::nullopt;
}

void Calculator::settle(Place first) {
    struct task {
        Place Cell;
        std::optional<Range> Awaited{};
    };
    std::vector<task> tasks{{first}};
    std::set<Place> waiting;
    while (!tasks.empty()) {
        const auto [place, awaited] = tasks.back();
        auto needed = awaited ? cells.FirstOpen(*awaited) : std::nullopt;
        if (needed) needed = formulaOf(*needed);
        if (ctx.Cancelled()) {
            fail(place, std::string(OutOfTime));
        } else if (needed && waiting.contains(*needed)) {  // by way of a name, OFFSET or the like
            fail(place, CircleMessage({CellLabel(book, *needed, place.Sheet)}));
        } else if (needed) {
            tasks.push_back({*needed});
            continue;
        } else {
            if ((tasks.back().Awaited = run(place))) {
                waiting.insert(place);
                continue;
            }
        }
        waiting.erase(place);
        tasks.pop_back();
    }
}

// What is left of 0.1+0.2-0.3 is no result; the same size from a product is one.
bool Calculator::cancelsToZero(Place place, std::string_view formula, double result) {
    constexpr std::string_view adding[] = {"SUM", "SUMIF", "SUMIFS", "IF", "IFERROR", "ABS"};
    if (result == 0 || std::abs(result) >= 1e-6) return false;
    double largest = 0;
    int room = 100'000;
    for (const auto& token : Tokenize(formula)) {
        if (token.Is == Token::Kind::Sign && token.Body.find_first_of("*/^") != token.Body.npos) return false;
        if (token.Is == Token::Kind::Function && !text::IsOneOf(FunctionName(token.Body), adding)) return false;
        if (token.Is == Token::Kind::Number)
            largest = std::max(largest, text::Parse<double>(token.Body).value_or(0));
        if (token.Is != Token::Kind::Reference) continue;
        const auto named = CellsNamed(book, token, place.Sheet);
        Grid(cells, named).Each([&](const Value& value, int, int) {
            if (value.IsNumber()) largest = std::max(largest, std::abs(value.Number()));
            return --room > 0;
        });
    }
    return std::abs(result) <= largest * 1e-12;
}

Calculation Calculate(base::Context& ctx, Workbook& book, Recalculate what) {
    constexpr std::size_t withFormula = 1000;  // more are only ever counted, and a shared formula may be long
    Calculation done;
    Calculator calculator(ctx, book, what);
    const auto trusted = [&](const Cell& cell) { return what == Recalculate::Missing && book.HasResult(cell); };
    for (int index = 0; index < std::ssize(book.Sheets); index++) {
        auto& sheet = book.Sheets[index];
        const auto all = sheet.Cells();
        for (const auto& [at, cell] : all) {
            if (sheet.Filled.contains(at) && !trusted(*cell)) {
                const auto part = calculator.Compute({index, at});
                sheet.SetResult(at, part ? *part : Value());
            }
            if (!cell->Formula || trusted(*cell) || (!cell->Formula->Computable && !book.HasResult(*cell)))
                continue;
            const auto result = calculator.Compute({index, at});
            const bool isNew = result && differ(*result, cell->Stored);
            sheet.SetResult(at, result ? *result : Value());
            if (!cell->Formula->Computable && result) continue;
            done.Formulas++;
            if (isNew && what == Recalculate::Missing) done.Computed.insert({index, at});
            if (result && (!result->IsFault() || what == Recalculate::Missing)) continue;
            done.Problems.push_back({sheet.Name, CellName(at),
                                     done.Problems.size() < withFormula ? cell->Formula->TextAt(at) : "",
                                     result ? result->Plain() : result.error().Text(), result.has_value()});
        }
    }
    return done;
}

}  // namespace xlsx
