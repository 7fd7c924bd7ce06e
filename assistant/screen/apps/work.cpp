/*
 * Carries out menu, window and control steps on one application through the driver. A step acts,
 * records what it did once that has succeeded, and then settles, so that the next one meets a
 * quiet application. Actions that may pull the application forward go through performKeepingFront,
 * which holds the input and gives the front back. The steps do not call AXGate themselves, so it
 * has to be passed beforehand.
 */
#include "assistant/screen/apps/work.h"

#include <fmt/format.h>

#include "assistant/screen/front.h"
#include "assistant/screen/words/lines.h"
#include "assistant/screen/words/matching.h"
#include "base/text.h"

namespace screen {
namespace {

using namespace std::chrono_literals;
using Clock = base::Context::Clock;

constexpr auto settlePoll = 25ms;
// An application that changes every 100 ms never reaches 120 ms of quiet, and the limit of 1500 ms
// ends the wait.
constexpr auto settleQuiet = 120ms;
constexpr auto settleLimit = 1500ms;
// These seldom open anything, so a quarter of the quiet time will do.
constexpr std::string_view quickActions[] = {"set", "type", "check", "uncheck", "focus", "scroll_to"};

// An application that came forward for a menu often goes back by itself.
constexpr auto frontReturnLimit = 400ms;
constexpr auto frontReturnPoll = 20ms;
constexpr auto raiseLimit = 2s;
constexpr auto pauseInTyping = 700ms, longestTyping = 5000ms;

// What a step did, for the model and for the person's list of actions.
struct wording {
    std::string Sentence, Detail;
};

// Whatever is not close, minimize or raise gets the words for focus, so a new window action needs
// its own branch.
wording windowWords(const std::string& action, const std::string& label, const std::string& app) {
    if (action == "close")
        return {fmt::format("Closed {}.", label), fmt::format("closed {} in {}", label, app)};
    if (action == "minimize")
        return {fmt::format("Minimized {}.", label), fmt::format("minimized {} in {}", label, app)};
    if (action == "raise")
        return {fmt::format("Brought {} of {} to the front.", label, app),
                fmt::format("brought {} of {} to the front", label, app)};
    return {fmt::format("Made {} the window {} works in (it stays behind other apps).", label, app),
            fmt::format("focused {} in {}", label, app)};
}

// The sentence has no full stop yet.
wording elementWords(const AXNode& target, const AXStep& step) {
    const auto described = DescribeNode(target);
    const auto quoted = QuoteName(target);
    if (step.Action == "set") {
        // A secure field's value stays out of the sentence, and the detail for the list of actions
        // names just the control, whatever its kind.
        const auto value = target.Secure ? "the given text (hidden)" : QuoteClipped(step.Value, 60);
        return {fmt::format("Set {} to {}", described, value), "set " + quoted};
    }
    const auto verb = [&]() -> std::string {
        if (step.Action == "pick") return fmt::format("chose {} in", text::Quote(step.Value));
        if (step.Action == "check") return "checked";
        if (step.Action == "uncheck") return "unchecked";
        if (step.Action == "focus") return "focused";
        if (step.Action == "scroll_to") return "scrolled to";
        if (step.Action == "close") return "closed";
        if (step.Action == "raise") return "raised";
        if (step.Action == "minimize") return "minimized";
        return "pressed";
    }();
    return {Capitalize(verb) + " " + described, verb + " " + quoted};
}

}  // namespace

// Background work passes Detect::No, and permission is then asked for separately. A step that
// turns to the keyboard later has to pass GatePerson again with Detect::PersonsUse, as setByTyping
// and submit do.
base::Result<> AXGate(base::Context& ctx, Controller& control, Stage stage) {
    if (stage == Stage::Front) return control.Allow(ctx);
    TRY(control.GatePerson(ctx, Detect::No));
    return control.Permitted();
}

void RecordAX(Controller& control, Stage stage, std::string kind, std::string detail) {
    Action action{.Kind = std::move(kind), .Detail = std::move(detail)};
    if (stage == Stage::Front)
        control.Record(std::move(action));
    else
        control.RecordInBackground(std::move(action));
}

base::Result<StepOutcome> AppWork::MenuStep(Stage stage, const AXStep& step) {
    // The driver returns the path it chose, and that is reported, not the step's own wording.
    const auto path = TRY(driver.Menu(ctx, app, SplitMenuPath(step.Menu)));
    RecordAX(control, stage, "menu", fmt::format("chose {} in {}", path, app.Name));
    Settle(0, step.Action);
    return StepOutcome{.Sentence = fmt::format("Chose {} in {}.", path, app.Name)};
}

base::Result<StepOutcome> AppWork::WindowStep(Stage stage, const AXWindow& window, const AXStep& step) {
    const bool raises = step.Action == "raise";
    // Declared outside the branch so that a raise holds the input until the method returns. For
    // the other actions it stays empty.
    base::Turn::Held input;
    if (raises) input = TRY(control.TakeInput(ctx));
    TRY(perform(window.ID, step.Action));
    if (raises) {
        control.SetTarget(app.Name, app.PID);
        // An application still behind after 2 s makes the step fail before anything is recorded.
        if (!WaitFront(ctx, control.Computer, app.Name, app.PID, raiseLimit))
            return base::Error(fmt::format("{} did not come to the front ({} is still in front)", app.Name,
                                           FrontName(control.Computer)));
    }
    const auto words = windowWords(step.Action, WindowLabel(window), app.Name);
    RecordAX(control, stage, step.Action, words.Detail);
    Settle(0, step.Action);
    return StepOutcome{.Sentence = words.Sentence, .Touched = window.ID, .KeptInFront = raises};
}

base::Result<StepOutcome> AppWork::ElementStep(Stage stage, const AXNode& target, const AXStep& step) {
    const bool sets = step.Action == "set";
    const bool opensPopup =
        step.Action == "pick" && (target.Role == "AXPopUpButton" || target.Role == "AXMenuButton");
    // A menu may bring the application forward for a moment, so a pop-up gets 400 ms to go back by
    // itself. A set gets none. Other actions, among them a pick from another kind of control, do
    // not take the input.
    const auto note = opensPopup ? performKeepingFront(target, step, frontReturnLimit)
                      : sets     ? performKeepingFront(target, step, 0ms)
                                 : perform(target.ID, step.Action, step.Value);
    // The control takes no value this way, so keys do it. This comes before the record because
    // typing makes its own, and performKeepingFront has released the input by now, so it can be
    // taken again.
    if (!note && note.error().Is(ErrNoValue) && sets) return setByTyping(target, step);
    if (!note) return note.error();

    const auto words = elementWords(target, step);
    RecordAX(control, stage, step.Action == "scroll_to" ? "scroll" : step.Action,
             words.Detail + " in " + app.Name);
    const auto done = words.Sentence + StateWords({*note});
    StepOutcome outcome{.Sentence = done + ".", .Touched = target.ID};
    // The value is set and recorded by now, so a failed submit is reported together with what was
    // done.
    if (sets && step.Submit) TRY(submit(target, outcome), done + ", but it could not be submitted");
    Settle(target.ID, step.Action);
    return outcome;
}

void AppWork::GiveFrontBack(int pid) { giveFrontBack(pid, frontReturnLimit); }

void AppWork::giveFrontBack(int pid, Clock::duration patience) {
    // There is nothing to give back when no front was known, or when the application was in front
    // from the start.
    if (pid < 1 || pid == app.PID) return;
    const auto deadline = Clock::now() + patience;
    // This ends as soon as another application is in front, so a person who has switched elsewhere
    // is not pulled back. With a patience of 0 the first pass already activates `pid`.
    while (driver.FrontPID() == app.PID) {
        if (Clock::now() >= deadline) {
            (void)driver.Activate(ctx, pid);  // the step itself is done, and the other may have gone
            return;
        }
        if (!ctx.Sleep(frontReturnPoll)) return;
    }
}

void AppWork::Settle(int element, std::string_view action) {
    // This gives 30 ms for a quick action, little more than one poll, and 120 ms for the others.
    const auto quiet = text::IsOneOf(action, quickActions) ? settleQuiet / 4 : settleQuiet;
    std::vector<int> watched;
    if (element != 0) watched.push_back(element);

    auto last = driver.State(ctx, app, watched);
    auto changedAt = Clock::now();
    const auto deadline = changedAt + settleLimit;
    // Each change restarts the quiet time, but the deadline stays where it was. A failed Sleep
    // just ends the wait, since the step itself is already done.
    while (Clock::now() < std::min(changedAt + quiet, deadline) && ctx.Sleep(settlePoll)) {
        auto now = driver.State(ctx, app, watched);
        if (now == last) continue;
        last = std::move(now);
        changedAt = Clock::now();
    }
}

base::Result<std::string> AppWork::perform(int id, const std::string& action, const std::string& value) {
    return driver.Perform(ctx, app, id, {.Action = action, .Value = value});
}

// An open menu takes the keys, whoever they were meant for; so does GTK's window, which comes along when one of
// its fields takes the focus.
base::Result<std::string> AppWork::performKeepingFront(const AXNode& target, const AXStep& step,
                                                       Clock::duration patience) {
    // A key that the person presses just then would land in the field.
    base::Context waiting(ctx, longestTyping);
    // There is no wait when the application is in front already. When the 5 s run out, the loop
    // ends without an error and the step goes on.
    while (driver.FrontPID() != app.PID && control.Computer.Ports.Idle->SinceClickOrKey() < pauseInTyping &&
           waiting.Sleep(frontReturnPoll)) {
    }
    const auto input = TRY(control.TakeInput(ctx));
    // Read after the wait, as the person may have switched applications meanwhile and an earlier
    // answer would bring back the wrong one.
    const int front = driver.FrontPID();
    auto note = perform(target.ID, step.Action, step.Value);
    // Done even when the action failed, since it may have pulled the application forward all the
    // same.
    giveFrontBack(front, patience);
    return note;
}

}  // namespace screen
