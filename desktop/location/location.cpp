/*
 * Puts a time limit around one locate() and, when the Context ended it, reports that instead of
 * the failure which the interruption caused.
 */
#include "desktop/location/location.h"

namespace location {

base::Result<Fix> Current(base::Context& parent) {
    using Clock = base::Context::Clock;
    TRY(parent.Check());
    const bool endless = parent.Deadline() == Clock::time_point::max();
    base::Context ctx(parent, endless ? Clock::now() + std::chrono::seconds(15) : parent.Deadline());
    auto fix = locate(ctx);
    const auto ended = ctx.Cause();
    // A fix that came just as the time ran out still counts.
    if (fix || !ended) return fix;
    return ended->Is(base::ErrDeadline) ? ErrNoAnswer : *ended;
}

}  // namespace location
