// What formulas calculate with, and how one kind of value stands in for another.
#pragma once
#include <vector>

#include "xlsx/address.h"
#include "xlsx/values/dates.h"
#include "xlsx/values/value.h"

namespace xlsx {

struct Place {
    int Sheet = 0;
    Position At;
    auto operator<=>(const Place&) const = default;
};

struct Range {
    int Sheet = 0;
    xlsx::Area Area;
};

struct Matrix {
    int Height = 0, Width = 0;
    std::vector<Value> Values;  // row by row
};

// A value, an array, or cells: several ranges for a union and for a run of sheets.
struct Operand {
    Operand() = default;
    template <std::convertible_to<Value> T>
    Operand(T value) : Scalar(std::move(value)) {}                                        // NOLINT
    Operand(Range range) : Ranges{range} {}                                               // NOLINT
    Operand(Matrix matrix) : Array(std::make_shared<const Matrix>(std::move(matrix))) {}  // NOLINT

    bool IsScalar() const { return Ranges.empty() && !Array; }

    Value Scalar;
    std::vector<Range> Ranges;
    std::shared_ptr<const Matrix> Array;
    // What OFFSET and INDIRECT make of an array: cells for each element. Array then tells only the shape.
    std::shared_ptr<const std::vector<Operand>> Places;
};

// As typed into a cell: " 12 ", "1,200.50", "$5", "(3)", "12%", "1 3/4", "2026-11-01", "14:30".
std::optional<double> NumberIn(std::string_view text, Calendar calendar);
Value ToNumber(const Value& value, Calendar calendar);  // a number or an error value
Value ToBool(const Value& value);                       // a truth value or an error value
Value Checked(Value value);                             // an error value for what no cell can hold

std::string Folded(std::string_view text);  // texts compare without regard to letter case
// Below, at or above 0. Numbers come before texts, texts before truth values; a blank is the other's zero.
int Compare(const Value& a, const Value& b);
// Whether that outcome of Compare satisfies "=", "<>", "<=" and so on.
inline bool Satisfies(int order, std::string_view sign) {
    return sign.contains(order < 0 ? '<' : order > 0 ? '>' : '=');
}
Value Power(double base, double exponent);

// "*" stands for any text, "?" for one character, "~" takes the next as it is. Both texts are Folded.
bool HasWildcards(std::string_view pattern);
bool MatchesPattern(std::string_view pattern, std::string_view text);

}  // namespace xlsx
