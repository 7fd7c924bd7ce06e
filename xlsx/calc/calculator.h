// Calculates a workbook's formulas. Begin with Calculator::Compute. What it cannot calculate gets a reason,
// never a made-up value.
#pragma once
#include "base/context.h"
#include "xlsx/calc/cells.h"

namespace xlsx {

// A formula that did not compute cleanly.
struct FormulaProblem {
    std::string Sheet, Ref, Formula;
    std::string Result;  // the error value, or why there is none
    bool Computed = false;

    std::string Text() const;
};

// It sees the workbook as it is now: change nothing but results while it lives. When the Context ends, all that
// is left is "not computed in time".
class Calculator {
public:
    Calculator(base::Context& ctx, const Workbook& book, Recalculate what);

    // The value of any cell; an error value is a value.
    base::Result<Value> Compute(Place place);

private:
    Place formulaOf(Place place) const;
    std::vector<Position> shownIn(Place place) const;
    void settle(Place place);
    void store(Place formula, const Operand& result);
    std::optional<Range> run(Place formula);  // the cells that it has to wait for
    void keep(Place formula);
    void fail(Place formula, const std::string& why);
    bool cancelsToZero(Place place, std::string_view formula, double result);

    base::Context& ctx;
    const Workbook& book;
    Cells cells;
    std::unordered_map<std::string, Value> memory;
};

struct Calculation {
    int Formulas = 0;                      // that were to be calculated
    std::set<Place> Computed;              // those of Recalculate::Missing that got a result
    std::vector<FormulaProblem> Problems;  // by sheet, row and column
};
// Stores each result in its cell. A formula that can't be calculated keeps its last result while nothing that
// it reads has changed, and then has none: a wrong number would be believed.
Calculation Calculate(base::Context& ctx, Workbook& book, Recalculate what);

}  // namespace xlsx
