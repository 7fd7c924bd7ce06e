/*
 * Tells whether text may land in a password field, and remembers the arguments from which
 * passwords were taken out. IntoPasswords asks the cheapest source first: what the driver knows of
 * a step's number, then a snapshot of the program, then the wording of the step's name.
 * ToldArguments keeps each answer briefly, because that snapshot is slow; its user must call
 * Forget once the call runs.
 */
#include <re2/re2.h>

#include <algorithm>

#include "assistant/screen/access/applications.h"
#include "assistant/screen/access/resolve.h"
#include "assistant/screen/words/matching.h"
#include "assistant/skills/recipe.h"
#include "assistant/tools/screen/apps/tools.h"

namespace tools {
namespace {

// A look that runs out of time counts as one that saw nothing, and the step's name decides.
constexpr std::chrono::milliseconds timeToLook{1500};
constexpr std::chrono::seconds toldFor{10};  // for calls that never run

// Without a name the controller's target is used. One with a process number is taken as it is;
// otherwise its name is resolved, or the frontmost application's if it has none.
base::Result<screen::AXApp> appFor(screen::Controller& control, std::string_view name) {
    auto& computer = control.Computer;
    if (!name.empty()) return screen::ResolveApp(computer.Probes, computer.Driver, name);
    auto target = control.Target();
    if (target.Name.empty()) target.Name = screen::Frontmost(*computer.Ports.Applications).Name;
    return target.PID > 0 ? target : screen::ResolveApp(computer.Probes, computer.Driver, target.Name);
}

base::Result<screen::AXSnapshot> look(screen::Controller& control, std::string_view name) {
    TRY(control.AllowView());
    const auto app = TRY(appFor(control, name));
    // Without the application's lock: another chat may be typing into it for long.
    base::Context none, ctx(none, timeToLook);
    return control.Computer.Driver.Snapshot(ctx, app, {.All = true});
}

// Keys and picks have a value too, but "cmd+s" or a list entry is no text to hide.
bool holdsText(const screen::AXStep& step) {
    const auto action = screen::ActionOf(step);
    return !step.Value.empty() && action != "key" && action != "pick";
}

}  // namespace

std::vector<bool> IntoPasswords(screen::Controller& control, std::string_view app,
                                const std::vector<screen::AXStep>& steps) {
    std::vector<bool> into(steps.size());
    std::optional<screen::AXSnapshot> shown;  // a program is read through only where a number doesn't tell
    for (std::size_t i = 0; i < steps.size(); i++) {
        const auto& step = steps[i];
        if (!holdsText(step)) continue;
        // Tests whether the driver has an answer, not what it is: a known "no" settles the step as
        // well.
        if (const auto known = control.Computer.Driver.IsPassword(step.Element)) {
            into[i] = *known;
            continue;
        }
        // A failed look is stored as an empty snapshot, so later steps don't try again.
        if (!shown) shown = look(control, app).value_or(screen::AXSnapshot());
        const auto field = screen::MatchName(step.Name, screen::ActionOf(step), *shown);
        // In a window that is yet to open, only its name is known.
        into[i] = field ? field->Secure
                        : std::ranges::any_of(shown->Nodes, &screen::AXNode::Secure) ||
                              RE2::PartialMatch(step.Name, assistant::SecretFieldPattern());
    }
    return into;
}

Arguments ToldArguments::Of(const Arguments& given, const std::function<Arguments()>& look) {
    std::unique_lock lock(mutex);
    const auto now = std::chrono::steady_clock::now();
    std::erase_if(calls, [&](const call& known) { return now - known.At > toldFor; });
    const auto known = std::ranges::find(calls, given, &call::Given);
    if (known != calls.end()) return known->Told;
    // The look may take over a second, and other calls must not wait for it. Two equal calls can
    // therefore both look and both be stored, which is why Forget erases all matches.
    lock.unlock();
    auto told = look();
    lock.lock();
    // The time is taken anew, so that the ten seconds start after the look.
    calls.push_back({given, told, std::chrono::steady_clock::now()});
    return told;
}

void ToldArguments::Forget(const Arguments& given) {
    std::lock_guard lock(mutex);
    std::erase_if(calls, [&](const call& known) { return known.Given == given; });
}

}  // namespace tools
