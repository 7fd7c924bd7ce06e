/*
 * Passes a tab between the agent and the person and lets a tool wait until it is handed back. A
 * take or release changes the state under mutex, but calls Passed and Changed after unlocking it,
 * because a hook may call Info, which locks it again. Waiters watch the count of releases and not
 * the holder, so a release followed at once by another take still ends their wait.
 */
#include "assistant/browser/tab/control.h"

#include <fmt/format.h>

#include "assistant/browser/page/records.h"
#include "base/text.h"

namespace browser {
namespace {

constexpr std::size_t longestLog = 40;

}  // namespace

void Control::UserInput() {
    if (!Held() && Info().AgentUsing) take(false, "", "");
}

void Control::Take(const std::string& title, const std::string& reason) { take(true, title, reason); }

// Taking a tab that is already held keeps its start time and isn't told through Passed again. A
// new title or reason replaces the old pair, and Explicit, once set, stays until the release.
void Control::take(bool asked, const std::string& title, const std::string& reason) {
    std::lock_guard turn(passing);
    std::unique_lock lock(mutex);
    const bool wasHeld = info.Holder == "user";
    if (!wasHeld) info = {.Holder = "user", .Since = base::Time::Now()};
    info.Explicit |= asked;
    if (!title.empty() || !reason.empty()) {
        info.Title = title;
        info.Reason = reason;
    }
    held = true;
    lock.unlock();
    if (!wasHeld) hooks.Passed({.Held = true, .Reason = reason});
    hooks.Changed();
}

void Control::Release(const std::string& note) {
    const auto showing = hooks.Showing();
    std::lock_guard turn(passing);
    std::unique_lock lock(mutex);
    if (info.Holder != "user") return;
    logLocked(note);
    const auto took = std::chrono::round<std::chrono::seconds>(base::Time::Now() - *info.Since);
    summary = fmt::format("The person used this tab for {}{}{}. The tab now shows {}.",
                          base::DurationText(took), log.empty() ? "" : ": ", text::Join(log, "; "), showing);
    // Read before the waiters wake, as each of them lowers waiting.
    const ControlChange change{.Summary = summary, .ToolWaiting = waiting > 0};
    log.clear();
    info = {.Holder = "agent"};
    held = false;
    releases++;
    released.notify_all();
    lock.unlock();
    hooks.Passed(change);
    hooks.Changed();
}

void Control::Log(const std::string& entry) {
    std::lock_guard lock(mutex);
    if (info.Holder == "user") logLocked(entry);
}

// The caller holds mutex. Only neighbours are merged: a, a, b, a is kept as a, b, a.
void Control::logLocked(const std::string& entry) {
    if (entry.empty() || (!log.empty() && log.back() == entry)) return;
    log.push_back(entry);
    if (log.size() > longestLog) log.erase(log.begin());
}

void Control::AgentActed() {
    std::unique_lock lock(mutex);
    const bool first = !std::exchange(agentActed, true);
    lock.unlock();
    if (first) hooks.Changed();
}

bool Control::Held() const { return held; }

ControlInfo Control::Info() const {
    const bool running = hooks.TaskRunning();
    std::lock_guard lock(mutex);
    auto now = info;
    now.AgentUsing = agentActed && running;
    now.AgentWaiting = waiting > 0;
    return now;
}

base::Result<std::string> Control::AwaitHandBack(base::Context& ctx) {
    std::unique_lock lock(mutex);
    if (info.Holder != "user") return "";
    waiting++;
    // Noted under the lock that saw the person holding the tab, so a release before await begins
    // still counts.
    const int before = releases;
    lock.unlock();
    hooks.Changed();
    return await(ctx, before);
}

base::Result<std::string> Control::Ask(base::Context& ctx, const std::string& title, const std::string& reason,
                                       const std::function<void()>& given) {
    // Waiting first: the person may hand it back at once.
    std::unique_lock lock(mutex);
    waiting++;
    const int before = releases;
    lock.unlock();
    take(true, title, reason);
    given();
    return await(ctx, before);
}

base::Result<std::string> Control::await(base::Context& ctx, int releasesBefore) {
    const auto wake = ctx.OnCancel([this] {
        // Taking the lock keeps the notice from falling between a waiter's check of Cancelled and
        // its sleep.
        std::lock_guard lock(mutex);
        released.notify_all();
    });
    std::unique_lock lock(mutex);
    while (releases == releasesBefore && !ctx.Cancelled())
        released.wait_until(lock,
                            std::min(ctx.Deadline(), base::Context::Clock::now() + std::chrono::hours(1)));
    waiting--;
    // A release wins over a cancellation that comes at the same moment.
    if (releases != releasesBefore) return summary;
    lock.unlock();
    hooks.Changed();
    return ErrHeld;
}

}  // namespace browser
