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

std::vector<Position> Calculator::shownIn(Place formula) const {
    const auto& fills = book.Sheets[formula.Sheet].Find(formula.At)->Formula->Fills;
    const auto area = fills.value_or(Area::Between(formula.At, formula.At));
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
        line.Values[line.From(at.Row)] =
            ShownValue(result, at.Row - formula.At.Row, at.Column - formula.At.Column);
        line.Open.erase(at.Row);
    }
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
            const auto& cell = *book.Sheets[place.Sheet].Find(place.At)->Formula;
            const auto formula = cell.TextAt(place.At);
            Evaluator evaluator(ctx, book, cells, memory, place);
            auto result = evaluator.Run(formula, cell.Fills.has_value());
            if ((tasks.back().Awaited = evaluator.Awaited)) {
                waiting.insert(place);
                continue;
            }
            if (result.Scalar.IsNumber() && cancelsToZero(place, formula, result.Scalar.Number())) result = 0;
            store(place, result);
            if (cell.Grows && !fits(result, *cell.Fills)) evaluator.Refuse(std::string(otherSize));
            if (evaluator.Halted()) fail(place, evaluator.Failure);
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
    for (int index = 0; index < std::ssize(book.Sheets); index++) {
        auto& sheet = book.Sheets[index];
        const auto all = sheet.Cells();
        for (const auto& [at, cell] : all) {
            if (sheet.Filled.contains(at))
                if (const auto part = calculator.Compute({index, at})) sheet.SetResult(at, *part);
            if (!cell->IsComputable() || (what == Recalculate::Missing && !cell->Stored.IsBlank())) continue;
            done.Formulas++;
            const auto result = calculator.Compute({index, at});
            if (result) sheet.SetResult(at, *result);
            if (result && what == Recalculate::Missing) done.Computed.insert({index, at});
            if (result && (!result->IsFault() || what == Recalculate::Missing)) continue;
            done.Problems.push_back({sheet.Name, CellName(at),
                                     done.Problems.size() < withFormula ? cell->Formula->TextAt(at) : "",
                                     result ? result->Plain() : result.error().Text(), result.has_value()});
        }
    }
    return done;
}

}  // namespace xlsx
