// The tools with which the model plans, asks the person, and finds more tools. Begin here; the plan that the
// person watches is in todo_list.h. A host's functions are called on the call's own thread, with no lock held.
#pragma once
#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "assistant/permissions/policy.h"
#include "assistant/registry.h"
#include "assistant/tools/plan/person.h"
#include "assistant/tools/plan/todo_list.h"

namespace tools {

// todo_write. `onArchive` gets a list that was closed, then `onChange` the steps that are on screen now. It
// depends on nothing else, so a host can rebuild a plan by running a conversation's calls again.
using PlanListener = std::function<void(const std::vector<TodoItem>&)>;
std::shared_ptr<assistant::Tool> NewTodoWriteTool(std::shared_ptr<TodoList> list, PlanListener onChange = {},
                                                  PlanListener onArchive = {});

// ask_user_question. Without an asker it tells the model to decide by itself.
std::shared_ptr<assistant::Tool> NewAskUserQuestionTool(std::shared_ptr<Asker> asker);

// enter_plan_mode and exit_plan_mode.
struct PlanModeOptions {
    std::shared_ptr<assistant::Policy> Policy{};
    std::shared_ptr<PlanApprover> Approver{};                // none: plan mode can't be left
    assistant::Mode RestoreMode = assistant::Mode::Default;  // in which an approved plan is carried out
    std::function<void(assistant::Mode)> OnModeChange{};
};
std::shared_ptr<assistant::Tool> NewEnterPlanModeTool(PlanModeOptions options);
std::shared_ptr<assistant::Tool> NewExitPlanModeTool(PlanModeOptions options);

// tool_search, over the tools and groups of the agent that calls it, to which it offers what it finds. Outside
// a run, over those that `registry` has now.
std::shared_ptr<assistant::Tool> NewToolSearchTool(assistant::Registry registry);

// structured_output, whose parameters are the JSON schema. `result` may be null; read it when the run is over.
struct StructuredResult {
    std::string Raw;  // the latest answer that fitted, as JSON
    bool Set = false;
};
std::shared_ptr<assistant::Tool> NewStructuredOutputTool(std::string_view outputSchema,
                                                         std::shared_ptr<StructuredResult> result);

}  // namespace tools
