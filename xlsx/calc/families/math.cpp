/*
 * Implements rounding, powers, logarithms, trigonometry, random numbers and sums of products.
 * Rounding functions share three helpers that take the direction as a function pointer, so one
 * body serves several table entries. Handlers test for the cases that need a particular fault and
 * otherwise leave it to the treatment of results that are not finite. The two functions on whole
 * tables check that sizes fit before they read any values.
 */
#include <cmath>
#include <numbers>
#include <random>

#include "xlsx/calc/functions.h"

namespace xlsx {
namespace {

using std::numbers::pi;

// To the decimals of the second argument, with `step` deciding where the size goes.
Operand roundBy(Call& c, double (*step)(double)) {
    const auto number = c.Number(0);
    // Keeps the power of ten finite, since a double ends near 1e308.
    const int decimals = std::clamp(c.Whole(1), -300, 300);
    const auto scale = std::pow(10.0, std::abs(decimals));
    // Divides for negative decimals because 10 to a negative power is not exact in binary. The
    // sign is set aside here, so that up means away from zero: -2.1 becomes -3.
    const auto scaled = std::abs(decimals < 0 ? number / scale : number * scale);
    // Numbers this large are returned as they are. Written with a negation, the test also catches
    // NaN.
    if (!(scaled < 1e15)) return number;
    // Significant comes before the step because 1.005 * 100 is 100.49999999999999 in binary, which
    // would round down.
    const auto whole = std::copysign(step(Significant(scaled)), number);
    return decimals < 0 ? whole * scale : whole / scale;
}

// Plain functions with one signature each, since toMultiple compares their addresses to tell its
// callers apart.
double up(double number) { return std::ceil(number); }
// Within roundBy it works on the size, so TRUNC turns -2.5 into -2, whereas INT floors the signed
// number and gives -3.
double down(double number) { return std::floor(number); }
double nearest(double number) { return std::round(number); }

Operand toMultiple(Call& c, double (*step)(double)) {
    const auto number = c.Number(0), unit = c.Number(1);
    // Comes before the test of the unit, so 0 with a unit of 0 is 0 even for FLOOR.
    if (number == 0) return 0;
    if (unit == 0) return step == down ? Value(Fault::DivideByZero) : Value(0);
    // A negative number with a positive unit is allowed except for MROUND: CEILING of -7 to 2
    // takes -3.5 up to -3 and gives -6.
    if ((number > 0 && unit < 0) || (step == nearest && number < 0 && unit > 0)) return Fault::Number;
    return Significant(step(Significant(number / unit)) * unit);
}

// Halves and the like go up, which for numbers below zero means toward it; with `mode` away from it.
Operand toMultipleOfSize(Call& c, double (*step)(double)) {
    const auto number = c.Number(0), unit = std::abs(c.Has(1) ? c.Number(1) : 1);
    if (unit == 0) return 0;
    const auto away = number < 0 && c.Number(2) != 0 ? -1 : 1;
    // Flipping the sign before and after the step mirrors its direction. For -5.5 and unit 2,
    // CEILING.MATH gives -4, and with a mode -6. FLOOR.MATH goes the other way, from -6 to -4.
    return Significant(away * step(Significant(away * number / unit)) * unit);
}

Operand factorial(Call& c) {
    const int number = c.Whole(0);
    // 170! is the largest factorial a double can hold. The gamma function at number + 1 is the
    // factorial, and rounding removes its small errors.
    return number < 0 || number > 170 ? Value(Fault::Number) : Value(std::round(std::tgamma(number + 1)));
}

Operand combinations(Call& c) {
    const int all = c.Whole(0), chosen = c.Whole(1);
    if (all < 0 || chosen < 0 || chosen > all) return Fault::Number;
    double ways = 1;
    // Counts with the smaller of the chosen and the left out. For 3 of 5 that is 2 rounds: 1 * 4 /
    // 1 = 4, then 4 * 5 / 2 = 10. Multiplying before dividing keeps each step whole, and the test
    // for infinity ends hopelessly long loops early.
    for (int at = 1; at <= std::min(chosen, all - chosen) && std::isfinite(ways); at++)
        ways = ways * (all - std::min(chosen, all - chosen) + at) / at;
    return ways < 1e15 ? std::round(ways) : ways;
}

Operand modulo(Call& c) {
    const auto number = c.Number(0), divisor = c.Number(1);
    if (divisor == 0) return Fault::DivideByZero;
    const auto rest = std::fmod(number, divisor);
    // fmod takes the sign of the number, but the result should have the divisor's: -7 by 3 leaves
    // -1, which becomes 2.
    return rest != 0 && (rest < 0) != (divisor < 0) ? rest + divisor : rest;
}

Operand logarithm(Call& c) {
    const auto number = c.Number(0), base = c.Number(1, 10);
    if (number <= 0 || base <= 0) return Fault::Number;
    if (base == 1) return Fault::DivideByZero;
    // log10 is used for base 10 because the quotient of logarithms can miss whole results, such as
    // 3 for 1000.
    return base == 10 ? std::log10(number) : std::log(number) / std::log(base);
}

Operand angle(Call& c) {
    const auto x = c.Number(0), y = c.Number(1);
    if (x == 0 && y == 0) return Fault::DivideByZero;
    // The formula takes x first, the library y first.
    return std::atan2(y, x);
}

double chance() {
    // Each thread has its own generator, seeded on its first use, so no lock is needed.
    thread_local std::mt19937_64 source{std::random_device()()};
    return std::uniform_real_distribution<>()(source);
}

Operand randomBetween(Call& c) {
    // The bounds move inward to whole numbers: 1.5 and 3.5 become 2 and 3. As chance() stays below
    // 1, the upper bound is reached but not passed.
    const auto least = std::ceil(c.Number(0)), most = std::floor(c.Number(1));
    if (least > most) return Fault::Number;
    return least + std::floor(chance() * (most - least + 1));
}

Operand sumProduct(Call& c) {
    std::vector<Grid> factors;
    for (int at = 0; at < c.Count(); at++) factors.push_back(c.Table(at));
    for (const auto& factor : factors)
        if (factor.UsedHeight() != factors[0].UsedHeight() || factor.Width != factors[0].Width)
            return Fault::Value;
    // Faults are looked for separately, because the products below count whatever is not a number
    // as 0 and would hide them.
    c.Each(0, c.Count(), [&](const Value& value, bool) {
        if (value.IsFault()) c.Fail(value.Fault());
    });
    long double total = 0;
    factors[0].Each([&](const Value&, int row, int column) {
        double product = 1;
        for (const auto& factor : factors) {
            const auto& value = factor.At(row, column);
            product *= value.IsNumber() ? value.Number() : 0;
        }
        total += product;
        return true;
    });
    return double(total);
}

Operand multiplyMatrices(Call& c) {
    const auto a = c.Table(0), b = c.Table(1);
    if (a.Width != b.Height) return Fault::Value;
    // Multiplied as double, since the product of two int sizes could overflow before it is
    // compared. The loop below relies on this limit for its own int product.
    if (double(a.Height) * b.Width > MaxArraySize) return c.In.Refuse("it needs an array that is too large");
    Matrix result{a.Height, b.Width};
    for (int at = 0; at < a.Height * b.Width; at++) {
        if (!c.In.GoesOn()) return {};
        double total = 0;
        for (int k = 0; k < a.Width; k++) {
            // `at` runs through the result row by row: with b.Width 2, place 3 is row 1, column 1.
            const auto &x = a.At(at / b.Width, k), &y = b.At(k, at % b.Width);
            // Unlike in SUMPRODUCT, a value that is not a number fails the whole result, and a
            // fault already there is passed on in place of #VALUE!.
            if (!x.IsNumber() || !y.IsNumber()) return x.IsFault() ? x : y.IsFault() ? y : Value(Fault::Value);
            total += x.Number() * y.Number();
        }
        result.Values.push_back(Checked(total));
    }
    return result;
}

// A result that is no finite number becomes #NUM! by itself.
constexpr Function functions[] = {
    {"ABS", 1, 1, "v", [](Call& c) -> Operand { return std::abs(c.Number(0)); }},
    {"ACOS", 1, 1, "v", [](Call& c) -> Operand { return std::acos(c.Number(0)); }},
    {"ASIN", 1, 1, "v", [](Call& c) -> Operand { return std::asin(c.Number(0)); }},
    {"ATAN", 1, 1, "v", [](Call& c) -> Operand { return std::atan(c.Number(0)); }},
    {"ATAN2", 2, 2, "v", angle},
    {"CEILING", 2, 2, "v", [](Call& c) { return toMultiple(c, up); }},
    {"CEILING.MATH", 1, 3, "v", [](Call& c) { return toMultipleOfSize(c, up); }},
    {"COMBIN", 2, 2, "v", combinations},
    {"COS", 1, 1, "v", [](Call& c) -> Operand { return std::cos(c.Number(0)); }},
    {"DEGREES", 1, 1, "v", [](Call& c) -> Operand { return c.Number(0) * 180 / pi; }},
    {"EXP", 1, 1, "v", [](Call& c) -> Operand { return std::exp(c.Number(0)); }},
    {"FACT", 1, 1, "v", factorial},
    {"FLOOR", 2, 2, "v", [](Call& c) { return toMultiple(c, down); }},
    {"FLOOR.MATH", 1, 3, "v", [](Call& c) { return toMultipleOfSize(c, down); }},
    {"INT", 1, 1, "v", [](Call& c) -> Operand { return std::floor(Significant(c.Number(0))); }},
    {"LN", 1, 1, "v", [](Call& c) -> Operand { return std::log(c.Number(0)); }},
    {"LOG", 1, 2, "v", logarithm},
    {"LOG10", 1, 1, "v", logarithm},
    {"MMULT", 2, 2, "a", multiplyMatrices},
    {"MOD", 2, 2, "v", modulo},
    {"MROUND", 2, 2, "v", [](Call& c) { return toMultiple(c, nearest); }},
    {"PI", 0, 0, "v", [](Call&) -> Operand { return pi; }},
    {"POWER", 2, 2, "v", [](Call& c) -> Operand { return Power(c.Number(0), c.Number(1)); }},
    {"QUOTIENT", 2, 2, "v",
     [](Call& c) -> Operand {
         // Cuts toward zero, so -7 by 2 gives -3.
         return c.Number(1) == 0 ? Value(Fault::DivideByZero) : Value(std::trunc(c.Number(0) / c.Number(1)));
     }},
    {"RADIANS", 1, 1, "v", [](Call& c) -> Operand { return c.Number(0) * pi / 180; }},
    {"RAND", 0, 0, "v", [](Call&) -> Operand { return chance(); }},
    {"RANDBETWEEN", 2, 2, "v", randomBetween},
    {"ROUND", 2, 2, "v", [](Call& c) { return roundBy(c, nearest); }},
    {"ROUNDDOWN", 2, 2, "v", [](Call& c) { return roundBy(c, down); }},
    {"ROUNDUP", 2, 2, "v", [](Call& c) { return roundBy(c, up); }},
    {"SIGN", 1, 1, "v", [](Call& c) -> Operand { return (c.Number(0) > 0) - (c.Number(0) < 0); }},
    {"SIN", 1, 1, "v", [](Call& c) -> Operand { return std::sin(c.Number(0)); }},
    {"SQRT", 1, 1, "v", [](Call& c) -> Operand { return std::sqrt(c.Number(0)); }},
    {"SUMPRODUCT", 1, Many, "a", sumProduct},
    {"TAN", 1, 1, "v", [](Call& c) -> Operand { return std::tan(c.Number(0)); }},
    {"TRUNC", 1, 2, "v", [](Call& c) { return roundBy(c, down); }},
};

}  // namespace

std::span<const Function> MathFunctions() { return functions; }

}  // namespace xlsx
