#include "xlsx/value.h"

#include <fmt/format.h>

#include <cmath>

#include "base/text.h"

namespace xlsx {
namespace {

constexpr std::string_view faultTexts[] = {"#NULL!", "#DIV/0!", "#VALUE!",       "#REF!",   "#NAME?",
                                           "#NUM!",  "#N/A",    "#GETTING_DATA", "#SPILL!", "#CALC!"};

std::string plainNumber(double number) {
    if (number == 0) return "0";
    const auto size = std::abs(number);
    if (size >= 1e15 && size < 1e20) {
        auto digits = fmt::format("{:.0f}", Significant(number));
        const auto kept = 15 + (number < 0);
        return digits.substr(0, kept) + std::string(digits.size() - kept, '0');
    }
    if (size >= 1e-4 || size < 1e-9) return fmt::format("{:.15G}", number);
    auto digits = fmt::format("{:.{}f}", number, 14 - int(std::floor(std::log10(size))));
    digits.erase(digits.find_last_not_of('0') + 1);
    return digits;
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
