/*
 * Asks an application to quit and then polls until it is gone, has opened a window, or 5 s have
 * passed. Permission, name lookup, gate and lock come in that order before the request. A snapshot
 * and a state taken beforehand are the baseline: a changed state prompts a look at the windows,
 * and a window with a new number is taken for the application's question.
 */
#include <fmt/format.h>

#include <algorithm>

#include "assistant/screen/access/resolve.h"
#include "assistant/screen/apps/apps.h"
#include "assistant/screen/apps/work.h"
#include "assistant/screen/words/change.h"
#include "assistant/screen/words/matching.h"

namespace screen {
namespace {

using Clock = base::Context::Clock;

constexpr std::chrono::seconds quitLimit{5};
constexpr std::chrono::milliseconds quitPoll{60};

bool opensWindow(const AXSnapshot& before, const AXSnapshot& after) {
    return std::ranges::any_of(after.Windows,
                               [&](const AXWindow& window) { return !WindowNumbered(before, window.ID); });
}

}  // namespace

base::Result<std::string> QuitApp(base::Context& ctx, Controller& control, std::string_view name) {
    TRY(control.PermittedView());
    auto& driver = control.Computer.Driver;
    const auto app = TRY(ResolveApp(control.Computer.Probes, driver, name));
    const auto stage = driver.FrontPID() == app.PID ? Stage::Front : Stage::Background;
    TRY(AXGate(ctx, control, stage));
    const auto held = TRY(control.Computer.AppLocks.Take(ctx, app.PID));

    // Both readings must precede Quit, or a dialog that it opens could already be part of them.
    const auto before = driver.Snapshot(ctx, app, {}).value_or(AXSnapshot{});
    auto state = driver.State(ctx, app, {});
    // Permission is checked once more right before the request, after the gate, the lock and the
    // readings.
    TRY(control.StillAllowed(ctx));
    TRY(driver.Quit(app));
    RecordAX(control, stage, "quit", fmt::format("asked {} to quit", app.Name));

    const auto deadline = Clock::now() + quitLimit;
    while (driver.Alive(app)) {
        // Running out of time is an answer in words, not an error.
        if (Clock::now() >= deadline)
            return fmt::format(
                "{} is still running after 5 s; it may be busy, or asking something: app_snapshot shows what.",
                app.Name);
        TRY(ctx.Sleep(quitPoll));
        auto now = driver.State(ctx, app, {});
        if (now == state) continue;
        state = std::move(now);

        AppWork(ctx, control, app).Settle(0, "quit");
        // It may have ended while settling, which counts as success.
        if (!driver.Alive(app)) break;
        if (const auto after = driver.Snapshot(ctx, app, {}); after && opensWindow(before, *after))
            return fmt::format("{} has not quit: it is asking first. Answer with app_act.\n{}", app.Name,
                               DescribeChange({}, before, *after));
    }
    return fmt::format("Quit {}.", app.Name);
}

}  // namespace screen
