#include "xlsx/values/value.h"

#include <fmt/format.h>

#include <cmath>

#include "base/text.h"

namespace xlsx {
namespace {

constexpr std::string_view faultTexts[] = {"#NULL!", "#DIV/0!", "#VALUE!",       "#REF!",   "#NAME?",
                                           "#NUM!",  "#N/A",    "#GETTING_DATA", "#SPILL!", "#CALC!"};

std::string withoutEndZeros(std::string digits) {
    const auto end = std::min(digits.find('E'), digits.size()), last = digits.find_last_not_of('0', end - 1);
    if (!digits.contains('.')) return digits;
    return digits.substr(0, last + (digits[last] != '.')) + digits.substr(end);
}

// Without an exponent where that takes 20 characters at most.
std::string plainNumber(double number) {
    if (number == 0) return "0";
    const auto size = std::abs(number);
    if (size >= 1e-4 && size < 1e15 - 1) return fmt::format("{:.15G}", number);
    const auto digits = size >= 1e-18 && size < 1e20 ? withoutEndZeros(FixedDigits(size, 33)) : "";
    if (digits.empty() || digits.size() > 20) return fmt::format("{:.15G}", number);
    return number < 0 ? "-" + digits : digits;
}

}  // namespace

std::string_view FaultText(Fault fault) { return faultTexts[int(fault)]; }

std::optional<Fault> FaultAtStart(std::string_view text) {
    for (std::size_t i = 0; i < std::size(faultTexts); i++)
        if (text.starts_with(faultTexts[i])) return Fault(i);
    return std::nullopt;
}

std::string Value::Plain() const {
    if (IsNumber()) return plainNumber(Number());
    if (IsText()) return Text();
    if (IsBool()) return Bool() ? "TRUE" : "FALSE";
    return IsFault() ? std::string(FaultText(Fault())) : "";
}

std::string FixedDigits(double number, int decimals) {
    const auto scientific = fmt::format("{:.14e}", std::abs(RoundTo(number, decimals)));
    const int whole = text::Parse<int>(scientific.substr(scientific.find('e') + 1)).value_or(0) + 1;
    auto digits = std::string(std::max(1 - whole, 0), '0') + scientific[0] + scientific.substr(2, 14);
    digits.resize(std::max(whole, 1) + decimals, '0');
    if (decimals > 0) digits.insert(std::max(whole, 1), ".");
    return number < 0 ? "-" + digits : digits;
}

std::string GeneralNumber(double number) {
    number = Significant(number);
    const auto size = std::abs(number);
    if (size >= 1e11 || (size > 0 && size < 1e-9)) return withoutEndZeros(fmt::format("{:.5E}", number));
    const auto all = withoutEndZeros(FixedDigits(number, 24));
    if (all.size() <= 11 || !all.contains('.')) return all;
    const int wholeDigits = all.find('.') - (number < 0);
    return withoutEndZeros(FixedDigits(number, std::max(10 - wholeDigits, 0)));
}

double Significant(double number) {
    if (std::abs(number) < 1e15 && number == std::trunc(number)) return number;
    char digits[32];
    const auto end = std::to_chars(digits, std::end(digits), number, std::chars_format::scientific, 14).ptr;
    return text::Parse<double>({digits, end}).value_or(number);
}

double RoundTo(double number, int decimals) {
    if (decimals < -308) return 0;
    const auto scale = std::pow(10.0, std::abs(decimals));
    if (decimals < 0) return std::round(Significant(number / scale)) * scale;
    if (!(std::abs(number * scale) < 1e15)) return number;
    return std::round(Significant(number * scale)) / scale;
}

}  // namespace xlsx
