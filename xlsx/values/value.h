// What a cell holds: nothing, a number, a text, a truth value or an error value.
#pragma once
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <variant>

namespace xlsx {

// In the order of the numbers that ERROR.TYPE gives them.
enum class Fault { Null, DivideByZero, Value, Reference, Name, Number, NotAvailable, GettingData, Spill, Calc };
std::string_view FaultText(Fault fault);                   // "#DIV/0!"
std::optional<Fault> FaultAtStart(std::string_view text);  // exactly as FaultText writes it

inline constexpr std::size_t MaxTextLength = 32'767;  // characters

class Value {
public:
    enum class Kind { Blank, Number, Text, Bool, Fault };  // the order in which they compare

    Value() = default;
    Value(double number) : held(number) {}                                                   // NOLINT
    Value(int number) : held(double(number)) {}                                              // NOLINT
    Value(bool truth) : held(truth) {}                                                       // NOLINT
    Value(xlsx::Fault fault) : held(fault) {}                                                // NOLINT
    Value(std::string text) : held(std::make_shared<const std::string>(std::move(text))) {}  // NOLINT
    Value(const char* text) : Value(std::string(text)) {}                                    // NOLINT

    Kind Type() const { return Kind(held.index()); }
    bool IsBlank() const { return Type() == Kind::Blank; }
    bool IsNumber() const { return Type() == Kind::Number; }
    bool IsText() const { return Type() == Kind::Text; }
    bool IsBool() const { return Type() == Kind::Bool; }
    bool IsFault() const { return Type() == Kind::Fault; }

    // Only of a value of that kind.
    double Number() const { return std::get<double>(held); }
    const std::string& Text() const { return *std::get<sharedText>(held); }
    bool Bool() const { return std::get<bool>(held); }
    xlsx::Fault Fault() const { return std::get<xlsx::Fault>(held); }

    // Without a number format: numbers with 15 digits at most, "TRUE", "#N/A".
    std::string Plain() const;

private:
    // Shared, since a file may name one long text in a million cells.
    using sharedText = std::shared_ptr<const std::string>;
    std::variant<std::monostate, double, sharedText, bool, xlsx::Fault> held;
};

// Of a finite number, with that many decimals. Digits after the 15th are zeros, not what the binary number
// happens to have there.
std::string FixedDigits(double number, int decimals);
// As the General format shows it: in eleven characters.
std::string GeneralNumber(double number);
// The nearest number of 15 significant digits: all that a spreadsheet shows or compares.
double Significant(double number);
// To that many decimals, halves away from zero, as the number reads in decimal: 2.675 becomes 2.68.
double RoundTo(double number, int decimals);

}  // namespace xlsx
