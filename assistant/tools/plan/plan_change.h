// What a call of todo_write asks for. Models say it in several ways, older ones among them.
#pragma once
#include <string>
#include <vector>

#include "assistant/tool.h"
#include "assistant/tools/plan/todo_list.h"

namespace tools {

std::vector<std::string> PlanActionNames();  // in the order of PlanAction

struct PlanChange {
    PlanAction Action;
    std::vector<TodoItem> Items;
};
// Whether the steps suit the action is left to the TodoList.
base::Result<PlanChange> ParsePlanChange(const assistant::Arguments& arguments);

}  // namespace tools
