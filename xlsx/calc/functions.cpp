/*
 * Reads a call's arguments in the types that functions ask for, and finds functions by name. A bad
 * argument does not stop the reading: the fault goes to Fail, and the reader gives an answer the
 * function can go on with. Each is the common walk over values, arrays and ranges, and Numbers
 * builds on it.
 */
#include "xlsx/calc/functions.h"

namespace xlsx {

bool Call::Has(int at) const { return at < Count() && !(Arguments[at].IsScalar() && Any(at).IsBlank()); }

Fault Call::Fail(Fault fault) {
    // The first fault stays; later ones don't replace it.
    if (!Failed) Failed = fault;
    return fault;
}

const Value& Call::Sound(int at) {
    if (Any(at).IsFault()) Fail(Any(at).Fault());
    return Any(at);
}

double Call::NumberOf(const Value& value) {
    const auto number = ToNumber(value, Dates());
    if (number.IsNumber()) return number.Number();
    Fail(number.Fault());
    return 0;
}

double Call::Number(int at, double fallback) { return at < Count() ? NumberOf(Any(at)) : fallback; }

// Limited before the conversion to int, which is undefined for a double out of range. The
// conversion then cuts: 2.7 gives 2 and -2.7 gives -2.
int Call::Whole(int at, int fallback) { return std::clamp(Significant(Number(at, fallback)), -1e8, 1e8); }

std::string Call::Text(int at) { return at < Count() ? Sound(at).Plain() : ""; }

bool Call::Bool(int at, bool fallback) {
    if (at >= Count()) return fallback;
    const auto truth = ToBool(Any(at));
    if (truth.IsFault()) Fail(truth.Fault());
    return truth.IsBool() && truth.Bool();
}

Grid Call::Table(int at) {
    Sound(at);
    if (Arguments[at].Ranges.size() > 1) Fail(Fault::Value);
    return {In.Values, Arguments[at]};
}

std::optional<Range> Call::Cells(int at) {
    const auto source = Table(at).Source;
    if (!source) Fail(Fault::Value);
    return source;
}

void Call::Each(int from, int to, const std::function<void(const Value&, bool)>& visit) {
    const auto indirect = [&](const Value& value, int, int) {
        visit(value, false);
        return true;
    };
    for (const auto& argument : Arguments.subspan(from, to - from)) {
        if (argument.IsScalar()) visit(argument.Scalar, true);
        if (argument.Array) Grid(In.Values, argument).Each(indirect);
        for (const auto& range : argument.Ranges)
            if (In.GoesOn()) Grid(In.Values, range).Each(indirect);
    }
}

std::vector<double> Call::Numbers(int from, int to) {
    std::vector<double> numbers;
    // Errors in ranges are let through so that NumberOf fails the call; texts and truth values
    // there are skipped.
    Each(from, to, [&](const Value& value, bool direct) {
        if (numbers.size() > 4 * MaxArraySize)
            In.Refuse("it takes in too many numbers");
        else if (direct || value.IsNumber() || value.IsFault())
            numbers.push_back(NumberOf(value));
    });
    return numbers;
}

char Function::Takes(std::size_t at) const {
    const auto bar = Parameters.find('|');
    if (bar == Parameters.npos) return Parameters[std::min(at, Parameters.size() - 1)];
    // For "vr|ab" the bar is at 2, so arguments 0 and 1 take v and r, and from 2 on a and b
    // alternate.
    return at < bar ? Parameters[at] : Parameters[bar + 1 + (at - bar) % (Parameters.size() - bar - 1)];
}

const Function* FindFunction(std::string_view name) {
    // Built once, at the first call. Should two families hold the same name, the later in this
    // list wins.
    static const auto table = [] {
        std::unordered_map<std::string_view, const Function*> all;
        for (const auto family :
             {ArrayFunctions(), ConditionalFunctions(), DateFunctions(), FinanceFunctions(), LogicFunctions(),
              LookupFunctions(), MathFunctions(), StatisticsFunctions(), TextFunctions()})
            for (const auto& function : family) all[function.Name] = &function;
        return all;
    }();
    const auto found = table.find(name);
    return found == table.end() ? nullptr : found->second;
}

}  // namespace xlsx
