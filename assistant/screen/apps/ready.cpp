/*
 * Polls for an application that is starting, first until its name resolves, then until it both
 * answers and has a window. When one of the two stays away too long, the wait ends early with a
 * partial result. One deadline, set before the first lookup, covers both phases.
 */
#include "assistant/screen/apps/ready.h"

#include <fmt/format.h>

#include "base/time.h"

namespace screen {
namespace {

using Clock = base::Context::Clock;

constexpr std::chrono::milliseconds readyPoll{50};

}  // namespace

base::Result<StartedApp> WaitReady(base::Context& ctx, AXDriver& driver, std::string_view name,
                                   ReadyLimits limits) {
    const auto deadline = Clock::now() + limits.Answer;
    const auto within = base::DurationText(limits.Answer);

    auto app = driver.Resolve(name);
    while (!app) {
        // Any other failed lookup is taken for an application that has not started yet, and is
        // tried again.
        if (app.error().Is(ErrAXUnavailable)) return app.error();
        if (Clock::now() >= deadline)
            return base::Error(fmt::format("{} did not start within {}", name, within));
        TRY(ctx.Sleep(readyPoll));
        app = driver.Resolve(name);
    }

    // The far future means not running yet. Later polls offer later times, so std::min keeps the
    // first: with the defaults, an answer at 2 s gives the window until 5 s.
    auto windowDue = Clock::time_point::max(), answerDue = windowDue;
    while (true) {
        const auto readiness = driver.Ready(ctx, *app);
        if (readiness.Answers && readiness.HasWindow) return StartedApp{.App = *app, .HasWindow = true};
        if (readiness.Answers) windowDue = std::min(windowDue, Clock::now() + limits.Window);
        if (Clock::now() > windowDue) return StartedApp{.App = *app};
        if (!readiness.Answers && readiness.HasWindow)
            answerDue = std::min(answerDue, Clock::now() + limits.Silence);
        if (Clock::now() > answerDue && !readiness.Answers)
            return StartedApp{.App = *app, .HasWindow = readiness.HasWindow, .Answers = false};
        if (Clock::now() >= deadline)
            return base::Error(
                fmt::format("{} started but did not answer Accessibility within {}", app->Name, within));
        TRY(ctx.Sleep(readyPoll));
    }
}

}  // namespace screen
