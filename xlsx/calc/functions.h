// The functions that formulas may call: one table, of which each family's file holds its rows.
#pragma once
#include "xlsx/calc/evaluator.h"

namespace xlsx {

// A function's arguments. One that is missing gives the fallback. One that is or makes an error value gives a
// harmless answer and sets Failed, which then is the call's result whatever the function answers.
struct Call {
    Evaluator& In;
    std::span<const Operand> Arguments;
    bool AsArray = false;
    std::optional<Fault> Failed{};

    int Count() const { return Arguments.size(); }
    bool Has(int at) const;  // and not left empty
    Calendar Dates() const { return In.Book.Calendar; }
    Fault Fail(Fault fault);

    const Value& Any(int at) const { return Arguments[at].Scalar; }  // an error value is just a value
    const Value& Sound(int at);
    double Number(int at, double fallback = 0);
    double NumberOf(const Value& value);
    int Whole(int at, int fallback = 0);  // cut toward zero, and to a size at which sums don't overflow
    std::string Text(int at);
    bool Bool(int at, bool fallback = false);
    Grid Table(int at);
    std::optional<Range> Cells(int at);

    // visit(value, direct) for all that is not blank in those arguments; direct: not from a range or an array.
    void Each(int from, int to, const std::function<void(const Value&, bool)>& visit);
    // Of ranges and arrays only the numbers count; a direct argument is made one.
    std::vector<double> Numbers(int from, int to);
    std::vector<double> Numbers() { return Numbers(0, Count()); }
};

inline constexpr int Many = 255;

struct Function {
    std::string_view Name;
    int Least, Most;  // arguments
    // A letter for each argument; the last one repeats, or those after a "|".
    //   v  one value: an array makes the function run for each of its elements
    //   r  a range, an array or a value, as it comes
    //   a  the same, calculated with arrays
    //   p  the same, but only its place matters: the cells are not read
    std::string_view Parameters;
    Operand (*Run)(Call&);
    bool Remembered = false;       // slow, and with the same value for the same arguments
    int (*Pick)(Call&) = nullptr;  // which argument is the result, told from the first alone

    char Takes(std::size_t at) const;
};

const Function* FindFunction(std::string_view name);  // in capitals; null when there is none

std::span<const Function> ArrayFunctions();
std::span<const Function> ConditionalFunctions();
std::span<const Function> DateFunctions();
std::span<const Function> FinanceFunctions();
std::span<const Function> LogicFunctions();
std::span<const Function> LookupFunctions();
std::span<const Function> MathFunctions();
std::span<const Function> StatisticsFunctions();
std::span<const Function> TextFunctions();

}  // namespace xlsx
