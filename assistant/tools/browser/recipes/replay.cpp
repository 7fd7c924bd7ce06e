#include "assistant/tools/browser/recipes/replay.h"

#include <fmt/format.h>

#include <algorithm>

#include "assistant/tools/browser/recipes/making/fields.h"
#include "assistant/tools/browser/recipes/making/patterns.h"
#include "assistant/tools/browser/recipes/making/values.h"
#include "base/text.h"

namespace tools {
namespace {

using namespace std::chrono_literals;
using assistant::RecipeStep;
using browser::Identity;
using browser::Purpose;
using browser::Target;
using pattern::In;
using text::Quote;

constexpr base::ErrorKind errRefused{"only the person may do that"};
constexpr base::ErrorKind errUnexpected{"the page is not what the recipe expects"};

constexpr auto timeForOptional = 1500ms, timeForElement = 3000ms, timeForText = 15000ms;
constexpr auto timeForAddress = 8000ms, moreTimeForAddress = 12000ms;

constexpr std::pair<std::string_view, std::string_view> kindsInWords[] = {
    {"otp", "a one-time code"},
    {"upi", "a UPI id"},
    {"card", "a payment card's details"},
    {"password", "a password"},
};

base::Result<> refuseStep(const std::string& action, const Identity& element, std::size_t step,
                          const PaymentReader& pays) {
    const auto refused = [&](std::string_view why) {
        return base::Error(errRefused, fmt::format("{} {} {}", element.Role, Quote(element.Name), why));
    };
    if (element.State != "found") return {};
    if (std::string_view kind = element.Kind; !kind.empty()) {
        for (const auto& [word, words] : kindsInWords)
            if (word == kind) kind = words;
        return refused(fmt::format("takes {}, which only the person enters: recipes never do", kind));
    }
    // Typing into a button begins with pressing it.
    const bool presses = action != "type" || (IsOpenerRole(element.Role) && element.Role != "combobox");
    const auto paying = "would pay or order: that press is the person's",
               secret = "takes payment details, a password or a code: only the person enters those";
    if (presses && In(element.Name, assistant::PayingPressPattern())) return refused(paying);
    if (action == "type" && In(element.Name, assistant::SecretFieldPattern())) return refused(secret);
    if (TRY(pays(step, action, element))) return refused(presses ? paying : secret);
    return {};
}

bool isNotFound(const base::Error& error) {
    const auto* about = error.As<browser::TargetError>();
    return about && (about->Gone || about->Missing || !about->Items.empty());
}

// Whether another way may be tried after it.
bool isFinal(const base::Result<std::string>& done) {
    return done || done.error().Is(errRefused) || done.error().Is(browser::ErrHeld);
}

// `own`: the same step with its placeholders. What stands for one was given just now, and may be the beginning
// of a name, but not of the record that it is to be found by.
Target targetOf(const RecipeStep& step, const RecipeStep& own) {
    const bool fixed = own.Whole || !own.Name.contains("{{") || own.Name.contains("…") || !own.Near.empty();
    return {.Name = step.Name,
            .Role = step.Role,
            .Near = step.Near,
            .Place = step.Place,
            .Fixed = fixed,
            .Whole = own.Whole,
            .Add = own.Add};
}

Target inFront(Target target) {
    target.Front = true;
    return target;
}

// Another way to find an element.
struct fallback {
    browser::Target Target;
    std::string How;
};

// None of them by other words: what is called almost so is another control.
std::vector<fallback> fallbacksFor(const Target& own) {
    std::vector<fallback> all;
    if (!own.Role.empty()) {
        auto unlike = own;
        unlike.Role.clear();
        all.push_back({unlike, "the same name in another role"});
    }
    all.push_back({inFront(own), "the one in front of several alike"});
    return all;
}

// One step, from finding its element to checking the page after it.
class stepReplay {
public:
    stepReplay(base::Context& ctx, RecipeDriver& driver, const assistant::Recipe& recipe,
               const RecipeStep& step, const PaymentReader& pays, ReplayOutcome& outcome)
        : ctx(ctx),
          driver(driver),
          pays(pays),
          dismiss(recipe.Dismiss),
          step(step),
          outcome(outcome),
          own(recipe.Steps[outcome.At]),
          target(targetOf(step, own)) {}

    base::Result<> Run() {
        const auto line = TRY(step.Action == "open"     ? open()
                              : step.Action == "wait"   ? wait()
                              : step.Action == "decide" ? signIn()
                                                        : act());
        outcome.Ran.push_back(fmt::format("{}. {}", outcome.At + 1, line));
        if (!step.Expect || !driver.Dialog().empty()) return {};
        const auto met = expect(*step.Expect);
        // Under a dialog the page goes nowhere, and the step is done all the same.
        return driver.Dialog().empty() ? met : base::Result<>();
    }

private:
    using said = base::Result<std::string>;

    said perform(const RecipeStep& what, const Target& where, const RecipeStep* logged) {
        return driver.Do(ctx, what, Guarded(where, what.Action, outcome.At, pays), logged);
    }
    base::Result<> refuse(const Identity& element) {
        return refuseStep(step.Action, element, outcome.At, pays);
    }
    Identity identify(const Target& what) {
        return driver.Identify(ctx, what, step.Action == "click" ? Purpose::Press : Purpose::Fill);
    }
    bool isThere(const Target& what) { return driver.Identify(ctx, what, Purpose::Press).State == "found"; }
    std::string skipped() const { return fmt::format("skipped {} (not shown)", target.Describe()); }

    said open() {
        TRY(driver.Open(ctx, step.Text, own));
        return "opened " + step.Text;
    }

    said wait() {
        if (driver.Shows(ctx, step.Text, timeForText)) return "the page shows " + Quote(step.Text);
        return base::Error(errUnexpected, "the page never showed " + Quote(step.Text));
    }

    // Who is signed in is not asked for a password.
    said signIn() {
        driver.Note(ctx, own);
        const auto field = step.Name.empty() ? Target{.Selector = "input[type=password]"} : target;
        if (driver.TargetShows(ctx, field, timeForOptional)) return base::Error(errRefused, step.Ask);
        return "skipped the sign-in (not asked for)";
    }

    said act() {
        const bool aimed = step.Action != "press" || !step.Name.empty();
        if (aimed && step.Optional && !driver.TargetShows(ctx, target, timeForOptional)) return skipped();
        if (aimed) {
            auto identity = identify(target);
            if (identity.State != "found" && driver.TargetShows(ctx, target, timeForElement))
                identity = identify(target);
            TRY(refuse(identity));
        }
        return aimed ? performHealing() : perform(step, {}, &own);
    }

    said performHealing() {
        auto done = perform(step, target, &own);
        if (!done && done.error().Is(browser::ErrCovered) && TRY(closeCover()))
            done = perform(step, target, &own);
        if (!done && isNotFound(done.error())) done = findOtherwise(done.error());
        if (!done && done.error().Is(browser::ErrNoSuggestion)) done = suggestByBeginning(done.error());
        return done;
    }

    base::Result<bool> closeCover() {
        for (const auto& name : dismiss) {
            const Target control{.Name = name, .Fixed = true};
            if (!isThere(control)) continue;
            const auto pressed = perform({.Action = "click", .Name = name}, control, nullptr);
            if (!isFinal(pressed)) continue;
            TRY(pressed);
            outcome.Healed.push_back(
                fmt::format("closed a pop-up with {} before {}", Quote(name), target.Describe()));
            return true;
        }
        return false;
    }

    said findOtherwise(const base::Error& failure) {
        for (const auto& [other, how] : fallbacksFor(target)) {
            const auto found = identify(other);
            if (found.State != "found") continue;
            TRY(refuse(found));
            auto corrected = own;
            if (other.Role != target.Role) corrected.Role = other.Role;
            const auto done = perform(step, other, &corrected);
            if (!isFinal(done)) continue;
            TRY(done);
            outcome.Healed.push_back(fmt::format("{} was not found; {} fitted ({} {})", target.Describe(), how,
                                                 found.Role, Quote(found.Name)));
            if (corrected.Role != own.Role) outcome.Fixed[outcome.At] = corrected;
            return done;
        }
        return failure;
    }

    // A list that knows the name in other words may need less of it. Another entry is never taken.
    said suggestByBeginning(const base::Error& failure) {
        const auto words = text::Words(step.Choose);
        for (auto count = std::min<std::size_t>(words.size(), 4); count-- > 1;) {
            auto shorter = step;
            shorter.Text = text::TrimAny(FirstWords(step.Choose, count), ",;(");
            const auto done = perform(shorter, target, &own);
            if (done)
                outcome.Healed.push_back(fmt::format("no suggestion came for {}; it did for {}",
                                                     Quote(step.Choose), Quote(shorter.Text)));
            if (isFinal(done)) return done;
        }
        return failure;
    }

    base::Result<> expect(const assistant::RecipeCheck& wanted) {
        if (!wanted.URL.empty()) TRY(expectAddress(wanted.URL));
        if (wanted.Text.empty() || driver.Shows(ctx, wanted.Text, timeForText)) return {};
        return base::Error(errUnexpected,
                           fmt::format("after it the page should show {}, and does not", Quote(wanted.Text)));
    }

    base::Result<> expectAddress(const std::string& part) {
        if (driver.AtAddress(ctx, part, timeForAddress)) return {};
        // A second press on a button that is only slow would order twice. Where the first has led somewhere
        // else, a button of that name is another one.
        const bool wentNowhere = step.Action == "click" && driver.WasInVain(ctx);
        if (const auto front = inFront(target); wentNowhere && isThere(front) && perform(step, front, nullptr))
            outcome.Healed.push_back(fmt::format("step {}'s press went nowhere; pressed again, the {} in front",
                                                 outcome.At + 1, front.Describe()));
        if (driver.AtAddress(ctx, part, moreTimeForAddress)) return {};
        return base::Error(errUnexpected, fmt::format("after it the address should hold {}, and it is {}",
                                                      Quote(part), driver.Address(ctx)));
    }

    base::Context& ctx;
    RecipeDriver& driver;
    const PaymentReader& pays;
    const std::vector<std::string>& dismiss;
    const RecipeStep& step;
    ReplayOutcome& outcome;
    const RecipeStep& own;  // with its placeholders
    const Target target;
};

void stopFor(base::Context& ctx, RecipeDriver& driver, const base::Error& error, ReplayOutcome& outcome) {
    using enum ReplayStop;
    // Taken in the middle of a step, which then has to be run again.
    if (error.Is(browser::ErrHeld) && !ctx.Cancelled()) {
        outcome.Stop = Person;
        return;
    }
    if (outcome.Reason = driver.Dialog(); !outcome.Reason.empty() && !ctx.Cancelled()) {
        outcome.Stop = Dialog;
        return;
    }
    outcome.Stop = error.Is(errRefused)                          ? Refused
                   : error.Is(errUnexpected) && !ctx.Cancelled() ? Check
                                                                 : Deviation;
    outcome.Reason = ctx.Cause().value_or(error).Text();
    if (!ctx.Cancelled()) outcome.PageText = driver.State(ctx);
}

// Before somebody else goes on: some fields show what was filled only until they are left.
bool hasLostAField(base::Context& ctx, RecipeDriver& driver, ReplayOutcome& outcome) {
    const auto kept = driver.Finish(ctx);
    if (kept) return false;
    outcome.At--;  // a resumed run goes on with the step after this
    stopFor(ctx, driver, kept.error(), outcome);
    return true;
}

}  // namespace

browser::Target Guarded(browser::Target target, const std::string& action, std::size_t step,
                        const PaymentReader& pays) {
    target.Vet = [=, &pays](const Identity& element) { return refuseStep(action, element, step, pays); };
    return target;
}

ReplayOutcome ReplayRecipe(base::Context& ctx, RecipeDriver& driver, const assistant::Recipe& recipe,
                           const std::vector<RecipeStep>& steps, std::size_t from, const PaymentReader& pays) {
    ReplayOutcome outcome{.Start = from, .At = std::min(from, steps.size())};
    for (; outcome.At < steps.size(); outcome.At++) {
        const auto& step = steps[outcome.At];
        const bool pauses = step.Action == "decide" || step.Action == "handover";
        if (pauses && hasLostAField(ctx, driver, outcome)) return outcome;
        if (const auto ended = ctx.Cause()) {
            stopFor(ctx, driver, *ended, outcome);
        } else if (driver.PersonHolds()) {
            outcome.Stop = ReplayStop::Person;
        } else if (outcome.Reason = driver.Dialog(); !outcome.Reason.empty()) {
            outcome.Stop = ReplayStop::Dialog;
        } else if (step.Action == "decide" && step.Deed != "sign in") {
            outcome.Stop = ReplayStop::Decide;
            outcome.PageText = driver.Options(ctx, step);
        } else if (step.Action == "handover") {
            outcome.Stop = ReplayStop::HandOver;
            outcome.Reason = driver.Address(ctx);
        } else if (const auto ran = stepReplay(ctx, driver, recipe, step, pays, outcome).Run(); !ran) {
            stopFor(ctx, driver, ran.error(), outcome);
        }
        if (outcome.Stop != ReplayStop::End) return outcome;
    }
    if (hasLostAField(ctx, driver, outcome)) return outcome;
    // The last press may have brought it.
    if (outcome.Reason = driver.Dialog(); !outcome.Reason.empty())
        outcome.Stop = ReplayStop::Dialog;
    else
        outcome.PageText = driver.State(ctx);
    return outcome;
}

}  // namespace tools
