/*
 * Converts values into numbers and truth values and compares them the way formulas do. Text
 * becomes a number by trying a plain number, then a fraction, then a date or time, and the first
 * reading that succeeds counts. Error values pass through the conversions unchanged, and text that
 * can't be converted becomes one. Comparing, reading truth values and matching patterns all rest
 * on folded text, but the pattern matcher expects its caller to have folded it.
 */
#include "xlsx/calc/operand.h"

#include <cmath>

#include "base/text.h"

namespace xlsx {
namespace {

// Peels off brackets, then the percent sign, then a plus: "(12%)" becomes 12, then -12 / 100 =
// -0.12.
std::optional<double> plainNumberIn(std::string_view text) {
    const bool bracketed = text.starts_with('(') && text.ends_with(')');
    if (bracketed) text = text.substr(1, text.size() - 2);
    const bool percent = text.ends_with('%');
    text = text::TrimAny(text.substr(0, text.size() - percent), " ");
    // The plus stays when another sign follows, else "+-5" would be read as -5.
    if (text.starts_with('+') && text.find_first_of("+-", 1) != 1) text.remove_prefix(1);
    std::string digits;
    for (std::size_t at = 0; at < text.size(); at++) {
        // A comma is dropped only with a digit group behind it, as in "1,200.50"; in "1,20" it
        // stays. "$" is dropped in the first two places, which covers "$5" and "-$5".
        const bool grouping =
            text[at] == ',' && at > 0 && at + 3 < text.size() && text::IsDigits(text.substr(at + 1, 3));
        if (!grouping && !(text[at] == '$' && at <= 1)) digits += text[at];
    }
    const auto number = text::Parse<double>(digits);
    if (!number || !std::isfinite(*number)) return std::nullopt;
    return (bracketed ? -*number : *number) / (percent ? 100 : 1);
}

// "1 3/4"
std::optional<double> fractionIn(std::string_view text) {
    // Without a space there is no mixed number, so "3/4" is left to the calendar.
    const auto mixed = text::Cut(text, " "), parts = mixed ? text::Cut(mixed->second, "/") : std::nullopt;
    if (!parts) return std::nullopt;
    const auto whole = text::Parse<int>(mixed->first);
    const auto above = text::Parse<unsigned>(parts->first), below = text::Parse<unsigned>(parts->second);
    if (!whole || !above || !below || *below == 0) return std::nullopt;
    // The sign is taken from the text, as a whole part of 0 has none: "-0 1/2" gives -0.5 and "-1
    // 3/4" gives -1.75.
    return *whole + (text.starts_with('-') ? -1.0 : 1.0) * *above / *below;
}

Value zeroLike(const Value& other) {
    return other.IsText() ? Value("") : other.IsBool() ? Value(false) : Value(0);
}

// Signs come before digits and digits before letters, as in a sorted sheet.
int compareTexts(const std::string& a, const std::string& b) {
    if (a == b) return 0;
    const auto one = Folded(a), other = Folded(b);
    const auto [x, y] = std::ranges::mismatch(one, other);
    // When one text begins the other, the shorter comes first: "fig" against "figs" gives 0 - 1 =
    // -1.
    if (x == one.end() || y == other.end()) return (x != one.end()) - (y != other.end());
    // Adding 256 lifts digits, letters and all bytes beyond ASCII above the signs: "_" stays 95
    // while "1" becomes 305, though its byte is 49.
    const auto weight = [](unsigned char c) { return c + (std::isalnum(c) || c >= 128 ? 256 : 0); };
    return weight(*x) - weight(*y);
}

}  // namespace

std::optional<double> NumberIn(std::string_view text, Calendar calendar) {
    // Keeps words such as "inf" and "nan" away from the number parser.
    if (text.find_first_of("0123456789") == text.npos) return std::nullopt;
    text = text::TrimAny(text, " ");
    if (const auto number = plainNumberIn(text)) return number;
    if (const auto number = fractionIn(text)) return number;
    return calendar.Parse(text);
}

Value ToNumber(const Value& value, Calendar calendar) {
    if (value.IsNumber() || value.IsFault()) return value;
    // Blanks count as 0, like false.
    if (!value.IsText()) return value.IsBool() && value.Bool() ? 1 : 0;
    const auto number = NumberIn(value.Text(), calendar);
    return number ? Value(*number) : Value(Fault::Value);
}

Value ToBool(const Value& value) {
    if (value.IsBool() || value.IsFault()) return value;
    if (!value.IsText()) return value.IsNumber() && value.Number() != 0;
    const auto word = Folded(value.Text());
    return word == "true" || word == "false" ? Value(word == "true") : Value(Fault::Value);
}

Value Checked(Value value) {
    // Adding 0.0 turns a negative zero into a plain one.
    if (value.IsNumber())
        return std::isfinite(value.Number()) ? Value(value.Number() + 0.0) : Value(Fault::Number);
    // Bytes are counted first: a text has no more characters than bytes, so short ones needn't be
    // decoded.
    if (value.IsText() && value.Text().size() > MaxTextLength && text::CountRunes(value.Text()) > MaxTextLength)
        return Fault::Value;
    return value;
}

std::string Folded(std::string_view text) {
    std::string folded(text);
    for (auto& c : folded) {
        // One byte beyond ASCII sends the whole text through the slower text::Lower, from its
        // beginning.
        if (c & 0x80) return text::Lower(text);
        if (c >= 'A' && c <= 'Z') c += 32;
    }
    return folded;
}

int Compare(const Value& a, const Value& b) {
    if (a.IsBlank()) return b.IsBlank() ? 0 : Compare(zeroLike(b), b);
    if (b.IsBlank()) return Compare(a, zeroLike(a));
    // Rests on the order in which the types are declared.
    if (a.Type() != b.Type()) return int(a.Type()) - int(b.Type());
    if (a.IsText()) return compareTexts(a.Text(), b.Text());
    if (a.IsBool()) return a.Bool() - b.Bool();
    if (a.IsFault()) return int(a.Fault()) - int(b.Fault());
    const auto x = a.Number(), y = b.Number();
    // The cheap test of distance comes first, so Significant is called only for numbers that
    // nearly coincide.
    if (x == y || (std::abs(x - y) < std::abs(x) * 1e-14 && Significant(x) == Significant(y))) return 0;
    return x < y ? -1 : 1;
}

Value Power(double base, double exponent) {
    if (base == 0 && exponent <= 0) return exponent == 0 ? Fault::Number : Fault::DivideByZero;
    // std::pow gives NaN for a negative base with a fractional exponent. For -8 and 1/3 the
    // inverse is 3, which is odd, so the result is -(8 ^ (1/3)) = -2.
    const bool oddRoot = base < 0 && std::abs(std::fmod(Significant(1 / exponent), 2)) == 1;
    return oddRoot ? -std::pow(-base, exponent) : std::pow(base, exponent);
}

bool HasWildcards(std::string_view pattern) { return pattern.find_first_of("*?~") != pattern.npos; }

bool MatchesPattern(std::string_view pattern, std::string_view text) {
    // Only the last star needs remembering. "*ab" on "aab" first matches "a", fails at the second
    // "a", lets the star take one character and then matches "ab".
    std::size_t p = 0, t = 0, afterStar = pattern.npos, retry = 0;
    while (t < text.size()) {
        const bool more = p < pattern.size();
        // "~" counts as an escape only before "*", "?" or another "~"; elsewhere it stands for
        // itself.
        const bool escaped =
            p + 1 < pattern.size() && pattern[p] == '~' && HasWildcards(pattern.substr(p + 1, 1));
        if (more && pattern[p] == '*') {
            afterStar = ++p;
            retry = t;
        } else if (more && pattern[p] == '?') {
            p++;
            t += text::FirstRune(text.substr(t)).Size;
        } else if (more && pattern[p + escaped] == text[t]) {
            p += 1 + escaped;
            t++;
        } else if (afterStar != pattern.npos) {
            p = afterStar;
            t = retry += text::FirstRune(text.substr(retry)).Size;
        } else {
            return false;
        }
    }
    // The text is used up, so what is left of the pattern may only be stars.
    return pattern.find_first_not_of('*', p) == pattern.npos;
}

}  // namespace xlsx
