// The plan under the chat while a run works on it: each change is saved and shown.
#pragma once
#include <atomic>
#include <memory>
#include <string>
#include <vector>

#include "assistant/run/session.h"
#include "desktop/ui/agent/connection.h"
#include "desktop/ui/runs/turn_notes.h"

namespace ui {

// Only the run's own tools use it: an agent that may outlive the run has no todo_write. Safe to use from
// several threads.
class PinnedPlan {
public:
    PinnedPlan(store::Store& store, std::string chatID, AgentHistory& history, AgentChatConn& page,
               StartingPlan start)
        : List(std::move(start.List)),
          Saved(std::move(start.Saved)),
          store(store),
          chatID(std::move(chatID)),
          history(history),
          page(page) {}

    void Changed(const std::vector<tools::TodoItem>& todos);
    void Archived(const std::vector<tools::TodoItem>& todos);

    // None until this run has written to it: the model is not pressed to finish a plan that the person has
    // left.
    std::vector<std::string> OutstandingWork() const;
    assistant::PlanStep CurrentStep() const;

    void Interrupt();  // at the end of the run

    const std::shared_ptr<tools::TodoList> List;
    const Plan Saved;  // as the run found it

private:
    store::Store& store;
    const std::string chatID;
    AgentHistory& history;
    AgentChatConn& page;
    std::atomic<bool> written = false;
};

}  // namespace ui
