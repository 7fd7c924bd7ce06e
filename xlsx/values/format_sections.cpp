/*
 * Writes a number without its sign through the pieces of one format section. ShowDigits looks for
 * an exponent, then a fraction, and else shows plain digits; ShowDate rounds the moment to whole
 * ticks once and reads its fields off that count. The digit forms all end in fillWhole, which
 * fills placeholders from the right, and fillDecimals, which fills them from the left. The sign is
 * left to the caller, save that of an exponent.
 */
#include "xlsx/values/format_sections.h"

#include <fmt/format.h>

#include <algorithm>
#include <cmath>
#include <span>

#include "base/text.h"

namespace xlsx {
namespace {

using Piece = NumberFormat::Piece;
using Pieces = std::span<const Piece>;
using enum Piece::Kind;

// Gives the size when there is none, so that first() of it takes all pieces and subspan() of it
// takes none. Callers split at a missing point that way.
std::size_t find(Pieces pieces, Piece::Kind kind) {
    return std::ranges::find(pieces, kind, &Piece::Is) - pieces.begin();
}
int count(Pieces pieces, Piece::Kind kind) { return std::ranges::count(pieces, kind, &Piece::Is); }
std::string padding(const Piece& digit) { return digit.Code == "0" ? "0" : digit.Code == "?" ? " " : ""; }
// Zero gives no digits, which leaves it to the placeholders whether a 0, a blank or nothing
// appears.
std::string wholeDigits(double number) { return number == 0 ? "" : fmt::format("{:.0f}", number); }

// From the right; the first placeholder takes all digits that are left.
std::string fillWhole(Pieces pieces, std::string digits, bool grouped = false) {
    std::string shown;
    int written = 0;
    const auto put = [&](char digit) {
        // Literals are not counted, and before a blank from "?" the comma is a blank too.
        if (grouped && written > 0 && written % 3 == 0) shown.insert(0, digit == ' ' ? " " : ",");
        shown.insert(0, 1, digit);
        written++;
    };
    const auto first = find(pieces, Digit);
    for (auto at = pieces.size(); at-- > 0;) {
        if (pieces[at].Is != Digit) {
            if (pieces[at].Is != Comma || at < first) shown.insert(0, pieces[at].Code);
            continue;
        }
        if (digits.empty()) digits = padding(pieces[at]);
        while (!digits.empty()) {
            put(digits.back());
            digits.pop_back();
            if (at != first) break;
        }
    }
    // Digits are left only where there was no placeholder: 5.25 in ".00" still shows its 5.
    return shown + digits;
}

std::string fillDecimals(Pieces pieces, std::string_view digits) {
    // Without the last zeros the placeholders decide: 0.5 leaves "5", which "#.##" shows as .5 and
    // "0.00" as 0.50.
    digits = digits.substr(0, digits.find_last_not_of('0') + 1);
    std::string shown;
    std::size_t used = 0;
    for (const auto& piece : pieces) {
        if (piece.Is == Digit)
            shown += used < digits.size() ? std::string(1, digits[used++]) : padding(piece);
        else if (piece.Is != Comma)
            shown += piece.Code;
    }
    return shown;
}

std::string showFixed(Pieces pieces, double number) {
    if (!std::isfinite(number)) return "#";
    const auto point = find(pieces, Point);
    bool grouped = false;
    for (std::size_t at = find(pieces, Digit); at < pieces.size(); at++) {
        if (pieces[at].Is != Comma) continue;
        // A comma with a placeholder between it and the point groups thousands. Otherwise, right
        // behind a placeholder or another comma, it divides by 1000: both do in 0.0,,"M", so
        // 1234567.891 shows as 1.2M.
        if (at < point && count(pieces.subspan(at, point - at), Digit) > 0)
            grouped = true;
        else if (pieces[at - 1].Is == Digit || pieces[at - 1].Is == Comma)
            number /= 1000;
    }
    const int decimals = count(pieces.subspan(point), Digit);
    const auto digits = FixedDigits(number, decimals);
    const auto [whole, fraction] = text::Cut(digits, ".").value_or(std::pair{std::string_view(digits), ""});
    const bool showsWhole = whole != "0" && count(pieces, Digit) > 0;
    return fillWhole(pieces.first(point), std::string(showsWhole ? whole : ""), grouped) +
           fillDecimals(pieces.subspan(point), fraction);
}

std::string showScientific(Pieces pieces, double number) {
    const auto mark = find(pieces, Exponent);
    std::vector<Piece> mantissa(pieces.begin(), pieces.begin() + mark);
    const auto point = find(mantissa, Point);
    const int step = std::max(count(pieces.first(point), Digit), 1);
    // A multiple of the number of whole places: with three, 12345 has 4 / 3, rounded down to 1,
    // times 3, hence 12.3E+3. Rounding down, not towards zero, gives 0.05 the exponent -3 and a
    // mantissa of 50.
    int exponent = number == 0 ? 0 : int(std::floor(std::floor(std::log10(number)) / step)) * step;
    // Reads the exponent anew at each call, so it follows the step added below. The limit keeps
    // the divisor from sinking to zero for the smallest numbers.
    const auto scaled = [&] { return number / std::pow(10.0, std::max(exponent, -308)); };
    // 0.999999 in "0.00E+00" scales to 9.99999, which rounds to 10 and so needs one step more:
    // 1.00E+00.
    if (RoundTo(scaled(), count(pieces.subspan(point, mark - point), Digit)) >= std::pow(10.0, step))
        exponent += step;
    // Zero fills all whole places, as in 000.0E+0 for "##0.0E+0". The mantissa is a copy, so the
    // section keeps its pieces.
    for (auto& piece : std::span(mantissa).first(point))
        if (number == 0 && piece.Is == Digit) piece.Code = "0";

    const auto& code = pieces[mark].Code;
    const auto sign = exponent < 0 ? "-" : code[1] == '+' ? "+" : "";
    // Literals after the mark go before the sign: "#|e+|#" gives 1|e|+5.
    const auto after = pieces.subspan(mark + 1);
    const auto digits = find(after, Digit);
    return showFixed(mantissa, scaled()) + code[0] + fillWhole(after.first(digits), "") + sign +
           fillWhole(after.subspan(digits), std::to_string(std::abs(exponent)));
}

// Takes the part below 1. A later denominator must be closer by more than 1e-15, so the smallest
// wins a tie: 0.25 takes 1, then 3, then 4, and stops there with no miss left.
double bestDenominator(double number, int places) {
    double best = 1, least = 1;
    for (double tried = 1, end = std::pow(10.0, std::min(places, 4)); tried < end && least > 0; tried++) {
        const auto miss = std::abs(number - std::round(number * tried) / tried);
        if (miss >= least - 1e-15) continue;
        best = tried;
        least = miss;
    }
    return best;
}

std::string showFraction(Pieces pieces, double number) {
    const auto slash = find(pieces, Slash);
    auto top = slash, end = slash + 1;
    while (top > 0 && pieces[top - 1].Is == Digit) top--;
    std::string below;
    while (end < pieces.size() && (pieces[end].Is == Digit || text::IsDigits(pieces[end].Code)))
        below += pieces[end++].Code;

    const bool mixed = count(pieces.first(top), Digit) > 0;
    const double stated = text::Parse<int>(below).value_or(0);
    const auto denominator = stated > 0 ? stated : bestDenominator(number - std::floor(number), below.size());
    // Rounded before the whole is split off, so that a carry reaches it: in eighths 2.675 is 21,
    // or 2 5/8, and 2.99 is 24, or just 3.
    auto numerator = std::round(number * denominator);
    const auto whole = mixed ? std::floor(numerator / denominator) : 0;
    numerator -= whole * denominator;

    auto fraction = fmt::format("{}/{:<{}.0f}",
                                fillWhole(pieces.subspan(top, slash - top), fmt::format("{:.0f}", numerator)),
                                denominator, std::max<int>(std::ranges::count(below, '?'), 1));
    const bool onlyWhole = mixed && numerator == 0;
    // Blanks of the same width keep whole numbers in line with fractions above and below.
    if (onlyWhole) fraction.assign(fraction.size(), ' ');
    return fillWhole(pieces.first(top), onlyWhole && whole == 0 ? "0" : wholeDigits(whole)) + fraction +
           fillDecimals(pieces.subspan(end), "");
}

bool isClock(const Piece& piece) { return piece.Is == Clock || piece.Is == Elapsed; }

// "m" is the minute after an hour and beside a second; elsewhere it is the month.
bool meansMinutes(Pieces pieces, std::size_t at) {
    // rend() - at stands for the piece just before this one; the search skips literals such as the
    // colon in "h:mm".
    const auto before = std::find_if(pieces.rend() - at, pieces.rend(), isClock);
    const auto after = std::find_if(pieces.begin() + at + 1, pieces.end(), isClock);
    return pieces[at].Code.size() <= 2 &&
           ((before != pieces.rend() && (before->Code[0] == 'h' || before->Code[0] == 's')) ||
            (after != pieces.end() && after->Code[0] == 's'));
}

std::string padded(long long number, std::size_t letters) {
    return fmt::format("{:0{}}", number, std::min<int>(letters, 2));
}

std::string showDay(std::string_view code, int serial, Calendar calendar,
                    const std::optional<DayNames>& names) {
    constexpr std::string_view days[] = {"Sunday",   "Monday", "Tuesday", "Wednesday",
                                         "Thursday", "Friday", "Saturday"};
    const auto date = calendar.DateOf(serial);
    if (code == "y" || code == "yy") return padded(date.Year % 100, 2);
    if (code[0] == 'y' || code[0] == 'e') return std::to_string(date.Year);
    if (code.size() <= 2) return padded(code[0] == 'd' ? date.Day : date.Month, code.size());
    if (names) {
        const bool isShort = code.size() == 3;
        const auto& name = code[0] == 'd' ? (isShort ? names->ShortDays : names->Days)[calendar.Weekday(serial)]
                                          : (isShort ? names->ShortMonths : names->Months)[date.Month - 1];
        return code == "mmmmm" ? name.substr(0, text::FirstRune(name).Size) : name;
    }
    const auto name = code[0] == 'd' ? days[calendar.Weekday(serial)] : MonthNames[date.Month - 1];
    return std::string(name.substr(0, code.size() == 3 ? 3 : code == "mmmmm" ? 1 : name.npos));
}

}  // namespace

std::string ShowDigits(const NumberFormat::Section& section, double number) {
    const Pieces pieces = section.Pieces;
    if (section.Has(Exponent)) return showScientific(pieces, number);
    number *= std::pow(100.0, count(pieces, Percent));
    // Percent signs can make the number overflow, and showFraction has no test for that.
    if (!std::isfinite(number)) return "#";
    const auto slash = find(pieces, Slash);
    if (slash > 0 && slash + 1 < pieces.size() && pieces[slash - 1].Is == Digit)
        return showFraction(pieces, number);
    return showFixed(pieces, number);
}

std::optional<std::string> ShowDate(const NumberFormat::Section& section, double serial, Calendar calendar) {
    if (!calendar.Holds(serial)) return std::nullopt;
    const Pieces pieces = section.Pieces;
    const int decimals = std::min(count(pieces, Digit), 3);
    const auto perSecond = std::llround(std::pow(10.0, decimals));
    // Rounding once, before any field is taken, lets a carry reach them all: 46327.99999999
    // becomes the start of day 46328, not second 60 of the day before.
    const auto ticks = std::llround(serial * SecondsPerDay * perSecond), seconds = ticks / perSecond;
    const auto hour = seconds / 3600 % 24;

    std::string shown;
    const auto fraction = fmt::format("{:0{}}", ticks % perSecond, std::max(decimals, 1));
    for (std::size_t at = 0, digits = 0; at < pieces.size(); at++) {
        const auto& [kind, code] = pieces[at];
        if (kind == Digit)
            shown += digits < fraction.size() ? fraction[digits++] : '0';
        else if (kind == Noon)
            shown += text::Split(code, "/")[hour >= 12];
        else if (kind == Elapsed)
            shown += padded(seconds / (code[0] == 'h' ? 3600 : code[0] == 'm' ? 60 : 1), code.size());
        else if (kind != Clock)
            shown += code;
        else if (code[0] == 'h')
            shown += padded(section.Has(Noon) ? (hour + 11) % 12 + 1 : hour, code.size());
        else if (code[0] == 's')
            shown += padded(seconds % 60, code.size());
        else if (code[0] == 'm' && meansMinutes(pieces, at))
            shown += padded(seconds / 60 % 60, code.size());
        else
            shown += showDay(code, seconds / SecondsPerDay, calendar, section.Names);
    }
    return shown;
}

}  // namespace xlsx
