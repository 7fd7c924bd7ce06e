/*
 * Counts, sums and averages cells that meet conditions, and finds their extremes. Arguments are
 * first paired into ranges of one shape and their criteria; an empty list of pairs means that the
 * call has failed. One walk then visits the matching positions, which count from the top left of
 * each range, and either counts them or gathers a tally from which a function takes its result.
 * The walk looks at few cells where it can: rows from an index, or the cells of one range. When
 * blank cells meet all conditions it declines, and its callers have to find the result another
 * way.
 */
#include "xlsx/calc/functions.h"

namespace xlsx {
namespace {

// What a cell has to be: 5, ">=5", "<>", "app*".
class criterion {
public:
    criterion(const Value& given, Calendar calendar)
        : wanted(given.IsBlank() ? Value(0) : given), calendar(calendar) {
        if (!given.IsText()) return;
        std::string_view rest = given.Text();
        // Signs of two characters stand first, or ">=5" would be read as ">" and "=5". `sign`
        // views a literal, so it stays valid when the criterion is copied.
        for (const std::string_view known : {"<=", ">=", "<>", "<", ">", "="})
            if (sign.empty() && rest.starts_with(known)) sign = known;
        rest.remove_prefix(sign.size());
        pattern = Folded(rest);
        const auto fault = FaultAtStart(rest);
        // The order decides what the rest means: a number, a truth value, a fault, then text.
        // ">=5" wants the number 5. A fault's name counts just when it is the entire rest.
        if (const auto number = NumberIn(rest, calendar))
            wanted = *number;
        else if (pattern == "true" || pattern == "false")
            wanted = pattern == "true";
        else
            wanted = fault && FaultText(*fault) == rest ? Value(*fault) : Value(std::string(rest));
    }

    bool Holds(const Value& value) const {
        // This negates the plain comparison, so "<>5" also holds for blank cells and for texts.
        if (sign == "<>") return !equals(value);
        if (!isEquality() && pattern.empty()) return false;  // ">="&D1 with an empty D1
        // Values of another type are never above or below: "<5" holds for no text and no blank
        // cell.
        if (!isEquality()) return value.Type() == wanted.Type() && Satisfies(Compare(value, wanted), sign);
        if (!wanted.IsNumber() || !value.IsText()) return equals(value);
        // A text cell that reads as the wanted number meets an equality too.
        const auto number = NumberIn(value.Text(), calendar);
        return number && Compare(*number, wanted) == 0;
    }

    // The one text that it asks for, if that is all; a number may be spelled in many ways.
    const Value* OnlyText() const {
        // The pointer leads into this criterion and must not outlive it.
        return isEquality() && wanted.IsText() && !pattern.empty() && !HasWildcards(pattern) ? &wanted
                                                                                             : nullptr;
    }

private:
    bool isEquality() const { return sign.empty() || sign == "="; }
    bool equals(const Value& value) const {
        if (!wanted.IsText()) return value.Type() == wanted.Type() && Compare(value, wanted) == 0;
        // Without a sign, an empty criterion takes blank cells and empty texts; "=" alone takes
        // just the blank ones, and "<>" alone takes everything else.
        if (pattern.empty()) return value.IsBlank() || (sign.empty() && value.IsText() && value.Text().empty());
        return value.IsText() && MatchesPattern(pattern, Folded(value.Text()));
    }

    Value wanted;
    std::string_view sign;
    std::string pattern;
    Calendar calendar;
};

// Positions in `Cells` count from its own top left, so one row and column serve all the conditions
// of a call.
struct condition {
    Grid Cells;
    criterion Test;
};
using Conditions = std::vector<condition>;

// The pairs of range and criterion in those arguments; none when they don't fit each other.
Conditions conditionsOf(Call& c, int from, int to) {
    Conditions conditions;
    if ((to - from) % 2) c.Fail(Fault::Value);
    for (int at = from; at + 1 < to; at += 2) {
        // The reference is good until the next emplace_back, which may move the vector's contents.
        const auto& added = conditions.emplace_back(c.Table(at), criterion(c.Any(at + 1), c.Dates())).Cells;
        if (added.Height != conditions[0].Cells.Height || added.Width != conditions[0].Cells.Width)
            c.Fail(Fault::Value);
    }
    // This also covers a failure from before the call, such as the one in tallyIfs, so callers
    // need to test just for an empty list.
    if (c.Failed) conditions.clear();
    return conditions;
}

bool allHold(const Conditions& conditions, int row, int column) {
    return std::ranges::all_of(conditions,
                               [&](const auto& one) { return one.Test.Holds(one.Cells.At(row, column)); });
}

// visit(row, column) where all hold. False, and nothing is visited, when all of them hold for blank cells.
bool eachMatch(const Conditions& conditions, const std::function<void(int, int)>& visit) {
    // The cells walked are just candidates; all conditions are tested again at each position.
    // Returning true keeps the walk going.
    const auto test = [&](const Value&, int row, int column) {
        if (allHold(conditions, row, column)) visit(row, column);
        return true;
    };
    for (const auto& [cells, wanted] : conditions) {
        const auto line = wanted.OnlyText() ? cells.Indexed() : nullptr;
        if (!line) continue;
        const auto& area = cells.Source->Area;
        // The index gives rows of the sheet, which may lie outside the range and must be made
        // relative to it: with Top at 5, row 7 becomes 2. The column is 0, as in a range of one
        // column.
        for (const int row : line->RowsOf(*wanted.OnlyText()))
            if (row >= area.Top && row <= area.Bottom) test({}, row - area.Top, 0);
        return true;
    }
    // A position that is blank in this condition's range can't match, so walking that range finds
    // every match even if blank cells are passed over.
    const auto leading = std::ranges::find_if(conditions, [](const auto& one) { return !one.Test.Holds({}); });
    if (leading != conditions.end()) leading->Cells.Each(test);
    return leading != conditions.end();
}

Operand countIfs(Call& c) {
    const auto conditions = conditionsOf(c, 0, c.Count());
    if (conditions.empty()) return {};
    double count = 0;
    if (eachMatch(conditions, [&](int, int) { count++; })) return count;
    // Blank cells meet all conditions here, so it is the misses that are counted. A set is needed
    // because one position may fail several conditions. Of ten cells with "<>x", two of them x,
    // eight remain.
    std::set<Position> missed;
    for (const auto& one : conditions)
        one.Cells.Each([&](const Value& value, int row, int column) {
            if (!one.Test.Holds(value)) missed.insert({row, column});
            return true;
        });
    return conditions[0].Cells.Size() - missed.size();
}

// Gathered in one pass for all the functions. With no number found, total and extremes stay 0, and
// the average is a division by zero.
struct tally {
    long double Total = 0;
    int Count = 0;
    double Least = 0, Most = 0;

    Value Average() const { return Count ? Value(double(Total / Count)) : Value(Fault::DivideByZero); }
};

tally tallyOf(Call& c, const Grid& values, const Conditions& conditions) {
    tally found;
    if (conditions.empty()) return found;
    const auto add = [&](int row, int column) {
        const auto& value = values.At(row, column);
        // A fault matters just where the conditions hold; elsewhere it is not looked at.
        if (value.IsFault()) c.Fail(value.Fault());
        if (!value.IsNumber()) return;
        found.Total += value.Number();
        // The first number replaces the initial 0, which would otherwise win as the least of 5 and
        // 8.
        found.Least = found.Count ? std::min(found.Least, value.Number()) : value.Number();
        found.Most = found.Count ? std::max(found.Most, value.Number()) : value.Number();
        found.Count++;
    };
    if (eachMatch(conditions, add)) return found;
    // The conditions hold for blanks, so the values lead instead. Blank values may be passed over,
    // as they add nothing to a tally.
    values.Each([&](const Value&, int row, int column) {
        if (allHold(conditions, row, column)) add(row, column);
        return true;
    });
    return found;
}

// Of the third argument only the first cell counts: it takes the shape of the first.
tally tallyIf(Call& c) {
    const auto tested = c.Table(0);
    auto values = c.Has(2) ? c.Table(2) : tested;
    // With A1:A10 tested and C1 given, this makes it C1:C10.
    if (values.Source) values = values.Part(0, 0, tested.Height, tested.Width);
    // The reshaped range may reach cells beyond the argument as given, so they must be asked for
    // before they are read. The empty tally means nothing then, as the evaluation has halted.
    if (values.Source && !c.In.Require(*values.Source)) return {};
    return tallyOf(c, values, conditionsOf(c, 0, 2));
}

tally tallyIfs(Call& c) {
    const auto values = c.Table(0), first = c.Table(1);
    // The other ranges are compared with the first one in conditionsOf, so all of them end up with
    // the shape of the values.
    if (values.Height != first.Height || values.Width != first.Width) c.Fail(Fault::Value);
    return tallyOf(c, values, conditionsOf(c, 1, c.Count()));
}

// The forms with one condition take their values from the optional third argument, those with
// several from the first. The total is cut down from long double just here, after all the adding.
constexpr Function functions[] = {
    {"AVERAGEIF", 2, 3, "rvp", [](Call& c) -> Operand { return tallyIf(c).Average(); }, true},
    {"AVERAGEIFS", 3, Many, "r|rv", [](Call& c) -> Operand { return tallyIfs(c).Average(); }, true},
    {"COUNTIF", 2, 2, "rv", countIfs, true},
    {"COUNTIFS", 2, Many, "|rv", countIfs, true},
    {"MAXIFS", 3, Many, "r|rv", [](Call& c) -> Operand { return tallyIfs(c).Most; }, true},
    {"MINIFS", 3, Many, "r|rv", [](Call& c) -> Operand { return tallyIfs(c).Least; }, true},
    {"SUMIF", 2, 3, "rvp", [](Call& c) -> Operand { return double(tallyIf(c).Total); }, true},
    {"SUMIFS", 3, Many, "r|rv", [](Call& c) -> Operand { return double(tallyIfs(c).Total); }, true},
};

}  // namespace

std::span<const Function> ConditionalFunctions() { return functions; }

}  // namespace xlsx
