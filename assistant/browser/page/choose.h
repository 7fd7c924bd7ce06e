// Working the lists and calendars that pages draw themselves. For who has the page's turn.
#pragma once
#include "assistant/browser/page/target.h"

namespace browser {

// Waits for an entry that reads as `wanted` in a list that the field has opened, and presses it. When none
// comes the answer is false, and `shown` is what the list offers.
struct Choice {
    // What will do when no entry reads just so: of those that nearly fit, the first, the only one, or none.
    enum Otherwise { First, Only, None };

    std::string Wanted;
    Duration Wait;
    Otherwise Nearly = First;
};
base::Result<bool> PickEntry(base::Context& ctx, PageCore& page, const Element& field, const Choice& choice,
                             Acted& acted, std::string& shown);
// Scrolls through a list that draws only what is in sight. False when it has no such entry, or does not scroll.
base::Result<bool> PickFromLongList(base::Context& ctx, PageCore& page, const Element& field,
                                    const std::string& wanted, Acted& acted);

bool IsDate(std::string_view text);  // YYYY-MM-DD
// Moves the open calendar to the date's month and presses the day.
base::Result<> PickDate(base::Context& ctx, PageCore& page, const Element& field, const std::string& date,
                        Acted& acted);

}  // namespace browser
