/*
 * Turns typed dates and times into day numbers, and day numbers back into dates. Calendar::Parse
 * lowers the text, cuts off a time at the blank before its first colon, hands the rest to
 * parseDate, and adds the time's fraction of a day to what Serial makes of the date. isLetter and
 * the am/pm test know lower case only, so they depend on that first step. Serial and DateOf mirror
 * each other and must change together.
 */
#include "xlsx/values/dates.h"

#include <algorithm>
#include <chrono>
#include <vector>

#include "base/text.h"
#include "base/time.h"

namespace xlsx {
namespace {

using namespace std::chrono;

constexpr sys_days dayZero = 1899y / December / 30;  // counted back from March 1900
constexpr int leapDay = 60, daysTo1904 = 1462;

// Three letters are enough, as no two months begin with the same three: "sept" gives 9. The 0 for
// no month counts as false in parseDate.
int monthNamed(std::string_view word) {
    for (int month = 0; month < 12; month++)
        if (word.size() >= 3 && text::EqualFold(word, MonthNames[month].substr(0, word.size())))
            return month + 1;
    return 0;
}

bool isLetter(char c) { return c >= 'a' && c <= 'z'; }

// With blanks between its numbers and words. Empty for numbers alone that are no date: "1,2,3", "1 2", "-1-2".
std::string spaced(std::string_view written) {
    if (std::ranges::none_of(written, isLetter) &&
        (written.find_first_of(", ") != written.npos || text::TrimAny(written, "-/") != written))
        return "";
    std::string out;
    for (const char c : written) {
        if (!out.empty() && isLetter(c) != isLetter(out.back())) out += ' ';
        out += c == '-' || c == '/' || c == ',' ? ' ' : c;
    }
    return out;
}

std::optional<Date> parseDate(std::string_view given) {
    const auto written = spaced(text::Trim(given));
    auto words = text::Words(written);
    std::string thisYear;
    // Two words lack a day or a year: "2026 11" and "nov 2026" get day 1, while the 26 of "nov
    // 26", not above 31, is a day of this year.
    if (words.size() == 2) {
        if (words[0].size() == 4 && text::IsDigits(words[0]))
            words.push_back("1");
        else if (text::Parse<int>(words[1]).value_or(0) > 31)
            words.insert(words.begin() + 1, "1");
        else
            words.push_back(thisYear = base::Time::Now().Local().Format("%Y"));
    }
    if (words.size() != 3) return std::nullopt;
    if (words[0].size() == 4 && text::IsDigits(words[0]))
        words = {words[1], words[2], words[0]};
    else if (monthNamed(words[1]))
        std::swap(words[0], words[1]);

    const auto number = [](std::string_view word) { return text::Parse<int>(word).value_or(-1); };
    Date date{number(words[2]), monthNamed(words[0]), number(words[1])};
    if (!date.Month) date.Month = number(words[0]);
    // 29 becomes 2029 and 30 becomes 1930. Without the test for >= 0, a short word that is no
    // number, -1 here, would turn into 1999 and pass.
    if (date.Year >= 0 && words[2].size() <= 2) date.Year += date.Year < 30 ? 2000 : 1900;
    if (date.Year < 1900 || date.Year > 9999 || date.Month < 1 || date.Month > 12) return std::nullopt;
    if (date.Day < 1 || date.Day > DaysInMonth(date.Year, date.Month)) return std::nullopt;
    return date;
}

std::optional<double> parseTime(std::string_view written) {
    const bool afternoon = written.ends_with("pm"), twelveHours = afternoon || written.ends_with("am");
    if (twelveHours) written.remove_suffix(2);
    const auto parts = text::Split(text::Trim(written), ":");
    if (parts.size() > 3) return std::nullopt;
    double total = 0, unit = 3600;
    for (auto part : parts) {
        auto number = text::Parse<double>(part).value_or(-1);
        if (!(number >= 0 && number < 10'000)) return std::nullopt;
        if (twelveHours && unit == 3600) {
            if (number > 12) return std::nullopt;
            // The remainder comes before the 12 is added, so 12 am is 0 and 12 pm is 12.
            number = int(number) % 12 + 12 * afternoon;
        }
        total += number * unit;
        unit /= 60;
    }
    return total / SecondsPerDay;
}

}  // namespace

int DaysInMonth(int inYear, int inMonth) { return unsigned((year(inYear) / inMonth / last).day()); }

int Calendar::Serial(Date date) const {
    const sys_days first = (year(date.Year) / January + months(date.Month - 1)) / 1;
    const int before = (first - dayZero).count() - 1;
    if (From1904) return before - daysTo1904 + date.Day;
    // The correction goes by the days before the month, not by the date: February 1900 has 32,
    // less 1, so its day 29 is 60; March has 60, so its day 1 is 61.
    return before - (before < leapDay) + date.Day;
}

Date Calendar::DateOf(int serial) const {
    // Day 0 of 1904 moves to 1462, past both special cases below.
    if (From1904) serial += daysTo1904;
    if (serial == 0) return {1900, 1, 0};
    if (serial == leapDay) return {1900, 2, 29};
    const year_month_day date = dayZero + days(serial + (serial < leapDay));
    return {int(date.year()), int(unsigned(date.month())), int(unsigned(date.day()))};
}

std::optional<double> Calendar::Parse(std::string_view given) const {
    if (given.size() > 64 || given.find_first_of("0123456789") == given.npos) return std::nullopt;
    auto written = text::Lower(text::Trim(given));
    if (written.size() > 11 && written[10] == 't' && written[4] == '-') written[10] = ' ';

    const bool onlyHour = !written.contains(':') && (written.ends_with(" am") || written.ends_with(" pm"));
    // "2 pm" becomes "2:0 pm", as the colon is what marks a time below.
    if (onlyHour) written.insert(written.size() - 3, ":0");

    std::optional<double> time = 0;
    if (const auto colon = written.find(':'); colon != written.npos) {
        // With no blank before the colon, npos + 1 wraps to 0: the text is a time alone.
        const auto start = written.rfind(' ', colon) + 1;
        time = parseTime(std::string_view(written).substr(start));
        if (start == 0) return time;
        written.resize(start);
    }
    const auto date = parseDate(written);
    if (!date || !time || !Holds(Serial(*date))) return std::nullopt;
    return Serial(*date) + *time;
}

}  // namespace xlsx
