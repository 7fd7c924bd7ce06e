#include "xlsx/calc/calculator.h"

#include <fmt/format.h>

#include <cmath>

#include "base/text.h"
#include "xlsx/calc/arrays.h"
#include "xlsx/calc/circular.h"
#include "xlsx/calc/evaluator.h"
#include "xlsx/calc/references.h"
#include "xlsx/calc/what_if.h"

namespace xlsx {
namespace {

constexpr std::string_view otherSize =
    "its result now takes another number of cells; Excel fills them in on opening";

// In more than the last digits, on which applications don't agree.
bool differ(const Value& a, const Value& b) {
    if (a.Type() != b.Type() || !a.IsNumber()) return a.Type() != b.Type() || a.Plain() != b.Plain();
    return std::abs(a.Number() - b.Number()) > 1e-9 * std::abs(a.Number());
}

double stepBetween(const Value& a, const Value& b) {
    if (a.IsNumber() && b.IsNumber()) return std::abs(a.Number() - b.Number());
    return differ(a, b) ? std::numeric_limits<double>::infinity() : 0;
}

}  // namespace

std::string FormulaProblem::Text() const {
    return fmt::format("{}{}{} ={} {} {}", Sheet, Sheet.empty() ? "" : "!", Ref, Formula,
                       Computed ? "→" : "— not computed:", Result);
}

Calculator::Calculator(base::Context& ctx, const Workbook& book, Recalculate what)
    : ctx(ctx), book(book), cells(book, what) {
    for (auto& circle : FindCircles(ctx, book, cells)) {
        if (book.Rounds > 0) {
            join(circle.Cells, std::move(circle.Reads));
            continue;
        }
        for (const auto& [place, message] : circle.Messages) {
            if (formulaOf(place) != place) continue;
            if (circle.IsNew) {
                failInCircle(place, message);
                continue;
            }
            keep(place);
            oldCircles[place] = message;
        }
    }
}

base::Result<Value> Calculator::Compute(Place place) {
    if (const auto line = cells.LineAt(place.Sheet, place.At.Column)) {
        if (line->Open.contains(place.At.Row)) settle(formulaOf(place));
        if (const auto failed = line->Failed.find(place.At.Row); failed != line->Failed.end())
            return base::Error(failed->second);
    }
    if (const auto why = unfinished.find(formulaOf(place)); why != unfinished.end())
        return base::Error(why->second);
    return cells.At(place);
}

// An array formula stands in one of the cells that show its result.
Place Calculator::formulaOf(Place place) const {
    const auto& filled = book.Sheets[place.Sheet].Filled;
    const auto from = filled.find(place.At);
    return from == filled.end() ? place : Place{place.Sheet, from->second};
}

std::vector<Position> Calculator::shownIn(Place place) const {
    const auto& formula = *cellAt(place).Formula;
    const auto own = Area::Between(place.At, place.At);
    const auto area = formula.Computable || formula.IsWhatIf ? formula.Fills.value_or(own) : own;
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

void Calculator::failInCircle(Place formula, const std::string& message) {
    fail(formula, message);
    wrong.insert(formula);
}

std::optional<Place> Calculator::LeftToExcel(Place formula) const {
    const auto cause = causes.find(formula);
    const auto first = cause == causes.end() ? formula : cause->second;
    return wrong.contains(first) ? std::nullopt : std::optional(first);
}

void Calculator::store(Place formula, const Operand& result) {
    for (const auto at : shownIn(formula)) {
        auto& line = *cells.LineAt(formula.Sheet, at.Column);
        const auto& last = line.Values[line.From(at.Row)];
        auto anew = ShownValue(result, at.Row - formula.At.Row, at.Column - formula.At.Column);
        if (cells.HasResults && differ(anew, last)) cells.NoteChange({formula.Sheet, at});
        largestStep = std::max(largestStep, stepBetween(anew, last));
        line.Set(at.Row, std::move(anew));
        line.Open.erase(at.Row);
    }
}

void Calculator::keep(Place formula) {
    for (const auto at : shownIn(formula)) cells.LineAt(formula.Sheet, at.Column)->Open.erase(at.Row);
}

const std::map<Place, Area>& Calculator::FindSpilling() {
    for (const auto place : cells.Sizeless) (void)Compute(place);  // only to learn its size
    return spilling;
}

bool Calculator::mayStand(Place place) const {
    return cells.HasResults && book.Results != Results::Manual && book.HasSureResult(cellAt(place)) &&
           !stale.contains(place) && !ctx.Cancelled();
}

Evaluator Calculator::checkLast(Place place, bool canRun) {
    Evaluator last(ctx, book, cells, memory, place);
    const auto& formula = *cellAt(place).Formula;
    if (!formula.IsWhatIf)
        last.CheckLastResult(formula.TextAt(place.At), canRun);
    else if (book.Results == Results::Old || RestsOnEdits(book, place))
        last.Refuse("it rests on a cell that has changed");
    return last;
}

std::optional<Range> Calculator::run(Place place) {
    if (mayStand(place)) {
        const auto last = checkLast(place, true);
        if (last.Awaited) return last.Awaited;
        if (!last.Halted()) {
            keep(place);
            return std::nullopt;
        }
        stale.insert(place);
    }
    const auto& cell = cellAt(place);
    const auto& formula = *cell.Formula;
    const auto text = formula.TextAt(place.At);
    Evaluator evaluator(ctx, book, cells, memory, place);
    Operand result;
    if (formula.Computable)
        result = evaluator.Run(text, formula.Fills.has_value());
    else
        evaluator.Refuse("this checker does not compute such a formula; Excel does on opening");
    if (evaluator.Awaited) return evaluator.Awaited;
    if (formula.Typed && !formula.Fills &&
        (evaluator.TookOwn || evaluator.ShowsFirst || NeedsArrays(book, text, place.Sheet))) {
        Evaluator whole(ctx, book, cells, memory, place);
        auto all = whole.Run(text, true);
        if (whole.Awaited) return whole.Awaited;
        if (all.Scalar.IsNumber() && cancelsToZero(place, text, all.Scalar.Number())) all = 0;
        if (!whole.Halted() && isMeantWhole(place, evaluator, result.Scalar, whole, all)) {
            storeGrowing(place, all);
            return std::nullopt;
        }
    }
    if (!evaluator.Halted()) {
        if (result.Scalar.IsNumber() && cancelsToZero(place, text, result.Scalar.Number())) result = 0;
        formula.Grows ? storeGrowing(place, result) : store(place, result);
        return std::nullopt;
    }
    if (book.HasResult(cell) && !ctx.Cancelled()) {
        const auto last = checkLast(place, false);
        if (last.Awaited) return last.Awaited;
        if (!last.Halted()) {
            keep(place);
            return std::nullopt;
        }
    }
    fail(place, evaluator.Failure);
    if (evaluator.Lacks) {
        const auto lacks = formulaOf(*evaluator.Lacks);
        const auto cause = causes.find(lacks);
        causes[place] = cause == causes.end() ? lacks : cause->second;
    }
    if (formula.Typed && !formula.Fills && MayWorkOnArrays(book, text, place.Sheet))
        spilling[place] = Area::Between(place.At, place.At);  // Excel fills in the others on opening
    return std::nullopt;
}

// What a person types is meant with all its values. But nobody wants a formula that can't show them, as long as
// it makes sense for its own row.
bool Calculator::isMeantWhole(Place place, const Evaluator& plain, const Value& ownValue,
                              const Evaluator& whole, const Operand& all) const {
    const auto area = AreaFrom(place.At, all);
    // Also when its own row gives the same today: the cells may still be empty.
    if (area.Height() == 1 && area.Width() == 1) return true;
    if (plain.Halted() || plain.ShowsFirst || ownValue.IsFault()) return true;
    const bool ofColumns = whole.TookColumns && area.Height() >= cells.LastRow;
    return !ofColumns && !IsRepeated(book.Sheets[place.Sheet], place.At) && HasRoom(book, place, area);
}

void Calculator::storeGrowing(Place place, const Operand& result) {
    const auto own = Area::Between(place.At, place.At), wanted = AreaFrom(place.At, result);
    const bool hasRoom = HasRoom(book, place, wanted);
    const bool tooMany = double(wanted.Height()) * wanted.Width() > MostFilled;
    const auto area = hasRoom && !tooMany ? wanted : own;
    const bool moves = cellAt(place).Formula->Fills != area;
    if (moves) spilling[place] = area;
    store(place, hasRoom ? result : Fault::Spill);
    if (tooMany || (moves && wanted != own && hasRoom)) fail(place, std::string(otherSize));
}

void Calculator::settle(Place first) {
    struct task {
        Place Cell;
        std::optional<Range> Awaited{};
    };
    std::vector<task> tasks{{first}};
    std::set<Place> waiting;
    const auto leave = [&] {
        waiting.erase(tasks.back().Cell);
        tasks.pop_back();
    };
    while (!tasks.empty()) {
        const auto [place, awaited] = tasks.back();
        auto needed = awaited ? cells.FirstOpen(*awaited) : std::nullopt;
        if (needed) needed = formulaOf(*needed);
        if (!isOpen(place)) {  // it was part of a circle that has been calculated meanwhile
        } else if (ctx.Cancelled()) {
            fail(place, std::string(OutOfTime));
        } else if (needed && waiting.contains(*needed)) {
            // Often only the look at last results has led here: =INDEX(A:A,3) needs one cell, but rests on all.
            std::vector<Place> loop;
            for (; !mayStand(tasks.back().Cell) && tasks.back().Cell != *needed; leave())
                loop.push_back(tasks.back().Cell);
            const auto checked = tasks.back().Cell;
            loop.push_back(checked);
            if (mayStand(checked))
                stale.insert(checked);
            else if (book.Rounds > 0)  // here and below, by way of a name, OFFSET or the like
                join(loop);
            else
                failInCircle(checked, CircleMessage({CellLabel(book, place, checked.Sheet)}));
            tasks.back().Awaited.reset();
            waiting.erase(checked);
            continue;
        } else if (needed) {
            tasks.push_back({*needed});
            continue;
        } else {
            const auto circle = circles.find(place);
            if ((tasks.back().Awaited = circle == circles.end() ? run(place) : runCircle(*circle->second))) {
                waiting.insert(place);
                continue;
            }
        }
        leave();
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

namespace {

// Whether cells were filled or emptied that other formulas may have read before.
bool spill(Workbook& book, Calculator& calculator) {
    bool others = false;
    for (const auto& [place, area] : calculator.FindSpilling()) {
        auto& sheet = book.Sheets[place.Sheet];
        const auto own = Area::Between(place.At, place.At);
        others = others || area != own || sheet.Find(place.At)->Formula->Fills.value_or(own) != own;
        if (HasRoom(book, place, area)) sheet.Spill(place.At, area);  // another may have taken it just now
    }
    return others;
}

std::string told(const base::Result<Value>& result) {
    if (!result) return result.error().Text();
    const bool isBlocked = result->IsFault() && result->Fault() == Fault::Spill;
    return result->Plain() + (isBlocked ? " (the cells that it would fill are not empty)" : "");
}

bool sumsUpOneOf(const Workbook& book, const Pivot& pivot, const std::set<Place>& cells) {
    for (const auto& token : Tokenize(pivot.Source)) {
        const auto name = token.Is == Token::Kind::Name ? FindName(book, token, 0) : nullptr;
        // A name may stand for a range that grows: it is enough to be on that sheet.
        for (const auto& part : name ? Tokenize(name->Formula) : std::vector{token})
            for (const auto& range : CellsRead(book, part, {}).Ranges)
                if (std::ranges::any_of(cells, [&](const Place& place) {
                        return place.Sheet == range.Sheet && (name || range.Area.Holds(place.At));
                    }))
                    return true;
    }
    return false;
}

void findOldPivots(Workbook& book, const std::set<Place>& edited, const std::set<Place>& computed) {
    for (auto& sheet : book.Sheets)
        for (auto& pivot : sheet.Pivots)
            pivot.IsOld = pivot.IsOld || sumsUpOneOf(book, pivot, edited) || sumsUpOneOf(book, pivot, computed);
}

Calculation calculateAll(Workbook& book, Calculator& calculator, Recalculate what) {
    constexpr std::size_t withFormula = 1000;  // more are only ever counted, and a shared formula may be long
    Calculation done;
    const auto trusted = [&](const Cell& cell) {
        return what == Recalculate::Missing && book.HasSureResult(cell);
    };
    std::set<Place> edited;
    for (int index = 0; index < std::ssize(book.Sheets); index++)
        for (const auto& [at, was] : book.Sheets[index].Edited) edited.insert({index, at});
    for (int index = 0; index < std::ssize(book.Sheets); index++) {
        auto& sheet = book.Sheets[index];
        const auto all = sheet.Cells();
        for (const auto& [at, cell] : all) {
            const auto show = [&](const base::Result<Value>& result) {
                if (result || !calculator.GoesOn({index, at})) sheet.SetResult(at, result ? *result : Value());
            };
            if (sheet.Filled.contains(at) && !trusted(*cell)) show(calculator.Compute({index, at}));
            if (!cell->Formula || trusted(*cell) || (!cell->Formula->Computable && !book.HasResult(*cell)))
                continue;
            const auto result = calculator.Compute({index, at});
            const bool hadResult = !cell->Stored.IsBlank();
            const bool isNew = result ? differ(*result, cell->Stored) : hadResult;
            show(result);
            if (!cell->Formula->Computable && result) continue;
            done.Formulas++;
            if (cell->Formula->Grows && edited.contains({index, at}))
                done.Youngest.merge(GrowingFunctions(cell->Formula->TextAt(at)));
            if (isNew && result && (hadResult || what == Recalculate::Missing))
                done.Computed.insert(done.Computed.end(), {index, at});
            const auto circle = calculator.OldCircles().find({index, at});
            const bool isCircular = circle != calculator.OldCircles().end();
            if (result && !isCircular && (!result->IsFault() || what == Recalculate::Missing)) continue;
            const auto lacks = result ? std::nullopt : calculator.LeftToExcel({index, at});
            const bool isOurs = edited.contains({index, at}) || (lacks && edited.contains(*lacks));
            done.Problems.push_back(
                {.Sheet = sheet.Name,
                 .Ref = CellName(at),
                 .Formula = done.Problems.size() < withFormula ? cell->Formula->TextAt(at) : "",
                 .Result = isCircular ? circle->second : told(result),
                 .Computed = result && !isCircular,
                 .IsOld = !isNew && !isOurs,
                 .IsExcels = lacks && !edited.contains(*lacks)});
        }
    }
    findOldPivots(book, edited, done.Computed);
    return done;
}

}  // namespace

Calculation Calculate(base::Context& ctx, Workbook& book, Recalculate what) {
    constexpr int maxRounds = 20;  // a formula that grows may read what another one fills
    for (int round = 1;; round++) {
        Calculator calculator(ctx, book, what);
        if (spill(book, calculator) && round < maxRounds) continue;
        auto done = calculateAll(book, calculator, what);
        const bool hasAll = what == Recalculate::All || book.Results >= Results::Zeros;
        if (hasAll && !ctx.Cancelled()) book.Results = Results::Right;
        return done;
    }
}

}  // namespace xlsx
