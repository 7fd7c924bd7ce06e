// Settling is observed, never slept: navigations, young requests and changes of the document.
#pragma once
#include "assistant/browser/page/core.h"

namespace browser {

inline constexpr Duration TypingPause{450};  // pages wait for one before they look something up

base::Hold TrackRequests(PageCore& page);  // the Hold must not outlive the page

// What a Watch does.
class Observation {
public:
    Observation(base::Context& ctx, PageCore& page);

    Change Settle(base::Context& ctx, Duration budget);
    void Quick() { quick = true; }
    void End() { requests.Release(); }

    bool PageMovedOn() const;  // or is about to
    // Whether some frame answers that question of watch.js with yes.
    base::Result<bool> AnyFrame(base::Context& ctx, std::string_view question);
    base::Result<Duration> DocumentQuietFor(base::Context& ctx);

private:
    base::Result<Duration> timeToQuiet(base::Context& ctx, const Moment& now, Clock::time_point since);
    bool awaitQuiet(base::Context& ctx, Duration budget);
    void awaitSuggestions(base::Context& ctx, Duration budget);
    void report(base::Context& ctx, Change& change);

    PageCore& page;
    const int id;
    const Clock::time_point began = Clock::now();
    const Moment start;
    base::Hold requests;
    bool quick = false;
};

}  // namespace browser
