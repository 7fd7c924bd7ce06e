/*
 * Tracks whether the person has the computer and makes the agent wait while they do. A hold begins
 * through TakeByPerson, or through TakenByUse when GatePerson sees a click or key later than the
 * agent's own input; it ends through HandBack or, for a hold found by use, through a watcher
 * thread once the person has been idle. Waiters and the watcher share one condition variable.
 * beginHold and endHold are entered with the mutex held and leave through announce, which releases
 * it.
 */
#include "assistant/screen/hand_over.h"

#include <fmt/format.h>

#include "assistant/screen/access/applications.h"
#include "base/time.h"

namespace screen {
namespace {

using Clock = HandOver::Clock;

std::string inSeconds(Clock::duration time) {
    return base::DurationText(std::chrono::round<std::chrono::seconds>(time));
}

std::string summary(Clock::duration lasted, std::optional<Clock::duration> idle) {
    const auto what = idle ? fmt::format(", then left it alone for {}, so you carry on ({} in all)",
                                         inSeconds(*idle), inSeconds(lasted))
                           : fmt::format(" for {} and handed it back", inSeconds(lasted));
    return "The person used the computer themselves" + what +
           ". The screen may have changed: take a screenshot to see it before acting.";
}

}  // namespace

void HandOver::SetOnHold(std::function<void(const HoldChange&)> listener) {
    lock locked(mutex);
    onHold = std::move(listener);
}

bool HandOver::HeldByPerson() const {
    lock locked(mutex);
    return held.has_value();
}

bool HandOver::PersonWaitedOn() const {
    lock locked(mutex);
    return waiting > 0;
}

std::optional<Clock::time_point> HandOver::ActedAt() const {
    lock locked(mutex);
    return actedAt;
}

void HandOver::noteInput() {
    lock locked(mutex);
    actedAt = Clock::now();
}

void HandOver::TakeByPerson() {
    lock locked(mutex);
    if (!held) return beginHold(locked, false);
    // Taking over explicitly turns a hold that would end by itself into one that lasts until
    // HandBack. Doing it again tells nobody.
    if (std::exchange(held->UntilIdle, false)) announce(locked, {.Held = true});
}

void HandOver::TakenByUse() {
    // Asked before the lock, so that the mutex is not held during the platform call. Where idle
    // time cannot be read, the watcher could never end the hold, so it is begun as one that waits
    // for HandBack.
    const bool idleIsKnown = ports.Idle->SinceAnyInput().has_value();
    lock locked(mutex);
    if (!held) beginHold(locked, idleIsKnown);
}

void HandOver::HandBack() {
    lock locked(mutex);
    if (held) endHold(locked, std::nullopt);
}

base::Result<> HandOver::GatePerson(base::Context& ctx, Detect detect) {
    const auto acted = ActedAt();
    if (detect == Detect::PersonsUse && acted && personActedSince(*acted)) TakenByUse();

    // The condition variable does not notice a cancelled context by itself, so the callback wakes
    // it. It takes the mutex first, so the wake cannot fall between a waiter's check and its
    // sleep; for that reason it is registered before the lock below is taken.
    const auto wake = ctx.OnCancel([this] {
        lock locked(mutex);
        changed.notify_all();
    });
    lock locked(mutex);
    if (!held) return {};
    // The number tells holds apart: if hold 3 ends and hold 4 begins before this thread wakes, its
    // own wait is still over.
    const auto ended = [this, number = held->Number] { return !held || held->Number != number; };
    ++waiting;
    changed.wait_until(locked, ctx.Deadline(), [&] { return ended() || ctx.Cancelled(); });
    --waiting;
    // Both ways out of the wait are errors. Either the person still holds the computer as the time
    // ran out or the task was cancelled, or they gave it back and the planned action may no longer
    // fit the screen.
    if (!ended()) return ErrPersonHolds;
    return base::Error(
        "the person used the computer and has handed it back; this action was not done, since the screen may "
        "have changed — take a screenshot and decide again");
}

bool HandOver::personActedSince(Clock::time_point moment) const {
    if (Frontmost(*ports.Applications).IsSelf) return false;  // they are talking to the agent
    const auto ago = ports.Idle->SinceClickOrKey();
    // The agent's own events may count as input too, so a click or key must come later than its
    // last action by more than OwnInputEcho. Acted at 100 s, now 105 s, last key 2 s ago: the key
    // fell at 103 s, 3 s after the action, and that is compared with the allowance.
    return Clock::now() - ago > moment + OwnInputEcho;
}

void HandOver::beginHold(lock& locked, bool untilIdle) {
    held = hold{.Number = ++holds, .Since = Clock::now(), .UntilIdle = untilIdle};
    if (!untilIdle) return announce(locked, {.Held = true});
    // Started with the first hold that needs it and then kept for later ones, as resumeWhenLeft
    // returns only when it is asked to stop.
    if (!watcher.joinable()) watcher = std::jthread([this](std::stop_token stop) { resumeWhenLeft(stop); });
    changed.notify_all();
    announce(locked, {.Held = true, .ResumesAfterIdle = watch.After});
}

void HandOver::endHold(lock& locked, std::optional<Clock::duration> idle) {
    const auto lasted = Clock::now() - held->Since;
    held.reset();
    // The person's last click is later than the agent's last action. If that time were kept, the
    // next gate would take the same click for new use and begin another hold.
    actedAt.reset();
    changed.notify_all();
    announce(locked, {.Summary = summary(lasted, idle)});
}

// A hand-back that was told after the next hold would leave the person no button to end that one with.
void HandOver::announce(lock& locked, const HoldChange& change) {
    // The change being told stays in the queue until its listener returns, so a second thread, or
    // the listener itself, finds the queue filled, adds its change and leaves. The first caller
    // tells them all in order, with the mutex free during each call.
    const bool anotherTells = !untold.empty();
    untold.push_back(change);
    while (!anotherTells && !untold.empty()) {
        const auto listener = onHold;
        const auto next = untold.front();
        locked.unlock();
        if (listener) listener(next);
        locked.lock();
        untold.pop_front();
    }
    locked.unlock();
}

void HandOver::resumeWhenLeft(std::stop_token stop) {
    const auto watched = [this] { return held && held->UntilIdle; };
    while (!stop.stop_requested()) {
        lock locked(mutex);
        if (!changed.wait(locked, stop, watched)) return;
        // The predicate is never true, so this is a plain pause of watch.Every that only a stop
        // request cuts short.
        changed.wait_for(locked, stop, watch.Every, [] { return false; });
        locked.unlock();
        const auto idle = ports.Idle->SinceAnyInput();

        locked.lock();
        // The mutex was free during the idle query, so the hold may have ended or become an
        // explicit one.
        if (!watched() || stop.stop_requested()) continue;
        // Without a reading the hold stays until HandBack. Otherwise both the idle time and the
        // age of the hold must reach watch.After, so a reading that began before a new hold cannot
        // end it early.
        if (!idle)
            held->UntilIdle = false;
        else if (*idle >= watch.After && Clock::now() - held->Since >= watch.After)
            endHold(locked, watch.After);
    }
}

}  // namespace screen
