// Working the calendars and clocks that pages draw themselves. For who has the page's turn.
#pragma once
#include "assistant/browser/page/target.h"

namespace browser {

inline constexpr base::ErrorKind ErrCalendarStuck{"the calendar does not get to that month"};

// One for YYYY-MM-DD, two for a range: two such with a word or a dash between them. Else none.
std::vector<std::string> DatesIn(std::string_view text);
// Moves the open calendar to each date's month, presses the day, and reads back what the field shows.
base::Result<> PickDates(base::Context& ctx, PageCore& page, const Element& field,
                         const std::vector<std::string>& dates, Acted& acted);

struct TimeOfDay {
    int Hour = 0, Minute = 0;
};
std::optional<TimeOfDay> TimeIn(std::string_view text);  // "14:30" or "2:30 PM"
base::Result<> PickTime(base::Context& ctx, PageCore& page, const Element& field, TimeOfDay time, Acted& acted);

struct MomentOfDay {
    std::string Date;
    TimeOfDay Time;
};
std::optional<MomentOfDay> MomentIn(std::string_view text);  // "2030-01-31 14:30"
// The two of "2030-01-31 08:00 to 2030-02-01 17:30", as they stand there. Empty for anything else.
std::vector<std::string> MomentsIn(std::string_view text);
base::Result<> PickMoment(base::Context& ctx, PageCore& page, const Element& field, const MomentOfDay& moment,
                          Acted& acted);

// Enters a date or a time in the fields of its parts. False when the field is not of that kind, or the text.
base::Result<bool> FillParts(base::Context& ctx, PageCore& page, const Element& field, std::string_view text,
                             Acted& acted);

}  // namespace browser
