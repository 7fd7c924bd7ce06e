/*
 * Answers the statistical worksheet functions, from SUM and AVERAGE to RANK and SUBTOTAL. The
 * plain measures take their list by value, so they may sort or overwrite it, and return a number
 * or a fault; ofAll and ofFirst fit them to the table at the end. SUBTOTAL and AGGREGATE choose
 * among the same measures by number, after leaving out certain cells. SUM goes its own way: it
 * walks the sheet's lines and keeps a running sum in them, which makes growing ranges cheap.
 */
#include <cmath>
#include <numeric>

#include "xlsx/calc/functions.h"

namespace xlsx {
namespace {

using Numbers = std::vector<double>;

// The 0.0L makes accumulate add in long double; a start of 0 would add in int.
double total(const Numbers& numbers) { return std::accumulate(numbers.begin(), numbers.end(), 0.0L); }
Value average(Numbers numbers) {
    return numbers.empty() ? Value(Fault::DivideByZero) : Value(total(numbers) / numbers.size());
}
// Without numbers the answer is 0, not a fault as in average; ranges::max must not be given an
// empty list.
Value largest(Numbers numbers) { return numbers.empty() ? 0 : std::ranges::max(numbers); }
Value smallest(Numbers numbers) { return numbers.empty() ? 0 : std::ranges::min(numbers); }
Value product(Numbers numbers) {
    return numbers.empty() ? 0 : std::accumulate(numbers.begin(), numbers.end(), 1.0, std::multiplies());
}

// `Lost`: 1 for a sample, 0 for the whole population.
template <int Lost>
Value variance(Numbers numbers) {
    // A sample needs at least two numbers, a population one. For 2, 4, 6 the squared distances
    // from the mean add up to 8, which gives 8 / 2 = 4 for a sample and 8 / 3 for a population.
    if (std::ssize(numbers) <= Lost) return Fault::DivideByZero;
    const auto mean = total(numbers) / numbers.size();
    for (auto& number : numbers) number = (number - mean) * (number - mean);
    return total(numbers) / (numbers.size() - Lost);
}

template <int Lost>
Value deviation(Numbers numbers) {
    const auto square = variance<Lost>(std::move(numbers));
    return square.IsFault() ? square : std::sqrt(square.Number());
}

// In ascending order, counted from 0; between two of them where `place` is not whole.
Value atPlace(Numbers numbers, double place) {
    // Negated so that NaN is refused too. An empty list is refused at any place, as its upper
    // bound is -1.
    if (!(place >= 0 && place <= std::ssize(numbers) - 1)) return Fault::Number;
    std::ranges::sort(numbers);
    // For 10, 20, 40 and place 1.5 these are 20 and 40, which gives 30. At a whole place both are
    // the same element.
    const auto below = numbers[std::floor(place)], above = numbers[std::ceil(place)];
    return below + (above - below) * (place - std::floor(place));
}
Value percentile(Numbers numbers, double share) {
    // Place -1 makes atPlace refuse a share outside 0 to 1. For 10, 20, 40 a share of 0.25 is
    // place 0.5, so 15. The list is not moved, because its size is read in the same call and the
    // order of evaluation is not fixed.
    return atPlace(numbers, share < 0 || share > 1 ? -1 : share * (std::ssize(numbers) - 1));
}
Value innerPercentile(Numbers numbers, double share) {
    // Shares near 0 or 1 can fall outside the list and fail: with three numbers 0.25 is place 0,
    // but 0.1 is place -0.6.
    return atPlace(numbers, Significant(share * (numbers.size() + 1)) - 1);
}
Value quartile(Numbers numbers, double which) { return percentile(std::move(numbers), std::trunc(which) / 4); }
Value innerQuartile(Numbers numbers, double which) {
    return innerPercentile(std::move(numbers), std::trunc(which) / 4);
}
Value median(Numbers numbers) { return percentile(std::move(numbers), 0.5); }
Value nthSmallest(Numbers numbers, double n) { return atPlace(std::move(numbers), std::floor(n) - 1); }
// Counts from the end: of three numbers the largest is at place 2. A fractional n goes up here, so
// 1.5 asks for the second largest, whereas nthSmallest takes it down.
Value nthLargest(Numbers numbers, double n) { return atPlace(numbers, numbers.size() - std::ceil(n)); }

Value mode(Numbers numbers) {
    std::map<double, int> counts;
    for (const auto number : numbers) counts[number]++;
    // The first of equals wins, in the order given: 5, 3, 3, 5 has the mode 5. Searching the
    // sorted counts instead would give 3.
    const auto most = std::ranges::max_element(numbers, {}, [&](double number) { return counts[number]; });
    return most != numbers.end() && counts[*most] > 1 ? Value(*most) : Value(Fault::NotAvailable);
}

Value geometricMean(Numbers numbers) {
    // Logarithms need positive numbers. Adding them, rather than multiplying the numbers, avoids
    // overflow: 2 and 8 give exp((ln 2 + ln 8) / 2) = 4.
    if (numbers.empty() || std::ranges::min(numbers) <= 0) return Fault::Number;
    for (auto& number : numbers) number = std::log(number);
    return std::exp(total(numbers) / numbers.size());
}

Value trimmedMean(Numbers numbers, double share) {
    if (numbers.empty() || share < 0 || share >= 1) return Fault::Number;
    std::ranges::sort(numbers);
    // Half the share goes from each end, in whole numbers: ten numbers at 0.25 give 1.25, so one
    // is dropped at each end. The limit keeps the two iterators below from crossing.
    const auto cut = std::min<std::size_t>(Significant(numbers.size() * share / 2), numbers.size() / 2);
    return average({numbers.begin() + cut, numbers.end() - cut});
}

template <Value (*Measure)(Numbers)>
Operand ofAll(Call& c) {
    return Measure(c.Numbers());
}
template <Value (*Measure)(Numbers, double)>
Operand ofFirst(Call& c) {
    return Measure(c.Numbers(0, 1), c.Number(1));
}

// LastSum covers the values from index From up to, but without, To. A range with the same start
// that reaches at least as far continues it: after 100 values, a range of 101 adds just one. This
// relies on the values already added being unchanged.
auto sumOfLine(Call& c, Line& line, const Area& area) {
    const auto from = line.From(area.Top), to = line.From(area.Bottom + 1);
    auto sum = line.LastSum;
    if (sum.From != from || sum.To > to) sum = {from, from, 0, 0};
    for (; sum.To < to; sum.To++) {
        const auto& value = line.Values[sum.To];
        if (value.IsFault()) {
            // To stays at the error, so a later call that resumes here meets it and fails again.
            c.Fail(value.Fault());
            break;
        }
        if (!value.IsNumber()) continue;
        sum.Total += value.Number();
        sum.Largest = std::max(sum.Largest, std::abs(value.Number()));
    }
    // A single value is quickly read again and would push out a longer sum.
    if (to - from > 1) line.LastSum = sum;
    return sum;
}

Operand sum(Call& c) {
    long double all = 0;
    // The yardstick for what counts as a rest: 0.1 + 0.2 - 0.3 leaves less than 1e-16, which is
    // below 0.3 * 1e-15, and so becomes 0.
    double largest = 0;
    for (int at = 0; at < c.Count(); at++) {
        if (c.Arguments[at].Ranges.empty())
            for (const auto number : c.Numbers(at, at + 1)) {
                all += number;
                largest = std::max(largest, std::abs(number));
            }
        for (const auto& range : c.Arguments[at].Ranges)
            for (auto& [column, line] : c.In.Values.Lines(range)) {
                const auto part = sumOfLine(c, line, range.Area);
                all += part.Total;
                largest = std::max(largest, part.Largest);
            }
    }
    // Amounts that balance must make SUM(…)=0 true, although their binary forms leave a rest.
    return std::abs(all) < largest * 1e-15 ? 0 : double(all);
}

Operand countNumbers(Call& c) {
    int count = 0;
    // A text given directly counts if it reads as a number; one in a range does not. Errors are
    // not counted and, as Fail is not called, don't become the result.
    c.Each(0, c.Count(), [&](const Value& value, bool direct) {
        count += (direct ? ToNumber(value, c.Dates()) : value).IsNumber();
    });
    return count;
}

Operand countValues(Call& c) {
    int count = 0;
    c.Each(0, c.Count(), [&](const Value&, bool) { count++; });
    return count;
}

Operand countBlanks(Call& c) {
    // Starts from the full size and takes off the cells with content. An empty text stays counted
    // as blank: ten cells, four of them filled and one of those with an empty text, give 7.
    auto count = c.Table(0).Size();
    c.Each(0, 1, [&](const Value& value, bool) { count -= !value.IsText() || !value.Text().empty(); });
    return count;
}

// Of a range, texts count as 0 and TRUE as 1.
Operand averageOfAll(Call& c) {
    Numbers numbers;
    c.Each(0, c.Count(), [&](const Value& value, bool direct) {
        numbers.push_back(value.IsText() && !direct ? 0 : c.NumberOf(value));
    });
    return average(std::move(numbers));
}

// What two rows of numbers have in common; a pair counts only when both are numbers.
struct line {
    double Slope = 0, Intercept = 0, Correlation = 0;
};
std::optional<line> lineThrough(Call& c, int ysAt, int xsAt) {
    const auto ys = c.Table(ysAt), xs = c.Table(xsAt);
    // Only the number of cells must agree, not the shape: a row of six pairs with a column of six.
    if (ys.Size() != xs.Size()) {
        c.Fail(Fault::NotAvailable);
        return std::nullopt;
    }
    Numbers x, y;
    for (int at = 0; at < ys.UsedHeight() * ys.Width && c.In.GoesOn(); at++) {
        const auto &one = ys.At(at / ys.Width, at % ys.Width), &other = xs.At(at / xs.Width, at % xs.Width);
        for (const auto* value : {&one, &other})
            if (value->IsFault()) c.Fail(value->Fault());
        if (!one.IsNumber() || !other.IsNumber()) continue;
        y.push_back(one.Number());
        x.push_back(other.Number());
    }
    // Without pairs both are 0 / 0, but then the loop does not run and the check after it returns
    // before they are used.
    const auto meanX = total(x) / x.size(), meanY = total(y) / y.size();
    double xx = 0, yy = 0, xy = 0;
    for (std::size_t at = 0; at < x.size(); at++) {
        xx += (x[at] - meanX) * (x[at] - meanX);
        yy += (y[at] - meanY) * (y[at] - meanY);
        xy += (x[at] - meanX) * (y[at] - meanY);
    }
    if (x.empty() || xx == 0) {
        c.Fail(Fault::DivideByZero);
        return std::nullopt;
    }
    // For x = 1, 2, 3 and y = 2, 4, 6: xx = 2, yy = 8 and xy = 4, hence slope 2, intercept 0 and
    // correlation 1. Equal ys still have a slope of 0 but no correlation, which NAN tells the
    // caller.
    return line{xy / xx, meanY - xy / xx * meanX, yy == 0 ? NAN : xy / std::sqrt(xx * yy)};
}

Operand correlation(Call& c) {
    const auto found = lineThrough(c, 0, 1);
    // lineThrough has already set Failed, which replaces this empty answer.
    if (!found) return {};
    return std::isnan(found->Correlation) ? Value(Fault::DivideByZero) : Value(found->Correlation);
}

Operand forecast(Call& c) {
    const auto found = lineThrough(c, 1, 2);
    return found ? Value(found->Intercept + found->Slope * c.Number(0)) : Value();
}

template <double line::*Part>
Operand partOfLine(Call& c) {
    const auto found = lineThrough(c, 0, 1);
    return found ? Value((*found).*Part) : Value();
}

Operand rank(Call& c) {
    const auto number = c.Number(0);
    const int before = c.Bool(2) ? -1 : 1;
    int place = 1;
    bool found = false;
    c.Each(1, 2, [&](const Value& value, bool) {
        if (!value.IsNumber()) return;
        // The place is one more than the count of numbers ahead, so equals share it: in 7, 5, 5, 3
        // both fives are second and 3 is fourth.
        place += Compare(value, number) == before;
        found = found || Compare(value, number) == 0;
    });
    return found ? Value(place) : Value(Fault::NotAvailable);
}

// What measureNumbered skips. Hidden skips hidden rows on any sheet, Filtered only on a sheet that
// has a filter.
struct leftOut {
    bool Hidden, Filtered, Faults, Subtotals;
};

// The sheet must have a cell at `at`, since the result of Find is used directly. A formula that
// mentions a subtotal anywhere is left out whole, so that subtotals inside the range are not
// counted twice.
bool isLeftOut(const Sheet& sheet, Position at, leftOut rules) {
    const auto row = sheet.Rows.find(at.Row);
    if (row != sheet.Rows.end() && row->second.Hidden && (rules.Hidden || (rules.Filtered && sheet.Filtered)))
        return true;
    const auto& formula = sheet.Find(at)->Formula;
    if (!rules.Subtotals || !formula) return false;
    const auto source = Folded(*formula->Source);
    return source.contains("subtotal(") || source.contains("aggregate(");
}

Operand forEachRank(Call& c, Value (*measure)(Numbers, double), const Numbers& numbers, const Grid& ranks) {
    // Of a range only the first cell is the rank; an array gives a matrix of its own shape with
    // one result per element.
    if (ranks.Size() == 1 || ranks.Source) return measure(numbers, c.NumberOf(ranks.At(0, 0)));
    Matrix results{ranks.Height, ranks.Width};
    for (int at = 0; at < ranks.Size(); at++) {
        if (!c.In.GoesOn()) return {};
        results.Values.push_back(measure(numbers, c.NumberOf(ranks.At(at / ranks.Width, at % ranks.Width))));
    }
    return results;
}

// The measure that SUBTOTAL and AGGREGATE know by that number, over the arguments from `from` on.
Operand measureNumbered(Call& c, int number, int from, leftOut rules) {
    // Indexed by number - 1. The gaps are the two counts, 2 and 3, and the sum, 9, which are
    // answered without this table.
    constexpr Value (*plain[])(Numbers) = {average,     nullptr,      nullptr,      largest, smallest,
                                           product,     deviation<1>, deviation<0>, nullptr, variance<1>,
                                           variance<0>, median,       mode};
    constexpr Value (*ranked[])(Numbers, double) = {nthLargest, nthSmallest,     percentile,
                                                    quartile,   innerPercentile, innerQuartile};
    // 14 to 19 take exactly one list followed by the rank, which the loop below therefore leaves
    // out.
    const bool isRanked = number > std::ssize(plain);
    if (number < 1 || number > 19 || (isRanked && c.Count() != from + 2)) return Fault::Value;
    Numbers numbers;
    int values = 0;
    for (int at = from; at < c.Count() - isRanked; at++) {
        const auto take = [&](const Grid& grid) {
            grid.Each([&](const Value& value, int row, int column) {
                const auto& source = grid.Source;
                // Only cells of a range can be in a hidden row or hold a formula; row and column
                // count from its corner.
                if (source && isLeftOut(c.In.Book.Sheets[source->Sheet],
                                        {source->Area.Top + row, source->Area.Left + column}, rules))
                    return true;
                if (value.IsFault() && !rules.Faults && number != 2 && number != 3) c.Fail(value.Fault());
                if (value.IsNumber()) numbers.push_back(value.Number());
                values += !value.IsFault() || !rules.Faults;
                return true;
            });
        };
        if (c.Arguments[at].Ranges.empty()) take(Grid(c.In.Values, c.Arguments[at]));
        for (const auto& range : c.Arguments[at].Ranges)
            if (c.In.GoesOn()) take(Grid(c.In.Values, range));
    }
    if (isRanked) return forEachRank(c, ranked[number - 14], numbers, c.Table(from + 1));
    if (number == 2 || number == 3) return number == 2 ? int(numbers.size()) : values;
    return number == 9 ? total(numbers) : plain[number - 1](numbers);
}

Operand subtotal(Call& c) {
    // 109 is measure 9 without hidden rows. 100 itself is not reduced and is refused as above 11;
    // numbers below 1 are refused in measureNumbered.
    const int number = c.Whole(0), measure = number > 100 ? number - 100 : number;
    if (measure > 11) return Fault::Value;
    return measureNumbered(c, measure, 1,
                           {.Hidden = number > 100, .Filtered = true, .Faults = false, .Subtotals = true});
}

Operand aggregate(Call& c) {
    const int options = c.Whole(1);
    if (options < 0 || options > 7) return Fault::Value;
    // Options 5 leaves out hidden rows alone, 6 errors alone, and 3 hidden rows, errors and nested
    // subtotals.
    return measureNumbered(c, c.Whole(0), 2,
                           {.Hidden = bool(options & 1),
                            .Filtered = false,
                            .Faults = bool(options & 2),
                            .Subtotals = options < 4});
}

// FindFunction keeps pointers to these rows and views of their names, so the array must live as
// long as the program. Names must be in capitals to be found.
constexpr Function functions[] = {
    {"AGGREGATE", 3, Many, "vva", aggregate},
    {"AVERAGE", 1, Many, "r", ofAll<average>, true},
    {"AVERAGEA", 1, Many, "r", averageOfAll},
    {"CORREL", 2, 2, "a", correlation},
    {"COUNT", 1, Many, "r", countNumbers, true},
    {"COUNTA", 1, Many, "r", countValues, true},
    {"COUNTBLANK", 1, 1, "r", countBlanks},
    {"FORECAST", 3, 3, "vaa", forecast},
    {"FORECAST.LINEAR", 3, 3, "vaa", forecast},
    {"GEOMEAN", 1, Many, "r", ofAll<geometricMean>},
    {"INTERCEPT", 2, 2, "a", partOfLine<&line::Intercept>},
    {"LARGE", 2, 2, "rv", ofFirst<nthLargest>, true},
    {"MAX", 1, Many, "r", ofAll<largest>, true},
    {"MEDIAN", 1, Many, "r", ofAll<median>, true},
    {"MIN", 1, Many, "r", ofAll<smallest>, true},
    {"MODE", 1, Many, "a", ofAll<mode>},
    {"MODE.SNGL", 1, Many, "a", ofAll<mode>},
    {"PERCENTILE", 2, 2, "rv", ofFirst<percentile>, true},
    {"PERCENTILE.INC", 2, 2, "rv", ofFirst<percentile>, true},
    {"PRODUCT", 1, Many, "r", ofAll<product>},
    {"QUARTILE", 2, 2, "rv", ofFirst<quartile>, true},
    {"QUARTILE.INC", 2, 2, "rv", ofFirst<quartile>, true},
    {"RANK", 2, 3, "vrv", rank},
    {"RANK.EQ", 2, 3, "vrv", rank},
    {"SLOPE", 2, 2, "a", partOfLine<&line::Slope>},
    {"SMALL", 2, 2, "rv", ofFirst<nthSmallest>, true},
    {"STDEV", 1, Many, "r", ofAll<deviation<1>>, true},
    {"STDEV.P", 1, Many, "r", ofAll<deviation<0>>, true},
    {"STDEV.S", 1, Many, "r", ofAll<deviation<1>>, true},
    {"STDEVP", 1, Many, "r", ofAll<deviation<0>>, true},
    {"SUBTOTAL", 2, Many, "vr", subtotal},
    {"SUM", 1, Many, "r", sum},
    {"TRIMMEAN", 2, 2, "rv", ofFirst<trimmedMean>},
    {"VAR", 1, Many, "r", ofAll<variance<1>>},
    {"VAR.P", 1, Many, "r", ofAll<variance<0>>},
    {"VAR.S", 1, Many, "r", ofAll<variance<1>>},
    {"VARP", 1, Many, "r", ofAll<variance<0>>},
};

}  // namespace

std::span<const Function> StatisticsFunctions() { return functions; }

}  // namespace xlsx
