#include "desktop/ui/agent/pinned_plan.h"

#include <algorithm>

namespace ui {

void PinnedPlan::Changed(const std::vector<tools::TodoItem>& todos) {
    written = true;
    SaveChatPlan(store, chatID, PlanFromTodos(todos));
    page.Tell({.Type = "todos", .Todos = todos});
}

void PinnedPlan::Archived(const std::vector<tools::TodoItem>& todos) {
    history.RecordPlan(PlanFromTodos(todos));
    page.Tell({.Type = "plan_archived", .Todos = todos});
}

std::vector<std::string> PinnedPlan::OutstandingWork() const {
    std::vector<std::string> left;
    if (!written) return left;
    for (const auto& todo : List->Items())
        if (todo.Status != tools::todo_status::Completed) left.push_back(todo.Content);
    return left;
}

assistant::PlanStep PinnedPlan::CurrentStep() const {
    const auto todos = List->Items();
    const auto step = std::ranges::find(todos, tools::todo_status::InProgress, &tools::TodoItem::Status);
    if (step == todos.end()) return {};
    return {step->ActiveForm.empty() ? step->Content : step->ActiveForm, step - todos.begin() + 1,
            std::ssize(todos)};
}

void PinnedPlan::Interrupt() {
    if (auto plan = PlanFromTodos(List->Items()); MarkInterrupted(plan)) SaveChatPlan(store, chatID, plan);
}

}  // namespace ui
