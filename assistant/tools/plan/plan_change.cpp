#include "assistant/tools/plan/plan_change.h"

#include <fmt/format.h>

#include <algorithm>

#include "assistant/tools/args/arguments.h"
#include "base/text.h"

namespace tools {
namespace {

// Null when it is missing or null.
const json::Value* given(const Arguments& arguments, std::string_view key) {
    const auto* value = arguments.if_contains(key);
    return value && !value->is_null() ? value : nullptr;
}

std::string wordOf(const json::Value* value) { return text::Lower(text::Trim(json::Text(value))); }

std::string quoted(PlanAction action) {
    return text::Quote(PlanActionNames()[static_cast<std::size_t>(action)]);
}

base::Result<bool> isNewTask(const json::Value* scope) {
    constexpr auto scopes = R"("continuation" or "new_task")";
    if (scope && !scope->is_string()) return base::Error(fmt::format("scope must be {}", scopes));
    const auto word = wordOf(scope);
    if (word.empty() || word == "continuation") return false;
    if (word == "new_task") return true;
    return base::Error(fmt::format("scope is {}; want {}", text::Quote(json::Text(scope)), scopes));
}

// The position of the word among the names is cast straight to the enum: "close" is found at index
// 4 and becomes the fifth PlanAction. No word is not an error but an empty optional, which leaves
// readAction to work the action out.
base::Result<std::optional<PlanAction>> namedAction(const json::Value* action) {
    const auto names = PlanActionNames();
    if (action && !action->is_string()) return base::Error("action must be one of " + text::Join(names, ", "));
    const auto word = wordOf(action);
    if (word.empty()) return std::nullopt;
    const auto found = std::ranges::find(names, word);
    if (found != names.end()) return static_cast<PlanAction>(found - names.begin());
    return base::Error(
        fmt::format("action is {}; want one of {}", text::Quote(json::Text(action)), text::Join(names, ", ")));
}

// scope and action are read before advance is looked at, so a bad value in either fails the call
// even beside advance: true.
base::Result<PlanAction> readAction(const Arguments& arguments) {
    const bool newTask = TRY(isNewTask(given(arguments, "scope")));
    const auto action = TRY(namedAction(given(arguments, "action")));
    if (OptionalBool(arguments, "advance") || wordOf(given(arguments, "advance")) == "true") {
        if (action && action != PlanAction::Advance)
            return base::Error(fmt::format(
                "advance: true is action advance, but action is {}; send one of them", quoted(*action)));
        if (newTask)
            return base::Error(
                "advance moves the current plan on; a new task needs its own list in todos with action new");
        return PlanAction::Advance;
    }
    if (newTask) {
        // Under new_task even replace becomes New, so a fresh list is begun where Replace might
        // have continued the old one.
        if (!action || action == PlanAction::New || action == PlanAction::Replace) return PlanAction::New;
        return base::Error(fmt::format("scope new_task means action new, but action is {}; send action alone",
                                       quoted(*action)));
    }
    if (action) return *action;
    if (given(arguments, "todos")) return PlanAction::Replace;
    return base::Error(
        "say what to do with action: new or replace with the whole list in todos, add or update with some "
        "steps in todos, advance, or close");
}

base::Result<TodoItem> readStep(const json::Value& value, std::size_t index) {
    if (!value.is_object()) return base::Error(fmt::format("todos[{}] must be an object", index));
    auto field = [&](std::string_view key) {
        return std::string(text::Trim(json::Text(json::Find(value, key))));
    };
    TodoItem step{.Content = field("content"), .ActiveForm = field("activeForm"), .Status = field("status")};
    if (step.Content.empty()) return base::Error(fmt::format("todos[{}].content is required", index));
    constexpr std::string_view statuses[] = {"", todo_status::Pending, todo_status::InProgress,
                                             todo_status::Completed};
    if (!text::IsOneOf(step.Status, statuses))
        return base::Error(fmt::format("todos[{}].status is {}; want pending, in_progress or completed", index,
                                       text::Quote(step.Status)));
    return step;
}

}  // namespace

std::vector<std::string> PlanActionNames() { return {"new", "add", "update", "advance", "close", "replace"}; }

base::Result<PlanChange> ParsePlanChange(const Arguments& arguments) {
    PlanChange change{.Action = TRY(readAction(arguments))};
    const auto* todos = given(arguments, "todos");
    if (!todos) return change;
    if (!todos->is_array())
        return base::Error(
            "todos must be an array of objects with content and status (or send action advance to move on to "
            "the next step)");
    // Items.size() is the index of the value being read, since each earlier value was either
    // pushed or ended the call with an error.
    for (const auto& value : todos->get_array())
        change.Items.push_back(TRY(readStep(value, change.Items.size())));
    return change;
}

}  // namespace tools
