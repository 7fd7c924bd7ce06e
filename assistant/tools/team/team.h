// The tools with which the model hands work to other agents, waits for them, and shares a list of tasks with
// them. Begin here.
#pragma once
#include <functional>
#include <memory>

#include "assistant/run/subagent.h"
#include "assistant/tools/team/agents.h"
#include "assistant/tools/team/shared_task_list.h"

namespace assistant {
class Session;
class TaskManager;
}  // namespace assistant

namespace tools {

// These borrow the session or its manager, which must be there whenever they are used. No sub-agent gets them,
// so none of those that outlive the session has them.
struct Delegation {
    assistant::Session* Session = nullptr;
    AgentList Agents{};  // empty: the built-in ones
    assistant::ModelOptions Options{};
    sdk::ThinkValue Think{};
};
std::shared_ptr<assistant::Tool> NewTaskTool(Delegation delegation);
std::shared_ptr<assistant::Tool> NewTeamCreateTool(Delegation delegation);
std::shared_ptr<assistant::Tool> NewTeamDeleteTool(assistant::TaskManager& tasks);
std::shared_ptr<assistant::Tool> NewTaskOutputTool(assistant::TaskManager& tasks);
std::shared_ptr<assistant::Tool> NewTaskStopTool(assistant::TaskManager& tasks);
std::shared_ptr<assistant::Tool> NewTaskListTool(assistant::TaskManager& tasks);
std::shared_ptr<assistant::Tool> NewSendMessageTool(assistant::TaskManager& tasks);

using SleepFunction = std::function<base::Result<>(base::Context&, base::Context::Clock::duration)>;
std::shared_ptr<assistant::Tool> NewSleepTool(SleepFunction wait = &base::Context::Sleep);

// The lead and its teammates all have these.
std::shared_ptr<assistant::Tool> NewTaskAddTool(std::shared_ptr<SharedTaskList> list);
std::shared_ptr<assistant::Tool> NewTaskGetTool(std::shared_ptr<SharedTaskList> list);
std::shared_ptr<assistant::Tool> NewTaskUpdateTool(std::shared_ptr<SharedTaskList> list);

}  // namespace tools
