#include "desktop/ui/runs/turn_notes.h"

#include <fmt/format.h>

#include <algorithm>
#include <ranges>

#include "assistant/skills/catalog.h"
#include "base/text.h"

namespace ui {
namespace {

constexpr auto savedPlanOpening =
    "<saved_plan>\nYour plan for this task as it stood when the last run ended; it is still pinned on the "
    "user's screen, and your todo list starts from it. If the user wants it carried on, keep it current with "
    "todo_write (advance, update, or add for more of the same work). If they ask for something else instead, "
    "start a new list with action new; if they no longer want its unfinished steps and nothing replaces them, "
    "close it with action close.\n";
constexpr auto interruptedRemark =
    ", was in progress when the last run ended: check how far it got before redoing it";

std::vector<tools::TodoItem> todosFromPlan(const Plan& plan) {
    std::vector<tools::TodoItem> todos;
    for (const auto& step : plan) todos.push_back({step.Content, step.ActiveForm, step.Status});
    return todos;
}

// True for an empty plan too, since all_of holds over no steps. That spares savedPlanNote a case
// of its own, but ArchiveFinishedPlan has to test for empty itself.
bool nothingLeft(const Plan& plan) {
    return std::ranges::all_of(plan,
                               [](const auto& step) { return step.Status == tools::todo_status::Completed; });
}

// The steps must agree in number, order, content and status; ActiveForm doesn't count. One
// interrupted step is enough for false, so the model hears of the interruption even where its own
// last list has the same statuses.
bool modelKnows(const Plan& saved, const std::vector<sdk::Message>& conversation) {
    const auto written = LastTodoWrite(conversation);
    return written && std::ranges::equal(saved, *written, [](const auto& step, const auto& todo) {
               return step.Content == todo.Content && step.Status == todo.Status && !step.Interrupted;
           });
}

std::string savedPlanNote(const Plan& saved, const std::vector<sdk::Message>& conversation) {
    if (nothingLeft(saved) || modelKnows(saved, conversation)) return {};
    std::string note = savedPlanOpening;
    // An interrupted second step reads "2. [status, was in progress when the last run ended: ...]
    // content"; any other has the status alone in its brackets.
    for (int number = 1; const auto& step : saved)
        note += fmt::format("{}. [{}{}] {}\n", number++, step.Status, step.Interrupted ? interruptedRemark : "",
                            step.Content);
    note += SavedPlanClosing;
    // Only the latest user message with a saved plan decides. If it holds this very note, nothing
    // is added; if it holds another, the plan is told again, even where a still older message had
    // the same one.
    for (const auto& message : conversation | std::views::reverse)
        if (message.Role == "user" && message.Content.contains(SavedPlanOpening))
            return message.Content.contains(note) ? "" : note;
    return note;
}

std::string withNote(std::string text, const std::string& note) {
    if (note.empty()) return text;
    return text::Trim(text).empty() ? note : text + "\n\n" + note;
}

}  // namespace

Plan PlanFromTodos(const std::vector<tools::TodoItem>& todos) {
    Plan plan;
    for (const auto& todo : todos) plan.push_back({todo.Content, todo.ActiveForm, todo.Status});
    return plan;
}

bool ArchiveFinishedPlan(store::Store& store, const std::string& chatID, AgentHistory& history,
                         const Plan& plan) {
    if (plan.empty() || !nothingLeft(plan)) return false;
    history.RecordPlan(plan);
    SaveChatPlan(store, chatID, {});
    return true;
}

StartingPlan RunPlan(store::Store& store, const std::string& chatID, AgentHistory& history,
                     std::vector<tools::TodoItem> shelved, TurnKind turn) {
    StartingPlan plan{std::make_shared<tools::TodoList>(), SavedChatState(store, chatID).Plan};
    // The test of the turn comes first because ArchiveFinishedPlan changes the store: a resumed
    // turn must not archive, and goes on with even a finished plan. Once archived, Saved is
    // emptied and its steps replace the shelved ones that the caller passed.
    if (turn == TurnKind::New && ArchiveFinishedPlan(store, chatID, history, plan.Saved))
        shelved = todosFromPlan(std::exchange(plan.Saved, {}));
    // A plan to continue outranks shelved steps, which are then dropped. With neither, the list
    // stays empty but is never null.
    if (!plan.Saved.empty())
        plan.List->Replace(todosFromPlan(plan.Saved));
    else if (!shelved.empty())
        plan.List->Shelve(std::move(shelved));
    return plan;
}

std::string WithSkillNote(const assistant::SkillCatalog* skills, const std::string& request, std::string text) {
    return withNote(std::move(text), skills ? skills->RequestNote(request) : "");
}

std::string WithSavedPlan(std::string text, const Plan& saved, const std::vector<sdk::Message>& conversation) {
    return withNote(std::move(text), savedPlanNote(saved, conversation));
}

}  // namespace ui
