/*
 * Keeps one chat's state behind a single mutex and decides from it whether the chat may look or
 * act. Allow waits out the person's turn, then Permitted checks stop and scope and counts the
 * event; after a further wait, StillAllowed asks again without counting. Record goes the other
 * way: it notes the time of the input, from which a later gate tells the person's use, and passes
 * the action to the listener. Target and window layout are simply remembered between steps.
 */
#include "assistant/screen/controller.h"

#include <fmt/format.h>

#include "base/text.h"

namespace screen {
namespace {

constexpr std::size_t mostEvents = 240;

constexpr base::ErrorKind errStopped{
    "computer control was stopped by the user; it stays stopped until they turn it back on"};
constexpr base::ErrorKind errOff{"computer control is off for this session"};
constexpr base::ErrorKind errLookOnly{
    "this session may look at the screen but not control it; the user can raise the scope to full"};

}  // namespace

void Controller::SetScope(std::string_view next) {
    std::lock_guard lock(mutex);
    scope = next;
    // Choosing "none" leaves a stop in place, so errStopped goes on being reported instead of
    // errOff.
    if (scope != ScopeNone) stopped = false;
}

std::string Controller::Scope() const {
    std::lock_guard lock(mutex);
    return scope;
}

void Controller::Stop() {
    std::lock_guard lock(mutex);
    stopped = true;
}

bool Controller::Stopped() const {
    std::lock_guard lock(mutex);
    return stopped;
}

void Controller::SetOnAction(std::function<void(const Action&)> listener) {
    std::lock_guard lock(mutex);
    onAction = std::move(listener);
}

void Controller::SetEmbeddedBrowsing(EmbeddedBrowsing browsing) {
    std::lock_guard lock(mutex);
    embedded = std::move(browsing);
}

EmbeddedBrowsing Controller::Embedded() const {
    std::lock_guard lock(mutex);
    return embedded;
}

base::Result<> Controller::AllowView() const {
    std::lock_guard lock(mutex);
    if (stopped) return errStopped;
    if (scope == ScopeNone) return errOff;
    return {};
}

// The caller must hold the mutex. It is not recursive, so locking it here as well would hang
// PermittedView and Permitted. A stop is looked at first and outranks the scope.
base::Result<> Controller::controlsLocked() const {
    if (stopped) return errStopped;
    if (scope == ScopeFull) return {};
    return scope == ScopeScreen ? errLookOnly : errOff;
}

base::Result<> Controller::PermittedView() const {
    std::lock_guard lock(mutex);
    return controlsLocked();
}

base::Result<> Controller::Permitted() {
    std::lock_guard lock(mutex);
    TRY(controlsLocked());
    // Events are added in order of time under the lock, so the oldest are in front and the loop
    // can end at the first recent one. One exactly RateWindow old is already dropped.
    const auto now = Clock::now();
    while (!events.empty() && events.front() <= now - options.RateWindow) events.pop_front();
    // The 240th event passes and the 241st is refused. A refused one is not added, so trying again
    // does not prolong the wait.
    if (events.size() >= mostEvents)
        return base::Error(
            fmt::format("too many input events in the last minute ({}); slow down or the user should check "
                        "what is happening",
                        events.size()));
    events.push_back(now);
    return {};
}

base::Result<> Controller::Allow(base::Context& ctx) {
    // The wait for the person comes first and without this mutex, so an event is counted only once
    // it is about to happen, and Stop can still be called meanwhile.
    TRY(GatePerson(ctx, Detect::PersonsUse));
    return Permitted();
}

base::Result<> Controller::StillAllowed(base::Context& ctx) const {
    TRY(ctx.Check());
    if (HeldByPerson()) return ErrPersonHolds;
    return PermittedView();
}

base::Result<base::Turn::Held> Controller::TakeInput(base::Context& ctx) {
    // Taking the lock may mean waiting for another chat, so the permission is asked again with the
    // lock in hand. What is returned is the hold on the lock, and the caller keeps it while
    // sending its events.
    auto input = TRY(Computer.InputLock.Take(ctx));
    TRY(StillAllowed(ctx));
    return input;
}

void Controller::Record(Action action) {
    noteInput();
    RecordInBackground(std::move(action));
}

void Controller::RecordInBackground(Action action) {
    action.At = base::Time::Now();
    std::unique_lock lock(mutex);
    const auto listener = onAction;
    // The listener runs on a copy with the mutex free, so it may call back into the controller,
    // even to replace itself.
    lock.unlock();
    if (listener) listener(action);
}

void Controller::SetTarget(std::string_view name, int pid) {
    std::lock_guard lock(mutex);
    target = {.Name = std::string(text::Trim(name)), .PID = pid};
}

AXApp Controller::Target() const {
    std::lock_guard lock(mutex);
    return target;
}

void Controller::NoteScreen() {
    // The windows are fetched before the mutex is taken, so a slow listing holds nobody up. If it
    // fails, the earlier layout and its time stay.
    auto windows = Computer.Ports.Display->Windows();
    if (!windows) return;
    std::lock_guard lock(mutex);
    layout = *std::move(windows);
    layoutAt = Clock::now();
}

std::vector<Window> Controller::NotedWindows() const {
    std::lock_guard lock(mutex);
    // Before the first NoteScreen the layout is empty too, so the answer is none whichever way
    // this goes.
    if (Clock::now() - layoutAt > options.LayoutLife) return {};
    return layout;
}

}  // namespace screen
