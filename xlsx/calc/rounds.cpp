// Circles in workbooks that allow them: Calculator runs their cells again and again, each time from the last
// results, until these come to rest.
#include <fmt/format.h>

#include "xlsx/calc/calculator.h"
#include "xlsx/calc/circular.h"
#include "xlsx/calc/evaluator.h"

namespace xlsx {
namespace {

// Who changes an input twice before that loses the first one to the count.
constexpr std::string_view restless =
    "it goes on from its own last result with each calculation; Excel computes it, and what rests on it, on "
    "opening, from what its inputs hold then";

}  // namespace

void Calculator::join(const std::vector<Place>& loop, std::vector<Place> reads) {
    const auto whole = std::make_shared<Circle>();
    whole->Reads = std::move(reads);
    for (const auto place : loop) {
        const auto known = circles[formulaOf(place)];
        for (const auto cell : known ? known->Cells : std::vector{formulaOf(place)})
            if (std::exchange(circles[cell], whole) != whole) whole->Cells.push_back(cell);
    }
}

// All others wait for the whole circle, while its own cells go on from each other's last results.
std::optional<Range> Calculator::runCircle(Circle& circle) {
    for (; !circle.Reads.empty(); circle.Reads.pop_back())
        if (const auto [sheet, at] = circle.Reads.back(); isOpen({sheet, at}))
            return Range{sheet, Area::Between(at, at)};
    std::map<Place, Value> before;
    for (const auto formula : circle.Cells) {
        for (const auto at : shownIn(formula)) before[{formula.Sheet, at}] = cells.At({formula.Sheet, at});
        keep(formula);
    }
    auto remembered = std::exchange(memory, {});
    largestStep = 0;
    const auto awaited = runInRounds(circle);
    memory = std::move(remembered);

    const auto first = circle.Cells[0];
    const auto& result = cells.At(first);
    // One that refers to itself has recorded what can't be calculated again, such as a count.
    const bool wouldLose = circle.Cells.size() == 1 && book.HasResult(cellAt(first)) && result.IsFault() &&
                           !before.at(first).IsFault();
    std::string why;
    if (ctx.Cancelled())
        why = OutOfTime;
    else if (largestStep > book.SmallestStep)
        why = restless;
    else if (wouldLose)
        why = fmt::format("it would become {}, and keeps its last result until that is mended", result.Plain());
    if (!awaited && why.empty()) return std::nullopt;
    const auto needed = awaited ? cells.FirstOpen(*awaited) : std::nullopt;
    for (auto& [place, value] : before) {
        auto& line = *cells.LineAt(place.Sheet, place.At.Column);
        line.Set(place.At.Row, std::move(value));
        line.Failed.erase(place.At.Row);
        if (needed) line.Open.insert(place.At.Row);
    }
    if (needed) return Range{needed->Sheet, Area::Between(needed->At, needed->At)};
    // Excel calculates on opening, and would count twice what we have counted. Until then all that rests on a
    // running count fits what it shows.
    for (const auto formula : circle.Cells) {
        if (ctx.Cancelled() || !book.HasResult(cellAt(formula)))
            fail(formula, why);
        else
            unfinished[formula] = why;
        if (wouldLose) wrong.insert(formula);
    }
    return std::nullopt;
}

std::optional<Range> Calculator::runInRounds(const Circle& circle) {
    bool stands = true;
    for (auto place = circle.Cells.begin(); stands && place != circle.Cells.end(); ++place) {
        const auto last = checkLast(*place, true);
        if (last.Awaited) return last.Awaited;
        stands = !last.Halted() && book.HasSureResult(cellAt(*place));
    }
    if (stands) return std::nullopt;
    stale.insert(circle.Cells.begin(), circle.Cells.end());
    // An error would go round for ever, also when its cause has been mended.
    for (const auto place : circle.Cells)
        for (const auto at : shownIn(place))
            if (cells.At({place.Sheet, at}).IsFault()) cells.LineAt(place.Sheet, at.Column)->Set(at.Row, {});
    double firstStep = 0;
    for (int round = 0; round < book.Rounds && !ctx.Cancelled(); round++) {
        largestStep = 0;
        for (const auto place : circle.Cells) {
            if (cells.LineAt(place.Sheet, place.At.Column)->Failed.contains(place.At.Row)) continue;
            memory.clear();  // of cells that move
            if (const auto awaited = run(place)) return awaited;
        }
        if (largestStep <= book.SmallestStep) return std::nullopt;
        // A count moves by as much again. =MAX(0,B1-A1) in B1 would come to rest only once the stock is used
        // up.
        if (round == 1 && circle.Cells.size() == 1 && largestStep > 0.999 * firstStep) return std::nullopt;
        if (round == 0) firstStep = largestStep;
    }
    return std::nullopt;
}

}  // namespace xlsx
