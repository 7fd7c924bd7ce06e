#include <fmt/format.h>

#include <algorithm>

#include "assistant/screen/access/resolve.h"
#include "assistant/screen/apps/apps.h"
#include "assistant/screen/apps/work.h"
#include "assistant/screen/words/change.h"
#include "assistant/screen/words/matching.h"
#include "base/text.h"

namespace screen {
namespace {

constexpr int controlsInRefusal = 40;

std::string numbered(const std::vector<StepOutcome>& done) {
    std::vector<std::string> lines;
    for (const auto& outcome : done) lines.push_back(fmt::format("{}. {}", lines.size() + 1, outcome.Sentence));
    return lines.empty() ? "nothing" : text::Join(lines, "\n");
}

// One call's steps, with the application's lock held.
class stepRunner {
public:
    stepRunner(base::Context& ctx, Controller& control, const AXApp& app, const std::vector<AXStep>& steps)
        : ctx(ctx), control(control), driver(control.Computer.Driver), app(app), steps(steps) {}

    base::Result<std::string> Run() {
        const auto before = TRY(readAll());
        current = before;
        for (std::size_t i = 0; i < steps.size(); i++) {
            // A name is looked up in what this step leaves behind; a number needs no new reading.
            const bool nameFollows = i + 1 < steps.size() && !steps[i + 1].Name.empty();
            const auto state = nameFollows ? driver.State(ctx, app, {}) : "";
            auto outcome = runStep(steps[i]);
            if (!outcome) return failure(steps[i], outcome.error());
            done.push_back(*std::move(outcome));
            if (nameFollows && driver.State(ctx, app, {}) != state) current = readAll().value_or(current);
        }
        return report(before);
    }

private:
    base::Result<AXSnapshot> readAll() { return driver.Snapshot(ctx, app, {.All = true}); }

    base::Result<StepOutcome> runStep(const AXStep& step) {
        const int front = driver.FrontPID();
        const bool needsFront = IsKeysAction(step.Action) || step.Action == "raise";
        const auto stage = needsFront || front == app.PID ? Stage::Front : Stage::Background;
        TRY(AXGate(ctx, control, stage));
        TRY(ctx.Check());  // with no time left to settle in, the remaining steps would be pressed blindly

        auto outcome = dispatch(stage, step);
        if (stage == Stage::Background && !(outcome && outcome->KeptInFront)) work.GiveFrontBack(front);
        return outcome;
    }

    base::Result<StepOutcome> dispatch(Stage stage, const AXStep& step) {
        if (step.Action == "menu") return work.MenuStep(stage, step);
        if (IsWindowAction(step.Action)) {
            if (step.Element == 0) return work.WindowStep(stage, TRY(FindWindow(step.Name, current)), step);
            if (const auto* window = WindowNumbered(current, step.Element))
                return work.WindowStep(stage, *window, step);
        }
        if (!IsKeysAction(step.Action)) return work.ElementStep(stage, TRY(findTarget(step)), step);
        if (step.Element == 0 && step.Name.empty()) return work.KeysStep({}, step);
        return work.KeysStep(TRY(findTarget(step)), step);
    }

    base::Result<AXNode> findTarget(const AXStep& step) {
        if (step.Element != 0) {
            // The driver also knows the numbers that it gave out earlier.
            const auto* node = NodeNumbered(current, step.Element);
            return node ? *node : AXNode{.ID = step.Element};
        }
        const auto first = MatchName(step.Name, step.Action, current);
        if (first) return first;
        if (auto fresh = readAll()) {
            const auto second = MatchName(step.Name, step.Action, *fresh);
            if (second || !second.error().Is(ErrNoMatch)) return second;
            current = *std::move(fresh);
        }
        if (!first.error().Is(ErrNoMatch)) return first;
        current.Front = driver.FrontPID() == app.PID;
        return base::Error(fmt::format("{} has no control called {}. What it has:\n{}", app.Name,
                                       text::Quote(step.Name),
                                       FormatSnapshot({.Limit = controlsInRefusal}, current)));
    }

    base::Error failure(const AXStep& step, const base::Error& error) const {
        if (steps.size() == 1) return error;
        return error.WithText(fmt::format("step {} ({}) failed: {}\n\nDone before that:\n{}", done.size() + 1,
                                          step.Action, error.Text(), numbered(done)));
    }

    std::string report(const AXSnapshot& before) {
        auto out = done.size() == 1 ? done.front().Sentence : numbered(done);
        const auto after = readAll();
        if (!after && !driver.Alive(app)) return out + "\n" + app.Name + " has quit.";
        if (!after) return out + "\nWhat it changed could not be read: " + after.error().Text();

        std::vector<int> touched;
        for (const auto& outcome : done)
            if (outcome.Touched != 0) touched.push_back(outcome.Touched);
        if (const auto change = DescribeChange(touched, before, *after); !change.empty())
            out += "\n" + change;
        else if (!std::ranges::all_of(steps, IsWindowAction, &AXStep::Action))
            out +=
                "\nNothing changed that Accessibility can see. "
                "If you expected a change, the app may draw it itself or may still be busy: take a screenshot "
                "to check before doing it again.";
        if (std::ranges::any_of(done, &StepOutcome::KeptInFront))
            out += "\n(" + app.Name + " was brought to the front for this.)";
        return out;
    }

    base::Context& ctx;
    Controller& control;
    AXDriver& driver;
    const AXApp& app;
    const std::vector<AXStep>& steps;
    AppWork work{ctx, control, app};
    AXSnapshot current;
    std::vector<StepOutcome> done;
};

}  // namespace

base::Result<std::string> AppAct(base::Context& ctx, Controller& control, std::string_view name,
                                 std::vector<AXStep> steps) {
    steps = TRY(NormalizeSteps(std::move(steps)));
    TRY(control.PermittedView());
    auto& computer = control.Computer;
    const auto app = TRY(ResolveApp(computer.Probes, computer.Driver, name));
    const auto held = TRY(computer.AppLocks.Take(ctx, app.PID));
    return stepRunner(ctx, control, app, steps).Run();
}

}  // namespace screen
