// A date is a number of days, a time the fraction of one.
#pragma once
#include <optional>
#include <string_view>

namespace xlsx {

inline constexpr std::string_view MonthNames[] = {"January",   "February", "March",    "April",
                                                  "May",       "June",     "July",     "August",
                                                  "September", "October",  "November", "December"};
inline constexpr int SecondsPerDay = 86'400;

struct Date {
    int Year = 0, Month = 0, Day = 0;
};
int DaysInMonth(int year, int month);

// Day 1 is 1 January 1900 and day 60 a 29 February that never was; or day 0 is 1 January 1904.
struct Calendar {
    bool From1904 = false;

    bool Holds(double serial) const { return serial >= 0 && serial < (From1904 ? 2'957'004 : 2'958'466); }
    // Months and days past their end run on into the next. The result may be one that it does not hold.
    int Serial(Date date) const;
    Date DateOf(int serial) const;
    int Weekday(int serial) const { return (serial + (From1904 ? 5 : 6)) % 7; }  // 0 is Sunday

    // "2026-11-01", "11/1/2026", "1 Nov 2026", "November 1, 2026", "Nov 2026", "1Nov" (of this year), "14:30",
    // "2 PM", or a date and a time.
    std::optional<double> Parse(std::string_view text) const;
};

}  // namespace xlsx
