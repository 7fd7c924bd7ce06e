// The steps that need the keyboard, and so the front.
#include <fmt/format.h>

#include "assistant/screen/apps/work.h"
#include "assistant/screen/front.h"
#include "assistant/screen/keyboard.h"
#include "assistant/screen/words/lines.h"
#include "base/text.h"

namespace screen {
namespace {

// Counted in runes, not bytes: "…" is one.
constexpr std::size_t mostCharacters = 4000;
constexpr std::chrono::seconds typingLimit{20};
constexpr std::chrono::milliseconds timeToConfirm{1000}, confirmPoll{25};

}  // namespace

base::Result<StepOutcome> AppWork::KeysStep(const AXNode& target, const AXStep& step) {
    // Plain typing goes in at the cursor and leaves the existing text alone, unlike a set that
    // falls back on the keyboard.
    return step.Action == "key" ? keyStep(target, step.Value) : typeStep(target, step, typing::AtCursor);
}

base::Result<StepOutcome> AppWork::setByTyping(const AXNode& target, const AXStep& step) {
    // Its days are drawn: keys move the mark among them, or do nothing.
    if (target.Role == "AXDateTimeArea")
        return base::Error(
            fmt::format("{} is a calendar that takes no text: nothing was set. Look at it with screenshot, and "
                        "press its arrows and the day with computer_click",
                        DescribeNode(target)));
    // The step may have passed its gate as background work, which does not mind the person.
    TRY(control.GatePerson(ctx, Detect::PersonsUse));
    return typeStep(target, step, typing::Replacing);
}

base::Result<> AppWork::submit(const AXNode& target, StepOutcome& outcome) {
    // Read before confirming, or a quick reaction would already be part of the state it is
    // compared with.
    const auto before = driver.State(ctx, app, {target.ID});
    // Return is pressed only when the control refuses the confirmation.
    if (perform(target.ID, "confirm")) {
        // GTK's file dialog says yes while it is still reading its folder, and saves nothing. It may have been
        // taken all the same, so it is not done twice.
        outcome.Sentence +=
            hasChangedSince(before, target.ID)
                ? " Submitted."
                : " It took the confirmation, but nothing has changed: if that was not enough, press "
                  "the dialog's button, or key return.";
        return {};
    }
    TRY(control.GatePerson(ctx, Detect::PersonsUse));
    TRY(keyStep(target, "return"));
    outcome.Sentence += " Pressed Return.";
    // The outcome of keyStep is dropped above, so its flag has to be set here again.
    outcome.KeptInFront = true;
    return {};
}

// The state is compared before the first sleep, so a change that is already there costs no wait.
// False comes only when a sleep fails, as it does once the second is over.
bool AppWork::hasChangedSince(const std::string& state, int element) {
    base::Context waiting(ctx, timeToConfirm);
    while (driver.State(ctx, app, {element}) == state)
        if (!waiting.Sleep(confirmPoll)) return false;
    return true;
}

base::Result<StepOutcome> AppWork::keyStep(const AXNode& target, const std::string& chord) {
    auto keyboard = TRY(takeKeyboard(target));
    TRY(press(chord));
    // Released before settling, which can take 1.5 s, so that the input is not held that long for
    // nothing.
    keyboard.reset();

    RecordAX(control, Stage::Front, "key", fmt::format("pressed {} in {}", chord, app.Name));
    Settle(target.ID, "key");
    const auto place = (target.ID == 0 ? "" : DescribeNode(target) + " in ") + app.Name;
    return StepOutcome{
        .Sentence = fmt::format("Pressed {} in {}.", chord, place),
        .Touched = target.ID,
        .KeptInFront = true,
    };
}

base::Result<StepOutcome> AppWork::typeStep(const AXNode& target, const AXStep& step, typing how) {
    const auto count = text::CountRunes(step.Value);
    // Checked before the keyboard is taken, so a text that is too long is refused without bringing
    // the application forward.
    if (count > mostCharacters)
        return base::Error(
            fmt::format("that is {} characters; type at most {} at once, or use set", count, mostCharacters));

    const bool isNamed = target.ID != 0;  // else it goes where the keyboard is
    const auto place = isNamed ? fmt::format("{} in {}", QuoteName(target), app.Name) : app.Name;
    if (const auto typed = typeText(target, step, how); !typed) {
        // Part of the text has gone in, so the list of actions must say so, for example "typed 12
        // of 40 characters into Notes, then stopped". Other failures are returned without a
        // record.
        if (const auto* part = typed.error().As<TypingInterrupted>())
            RecordAX(
                control, Stage::Front, "type",
                fmt::format("typed {} of {} characters into {}, then stopped", part->Typed, part->Of, place));
        return typed.error();
    }
    RecordAX(control, Stage::Front, "type", fmt::format("typed {} characters into {}", count, place));
    // Return may open or close something, so after it the full 120 ms of quiet are waited for,
    // against 30 ms after mere typing.
    Settle(target.ID, step.Submit ? "key" : "type");

    auto sentence =
        how == typing::Replacing
            ? fmt::format("Set {} by typing {} characters (it takes no value through Accessibility).",
                          DescribeNode(target), count)
            : fmt::format("Typed {} characters into {}.", count, isNamed ? DescribeNode(target) : app.Name);
    if (step.Submit) sentence += " Pressed Return.";
    return StepOutcome{.Sentence = sentence, .Touched = target.ID, .KeptInFront = true};
}

base::Result<> AppWork::typeText(const AXNode& target, const AXStep& step, typing how) {
    // Held until the method returns, so that selecting, typing and Return happen under one hold.
    const auto keyboard = TRY(takeKeyboard(target));
    // With everything selected, the first character typed replaces the old text.
    if (how == typing::Replacing) TRY(press(control.Computer.Ports.SelectAll()));
    if (step.Value.empty()) {
        TRY(press("backspace"));  // no text would leave the old one standing, selected
    } else {
        // The 20 s are for the text alone. When typing stops early, the method returns before
        // Return is pressed, so half a text is not submitted.
        base::Context limited(ctx, typingLimit);
        TRY(TypeWatched(limited, control, step.Value,
                        target.ID == 0 ? app.Name : DescribeNode(target) + " in " + app.Name));
    }
    if (step.Submit) TRY(press("return"));
    return {};
}

// With the application in front, and the target, if there is one, ready for the keys.
base::Result<base::Turn::Held> AppWork::takeKeyboard(const AXNode& target) {
    auto& computer = control.Computer;
    // Checked first, so that without access to the input nothing is taken and the front stays as
    // it was.
    TRY(computer.Probes.InputAccess());
    auto input = TRY(control.TakeInput(ctx));
    control.SetTarget(app.Name, app.PID);
    // The result is looked at only after BringForward, so when both fail, the error about the
    // front is the one returned. A target numbered 0 leaves the focus where it is.
    const auto taken = target.ID == 0 ? base::Result<>() : driver.TakeKeyboard(ctx, app, target.ID);
    if (!BringForward(ctx, computer, app.Name, app.PID))
        return base::Error(
            fmt::format("{} did not come to the front ({} is), so the keys would go to the wrong application; "
                        "nothing was typed",
                        app.Name, FrontName(computer)));
    TRY(taken);
    // Coming forward takes time, so permission is checked again as the last thing before any key
    // is sent.
    TRY(control.StillAllowed(ctx));
    // The caller now owns the hold and must keep it while sending keys. On the errors above it is
    // released on return.
    return input;
}

// Takes no hold and checks nothing itself, so it may be called only while holding what
// takeKeyboard returned.
base::Result<> AppWork::press(std::string_view chord) {
    return PressKeys(*control.Computer.Ports.Input, chord);
}

}  // namespace screen
