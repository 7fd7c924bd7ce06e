/*
 * Computes with dates as serial numbers: whole days, with the time of day as the fraction.
 * Arguments pass through a check against the workbook's calendar, which also converts between
 * serials and year, month and day. Helpers that find a bad argument note the failure in the call
 * and return a harmless number, so the arithmetic after them can run on. Functions that build or
 * shift a date check the resulting serial too, since it may have left the calendar. Working days
 * are found by stepping through the days with a test made from the weekend and the holidays.
 */
#include <cmath>

#include "base/time.h"
#include "xlsx/calc/functions.h"

namespace xlsx {
namespace {

double moment(Call& c, int at) {
    const auto serial = c.Number(at);
    if (c.Dates().Holds(serial)) return serial;
    c.Fail(Fault::Number);
    return 0;
}
// Half a second is added before the fraction is cut off, so a time that rounds to midnight belongs
// to the next day: 45000.999999 gives 45001.
int day(Call& c, int at) { return moment(c, at) + 0.5 / SecondsPerDay; }
Date dateAt(Call& c, int at) { return c.Dates().DateOf(day(c, at)); }
// Rounds to whole seconds first, then takes the remainder, so a time just before midnight may
// become 0 but not a full day. A serial of 0.5 gives 43200, which is hour 12. The rounding is done
// in a wide integer, as the seconds of a present-day serial exceed int.
int secondOfDay(Call& c) { return std::llround(moment(c, 0) * SecondsPerDay) % SecondsPerDay; }
Value held(Call& c, int serial) { return c.Dates().Holds(serial) ? Value(serial) : Value(Fault::Number); }

Operand makeDate(Call& c) {
    const int year = c.Whole(0), month = c.Whole(1);
    if (year < 0 || year > 9999 || std::abs(month) > 120'000) return Fault::Number;
    // Years below 1900 are counted from 1900: 25 means 1925, and 1899 means 3799. Month and day go
    // on as they are, even beyond their usual range.
    return held(c, c.Dates().Serial({year < 1900 ? year + 1900 : year, month, c.Whole(2)}));
}

Operand makeTime(Call& c) {
    // Computed in double, since hours times 3600 could overflow int.
    const auto seconds = c.Whole(0) * 3600.0 + c.Whole(1) * 60.0 + c.Whole(2);
    if (seconds < 0) return Fault::Number;
    // Whole days are dropped: 25 hours give the same as 1 hour.
    return std::fmod(seconds, SecondsPerDay) / SecondsPerDay;
}

double parsed(Call& c) {
    // Just text is parsed; a number gives the Value fault, even if it would be a valid serial.
    const auto serial = c.Sound(0).IsText() ? c.Dates().Parse(c.Any(0).Text()) : std::nullopt;
    if (!serial) c.Fail(Fault::Value);
    return serial.value_or(0);
}

double now(Call& c) {
    // Going through text lets the workbook's calendar number the day. The result is local time in
    // whole seconds.
    return c.Dates().Parse(base::Time::Now().Local().Format("%Y-%m-%d %H:%M:%S")).value_or(0);
}

// The weekday that a numbering begins with; 0 is Sunday.
int weekStart(Call& c, int kind) {
    if (kind != 1 && kind != 2 && (kind < 11 || kind > 17)) c.Fail(Fault::Number);
    // 11 to 17 begin with Monday to Sunday: 11 gives 1, and 17 gives 7 % 7 = 0. The absolute value
    // keeps the result within 0 to 6 even for a kind that was just refused.
    return kind == 1 ? 0 : kind == 2 ? 1 : std::abs(kind - 10) % 7;
}
// 0 on the starting day, up to 6. The 14 keeps the remainder from going negative: a Sunday in a
// week from Monday is (0 - 1 + 14) % 7 = 6.
int daysIntoWeek(Call& c, int serial, int start) { return (c.Dates().Weekday(serial) - start + 14) % 7; }

Operand weekday(Call& c) {
    const int serial = day(c, 0), kind = c.Whole(1, 1);
    // Kind 3 counts from 0 on Monday, the others from 1. It has to be handled first because
    // weekStart refuses it.
    return kind == 3 ? daysIntoWeek(c, serial, 1) : daysIntoWeek(c, serial, weekStart(c, kind)) + 1;
}

Operand isoWeek(Call& c) {
    // An ISO week belongs to the year of its Thursday. Friday, 1 January 2021 leads to 31 December
    // 2020, 365 days after that year began: 365 / 7 + 1 = week 53.
    const int thursday = day(c, 0) - daysIntoWeek(c, day(c, 0), 1) + 3;
    return (thursday - c.Dates().Serial({c.Dates().DateOf(thursday).Year, 1, 1})) / 7 + 1;
}

Operand weekNumber(Call& c) {
    const int serial = day(c, 0), kind = c.Whole(1, 1), newYear = c.Dates().Serial({dateAt(c, 0).Year, 1, 1});
    // Comes before weekStart, which would refuse 21.
    if (kind == 21) return isoWeek(c);
    // The days of the first week that lie before 1 January are added, so week 1 is the one with
    // that day. If the year begins on a Wednesday and weeks on Sunday, 4 January gives (3 + 3) / 7
    // + 1 = 1 and 5 January gives 2.
    return (serial - newYear + daysIntoWeek(c, newYear, weekStart(c, kind))) / 7 + 1;
}

// Counts months from year 0, so that division carries into the year: November 2023 plus 3 is 2023
// * 12 + 10 + 3 = 24289, which is year 2024 and month 2. The day is cut to the length of the new
// month; with `ToEnd` it starts from 31 and so becomes the last day.
template <bool ToEnd>
Operand monthsLater(Call& c) {
    const auto date = dateAt(c, 0);
    const int months = date.Year * 12 + date.Month - 1 + c.Whole(1), year = months / 12,
              month = months % 12 + 1;
    if (year < 1900 || year > 9999) return Fault::Number;
    return held(c, c.Dates().Serial({year, month, std::min(ToEnd ? 31 : date.Day, DaysInMonth(year, month))}));
}

Operand difference(Call& c) {
    const int first = day(c, 0), last = day(c, 1);
    const auto a = dateAt(c, 0), b = dateAt(c, 1);
    const auto unit = Folded(c.Text(2));
    if (first > last) return Fault::Number;
    // A month counts once its day is reached: 31 January to 1 March is one month. As the dates are
    // in order by now, this can't be negative.
    const int months = (b.Year - a.Year) * 12 + b.Month - a.Month - (b.Day < a.Day);
    if (unit == "d") return last - first;
    if (unit == "m") return months;
    if (unit == "y") return months / 12;
    if (unit == "ym") return months % 12;
    if (unit == "md") return last - c.Dates().Serial({b.Year, b.Month - (b.Day < a.Day), a.Day});
    // Counts from the last anniversary of the first date. From 15 March 2020 to 10 February 2022
    // there are 22 full months, so one full year, and 332 days from 15 March 2021.
    if (unit == "yd") return last - c.Dates().Serial({a.Year + months / 12, a.Month, a.Day});
    return Fault::Number;
}

// Counts every month as 30 days. From 15 January to 31 March the European way gives 75 days, the
// other 76, as there the 31st stays unless the first date is on the 30th or later.
int days360(Date a, Date b, bool european) {
    const auto endsFebruary = [](Date date) {
        return date.Month == 2 && date.Day == DaysInMonth(date.Year, 2);
    };
    if (b.Day == 31 && (european || a.Day >= 30)) b.Day = 30;
    // Must come before the first date's day is set to 30, after which it would no longer look like
    // the end of February.
    if (!european && endsFebruary(a) && endsFebruary(b)) b.Day = 30;
    if (a.Day == 31 || (!european && endsFebruary(a))) a.Day = 30;
    return (b.Year - a.Year) * 360 + (b.Month - a.Month) * 30 + b.Day - a.Day;
}

double actualYearLength(Calendar calendar, int first, int last) {
    const auto a = calendar.DateOf(first), b = calendar.DateOf(last);
    const int days = calendar.Serial({b.Year + 1, 1, 1}) - calendar.Serial({a.Year, 1, 1});
    // Within one calendar year, or over more than a year, this is the mean length of the calendar
    // years touched: 2019 to 2021 give 1096 / 3.
    if (a.Year == b.Year || last > calendar.Serial({a.Year + 1, a.Month, a.Day}))
        return double(days) / (b.Year - a.Year + 1);
    for (const int year : {a.Year, b.Year}) {
        const int leapDay = calendar.Serial({year, 2, 29});
        // The test for a leap year is needed because in other years there is no such day for the
        // serial to stand for. From 1 July 2023 to 1 June 2024 the span holds a leap day, so the
        // length is 366.
        if (DaysInMonth(year, 2) == 29 && first <= leapDay && leapDay <= last) return 366;
    }
    return 365;
}

Operand yearFraction(Call& c) {
    // The dates may come in either order; the fraction is not negative.
    const int one = day(c, 0), other = day(c, 1), first = std::min(one, other), last = std::max(one, other);
    switch (const int basis = c.Whole(2)) {
    case 0:
    case 4:
        return days360(c.Dates().DateOf(first), c.Dates().DateOf(last), basis == 4) / 360.0;
    case 1:
        return (last - first) / actualYearLength(c.Dates(), first, last);
    case 2:
        return (last - first) / 360.0;
    case 3:
        return (last - first) / 365.0;
    default:
        return Fault::Number;
    }
}

// Which weekdays are free, Monday first: "0000011", or a number for it.
std::string weekendOf(Call& c, int at) {
    constexpr std::string_view none = "0000000";
    if (!c.Has(at)) return "0000011";
    if (c.Sound(at).IsText()) {
        const auto& days = c.Any(at).Text();
        // At least one day must be a working day, or a search for the next one would find none.
        if (days.size() != 7 || days.find_first_not_of("01") != days.npos || !days.contains('0'))
            c.Fail(Fault::Value);
        // Even after a failure there are seven characters, as workingDays indexes them by weekday.
        return c.Failed ? std::string(none) : days;
    }
    const int number = c.Whole(at);
    std::string days(none);
    if (number >= 1 && number <= 7)
        days[(number + 4) % 7] = days[(number + 5) % 7] = '1';
    else if (number >= 11 && number <= 17)
        days[(number - 5) % 7] = '1';
    else
        c.Fail(Fault::Number);
    return days;
}

// Without the holidays of that argument.
auto workingDays(Call& c, const std::string& weekend, int holidaysAt) {
    std::set<double> holidays;
    if (c.Has(holidaysAt))
        for (const auto holiday : c.Numbers(holidaysAt, holidaysAt + 1)) holidays.insert(std::floor(holiday));
    // The test holds copies of all it needs, because it outlives this call. Holidays were rounded
    // down, so one with a time of day still matches its whole serial.
    return [holidays, weekend, calendar = c.Dates()](int serial) {
        // Weekdays count from Sunday as 0, the string from Monday: Sunday becomes (0 + 6) % 7 = 6,
        // the last place.
        return weekend[(calendar.Weekday(serial) + 6) % 7] == '0' && !holidays.contains(serial);
    };
}
template <bool OwnWeekend>
auto workingDays(Call& c) {
    // A weekend argument moves the holidays one place further.
    return workingDays(c, OwnWeekend ? weekendOf(c, 2) : "0000011", OwnWeekend ? 3 : 2);
}

template <bool OwnWeekend>
Operand countWorkingDays(Call& c) {
    const int first = day(c, 0), last = day(c, 1);
    // Both ends count, so Monday to Friday is 5, and -5 when the dates are swapped.
    const int count = std::ranges::count_if(std::views::iota(std::min(first, last), std::max(first, last) + 1),
                                            workingDays<OwnWeekend>(c));
    return first <= last ? count : -count;
}

template <bool OwnWeekend>
Operand workingDaysLater(Call& c) {
    int serial = day(c, 0);
    const int count = c.Whole(1);
    const auto isWorking = workingDays<OwnWeekend>(c);
    // The starting day itself doesn't count: one working day after a Friday passes Saturday and
    // Sunday and ends on Monday. A count of 0 returns the start even if it is a free day. The loop
    // also ends where the calendar does, and `held` then turns the serial into a fault.
    for (int left = std::abs(count); left > 0 && c.Dates().Holds(serial); left -= isWorking(serial))
        serial += count > 0 ? 1 : -1;
    return held(c, serial);
}

// DATEVALUE and TIMEVALUE take the two parts of the same parsed serial: 45000.25 gives 45000 and
// 0.25.
constexpr Function functions[] = {
    {"DATE", 3, 3, "v", makeDate},
    {"DATEDIF", 3, 3, "v", difference},
    {"DATEVALUE", 1, 1, "v", [](Call& c) -> Operand { return std::floor(parsed(c)); }},
    {"DAY", 1, 1, "v", [](Call& c) -> Operand { return dateAt(c, 0).Day; }},
    {"DAYS", 2, 2, "v", [](Call& c) -> Operand { return day(c, 0) - day(c, 1); }},
    {"EDATE", 2, 2, "v", monthsLater<false>},
    {"EOMONTH", 2, 2, "v", monthsLater<true>},
    {"HOUR", 1, 1, "v", [](Call& c) -> Operand { return secondOfDay(c) / 3600; }},
    {"ISOWEEKNUM", 1, 1, "v", isoWeek},
    {"MINUTE", 1, 1, "v", [](Call& c) -> Operand { return secondOfDay(c) / 60 % 60; }},
    {"MONTH", 1, 1, "v", [](Call& c) -> Operand { return dateAt(c, 0).Month; }},
    {"NETWORKDAYS", 2, 3, "vva", countWorkingDays<false>},
    {"NETWORKDAYS.INTL", 2, 4, "vvva", countWorkingDays<true>},
    {"NOW", 0, 0, "v", [](Call& c) -> Operand { return now(c); }, true},
    {"SECOND", 1, 1, "v", [](Call& c) -> Operand { return secondOfDay(c) % 60; }},
    {"TIME", 3, 3, "v", makeTime},
    {"TIMEVALUE", 1, 1, "v", [](Call& c) -> Operand { return std::fmod(parsed(c), 1); }},
    {"TODAY", 0, 0, "v", [](Call& c) -> Operand { return std::floor(now(c)); }, true},
    {"WEEKDAY", 1, 2, "v", weekday},
    {"WEEKNUM", 1, 2, "v", weekNumber},
    {"WORKDAY", 2, 3, "vva", workingDaysLater<false>},
    {"WORKDAY.INTL", 2, 4, "vvva", workingDaysLater<true>},
    {"YEAR", 1, 1, "v", [](Call& c) -> Operand { return dateAt(c, 0).Year; }},
    {"YEARFRAC", 2, 3, "v", yearFraction},
};

}  // namespace

std::span<const Function> DateFunctions() { return functions; }

}  // namespace xlsx
