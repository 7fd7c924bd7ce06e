// Calculates a workbook's formulas. Begin with Calculator::Compute. What it cannot calculate gets a reason,
// never a made-up value.
#pragma once
#include "base/context.h"
#include "xlsx/calc/cells.h"

namespace xlsx {

class Evaluator;
struct Circle;

// A formula that did not compute cleanly.
struct FormulaProblem {
    std::string Sheet, Ref, Formula;
    std::string Result;  // the error value, or why there is none
    bool Computed = false;
    bool IsOld = false;     // its cell was not edited, and shows what it showed before
    bool IsExcels = false;  // nothing is wrong: it is, or rests on, an old formula that only Excel computes

    std::string Text() const;
};

// It sees the workbook as it is now: change nothing but results while it lives. When the Context ends, all that
// is left is "not computed in time".
class Calculator {
public:
    Calculator(base::Context& ctx, const Workbook& book, Recalculate what);

    // The value of any cell; an error value is a value.
    base::Result<Value> Compute(Place place);

    // The formulas that have to be array formulas, or fill other cells than before: see Sheet::Spill.
    const std::map<Place, Area>& FindSpilling();
    // Circles that the file came with. Their cells keep what they show.
    const std::map<Place, std::string>& OldCircles() const { return oldCircles; }
    // Whether it is calculated from its own last result, which so must not get lost.
    bool GoesOn(Place place) const { return circles.contains(formulaOf(place)); }
    // Of one that can't be computed: which formula is left to Excel, itself or one that it rests on. None when
    // that is wrong instead.
    std::optional<Place> LeftToExcel(Place formula) const;

private:
    Place formulaOf(Place place) const;
    std::vector<Position> shownIn(Place place) const;
    void settle(Place place);
    void store(Place formula, const Operand& result);
    std::optional<Range> run(Place formula);  // the cells that it has to wait for
    std::optional<Range> runCircle(Circle& circle);
    std::optional<Range> runInRounds(const Circle& circle);
    void join(const std::vector<Place>& loop, std::vector<Place> reads = {});
    Evaluator checkLast(Place formula, bool canRun);  // halted, unless its last result stands
    const Cell& cellAt(Place place) const { return *book.Sheets[place.Sheet].Find(place.At); }
    bool mayStand(Place formula) const;
    bool isOpen(Place place) { return cells.LineAt(place.Sheet, place.At.Column)->Open.contains(place.At.Row); }
    bool isMeantWhole(Place formula, const Evaluator& plain, const Value& ownValue, const Evaluator& whole,
                      const Operand& all) const;
    void storeGrowing(Place formula, const Operand& result);
    void keep(Place formula);
    void fail(Place formula, const std::string& why);
    void failInCircle(Place formula, const std::string& message);
    bool cancelsToZero(Place place, std::string_view formula, double result);

    base::Context& ctx;
    const Workbook& book;
    Cells cells;
    std::unordered_map<std::string, Value> memory;
    std::set<Place> stale;  // whose last result does not stand, or nobody can tell
    std::map<Place, Area> spilling;
    std::map<Place, std::string> oldCircles;
    std::set<Place> wrong;          // that can not be computed for a reason of their own, such as a new circle
    std::map<Place, Place> causes;  // of formulas that can't be computed for another's sake
    std::map<Place, std::shared_ptr<Circle>> circles;  // by each of their cells; those that go on in rounds
    std::map<Place, std::string> unfinished;           // of those that had to keep their last results: why
    double largestStep = 0;                            // by which a result has moved in this round
};

struct Calculation {
    int Formulas = 0;          // that were to be calculated
    std::set<Place> Computed;  // those that got another result; of Recalculate::Missing, those that got one
    std::vector<FormulaProblem> Problems;  // by sheet, row and column
    // Functions of edited array formulas that older applications don't know. Those calculate such formulas anew
    // whenever they open the file, and show #NAME?.
    std::set<std::string> Youngest;
};
// Stores each result in its cell. A result from before stands while nothing that it rests on has changed:
// whoever calculated it may have known more. Then a formula that can't be calculated has none, since a wrong
// number would be believed. Formulas that were typed become array formulas where they work on arrays.
Calculation Calculate(base::Context& ctx, Workbook& book, Recalculate what);

}  // namespace xlsx
