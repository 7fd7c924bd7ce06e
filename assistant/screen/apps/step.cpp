/*
 * Turns loosely written steps into a strict form: names trimmed, action words mapped to known
 * ones, incomplete steps refused with words on what to give. NormalizeSteps sends each step
 * through normalizeStep, which settles the action with ActionOf before checkStep judges it. The
 * order matters, as the checks compare with the final words only.
 */
#include "assistant/screen/apps/step.h"

#include <fmt/format.h>

#include "assistant/screen/words/matching.h"
#include "base/text.h"

namespace screen {
namespace {

constexpr std::size_t mostSteps = 20;

// The left words must be lower case, since ActionOf lowers the step's word before comparing. The
// right ones must be in StepActions, or checkStep refuses them.
constexpr std::pair<std::string_view, std::string_view> actionSynonyms[] = {
    {"click", "press"},        {"tap", "press"},      {"open", "press"},
    {"activate", "press"},     {"set_value", "set"},  {"fill", "set"},
    {"enter", "set"},          {"tick", "check"},     {"untick", "uncheck"},
    {"select", "pick"},        {"choose", "pick"},    {"scroll", "scroll_to"},
    {"scrollto", "scroll_to"}, {"show", "scroll_to"}, {"bring_to_front", "raise"},
    {"front", "raise"},        {"switch", "raise"},   {"menu_item", "menu"},
    {"keys", "key"},           {"shortcut", "key"},   {"press_key", "key"},
};

bool hasTarget(const AXStep& step) { return step.Element != 0 || !step.Name.empty(); }

base::Result<> checkStep(const AXStep& step) {
    const auto& action = step.Action;
    if (!text::IsOneOf(action, StepActions))
        return base::Error("action " + text::Quote(action) +
                           " is not one of press, set, check, uncheck, pick, focus, scroll_to, "
                           "raise, close, minimize, menu, type, key");

    // Only a copy is trimmed, and Value keeps its spaces. So a key of mere spaces is refused,
    // while type accepts " " as text.
    const bool blank = text::Trim(step.Value).empty();
    if (action == "key" && blank)
        return base::Error(R"(key needs value, the key or chord to press ("return", "cmd+s"))");
    if (action == "type" && step.Value.empty()) return base::Error("type needs value, the text to type");
    if (action == "pick" && blank) return base::Error("pick needs value, the option to choose");
    if (action == "menu" && SplitMenuPath(step.Menu).size() < 2)
        return base::Error(R"(menu needs a menu-bar path, the menu and its item: "File > Export…")");

    // Without a target, only press, set, check, uncheck and scroll_to are left for the error
    // below.
    if (hasTarget(step) || IsKeysAction(action) || IsWindowAction(action) || action == "pick" ||
        action == "menu")
        return {};
    return base::Error(action +
                       " needs element (a number from app_snapshot) or name (the control's visible name)");
}

base::Result<> normalizeStep(AXStep& step) {
    // Trimming comes before ActionOf, because a name of mere spaces would pass as a target and
    // make the step a press.
    step.Name = std::string(text::Trim(step.Name));
    step.Menu = std::string(text::Trim(step.Menu));
    step.Action = ActionOf(step);
    // The path may have come as the name: "File/Save" moves to Menu and leaves Name empty.
    if (step.Action == "menu" && step.Menu.empty()) std::swap(step.Menu, step.Name);
    return checkStep(step);
}

}  // namespace

base::Result<std::vector<AXStep>> NormalizeSteps(std::vector<AXStep> steps) {
    if (steps.empty()) return base::Error("give an action");
    if (steps.size() > mostSteps)
        return base::Error(
            fmt::format("{} steps is too many for one call (limit {}); split it so a failure is recoverable",
                        steps.size(), mostSteps));
    for (std::size_t i = 0; i < steps.size(); i++)
        if (const auto good = normalizeStep(steps[i]); !good)
            return steps.size() == 1 ? good.error() : good.error().Wrap(fmt::format("step {}", i + 1));
    return steps;
}

std::string ActionOf(const AXStep& step) {
    const auto word = text::Lower(text::Trim(step.Action));
    for (const auto& [synonym, action] : actionSynonyms)
        if (word == synonym) return std::string(action);
    // An unknown word is returned as it is, for checkStep to quote in its refusal.
    if (!word.empty()) return word;
    // A menu wins over a target: the name "Save" with the menu "File > Save" gives a menu step.
    if (!step.Menu.empty()) return "menu";
    return hasTarget(step) ? "press" : "";
}

bool IsWindowAction(std::string_view action) {
    return action == "raise" || action == "close" || action == "minimize" || action == "focus";
}

bool IsKeysAction(std::string_view action) { return action == "type" || action == "key"; }

}  // namespace screen
