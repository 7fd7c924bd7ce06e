// Evaluates one formula. It never starts on another cell's: where it meets one that is still open it halts, and
// is run again later. So a chain of any length needs no deep recursion.
#pragma once
#include <functional>

#include "base/context.h"
#include "xlsx/calc/cells.h"
#include "xlsx/calc/syntax.h"

namespace xlsx {

struct Function;

inline constexpr std::string_view OutOfTime = "not computed in time; Excel computes it on opening";
inline constexpr double MaxArraySize = 2'200'000;

// In a cell that shows a part of the result.
Value ShownValue(const Operand& result, int row, int column);

class Evaluator {
public:
    // `memory` holds results that many cells ask for alike.
    Evaluator(base::Context& ctx, const Workbook& book, Cells& cells,
              std::unordered_map<std::string, Value>& memory, Place place)
        : Book(book), Values(cells), Own(place), ctx(ctx), memory(memory) {}

    // One value, unless `asArray`. It means nothing when this has halted.
    Operand Run(std::string_view formula, bool asArray = false);

    // Halts when its last result may be wrong by now: a cell that it reads has changed, or it has one of the
    // functions that tell something new each time. For a formula that can't be run, those count as unchanged.
    void CheckLastResult(std::string_view formula, bool canRun);

    std::optional<Range> Awaited;  // it halted for the open cells in here
    std::string Failure;           // it halted for good
    std::optional<Place> Lacks;    // … because this cell was not computed
    // Where there were several values, it took the one in its own row or column, or shows only the first. With
    // arrays, another result may come out.
    bool TookOwn = false, ShowsFirst = false;
    bool TookColumns = false;  // of whole columns, only the rows in use

    // For functions.
    const Workbook& Book;
    Cells& Values;
    const Place Own;
    bool Require(const Range& range);  // whether its cells can be read; halts when not
    Operand Refuse(std::string why);
    Operand Resolve(const Token& reference, bool asArray);
    bool Halted() const { return Awaited || !Failure.empty(); }
    bool GoesOn();  // for long loops: halts when the time is up

private:
    // Where one value is wanted, a range gives the cell in the formula's own row or column; but `asArray`, all.
    Operand evaluate(const Node& node, bool asArray);
    Operand evaluateKind(const Node& node, bool asArray);
    Operand evaluateText(std::string_view formula, bool asArray);
    Operand valuesOf(Operand operand, bool asArray);
    Operand firstValuesOf(const Operand& places);
    void requireAll(const Operand& operand);
    Operand chain(const Node& node, bool asArray);
    Operand operate(const Operand& a, std::string_view sign, const Operand& b);
    Operand call(const Node& node, bool asArray);
    Operand callLet(const Node& node, bool asArray);
    Operand apply(const Function& function, std::span<const Operand> arguments, bool asArray);
    Operand applyToEach(const Function& function, const std::vector<Operand>& arguments);
    Operand spread(int height, int width, const std::function<Value(int, int)>& element);

    base::Context& ctx;
    std::unordered_map<std::string, Value>& memory;
    std::vector<std::pair<std::string, Operand>> known;  // names within LET, the innermost last
    int depth = 0;
    unsigned steps = 0;
};

}  // namespace xlsx
