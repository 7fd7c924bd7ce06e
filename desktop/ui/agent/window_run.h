// A run that the person watches: an AgentRun that shows its plan, and can ask them.
#pragma once
#include <memory>
#include <optional>
#include <string>

#include "desktop/ui/agent/agent_chat.h"
#include "desktop/ui/agent/controls.h"
#include "desktop/ui/agent/pinned_plan.h"
#include "desktop/ui/agent/request.h"
#include "desktop/ui/runs/setup/agent_run.h"
#include "desktop/ui/runs/setup/kept_chats.h"

namespace ui {

// Belongs to the socket's own thread. What it is given must outlive it.
class WindowRun {
public:
    WindowRun(AgentChat& room, base::Context& ctx, std::shared_ptr<AgentChatConn> page, RunControls& controls,
              const AgentChatClientMsg& start, const std::string& workspace);

    // Fails when the page has gone before it was ready. Everything is stored when this returns.
    base::Result<> Run();

private:
    void prepare();
    base::Result<> sendReady();
    void askConsent();
    void open();
    assistant::SessionOptions sessionOptions();
    tools::RegistryOptions toolOptions();
    base::Hold yieldToPerson();
    void converse();
    std::vector<std::string> takeNotes();
    const assistant::SkillCatalog* skills() const { return agent.Skills ? &*agent.Skills : nullptr; }

    AgentChat& room;
    base::Context& ctx;
    const std::shared_ptr<AgentChatConn> page;
    RunControls& controls;
    const AgentChatClientMsg& start;
    const std::string& workspace;

    const KeptChats::Taken kept;

    // From prepare on.
    ChangeHub::Signal serverChanges;
    Request request;
    std::int64_t said = 0;  // the number of the person's message in the store
    std::vector<sdk::Message> stored;
    std::optional<PinnedPlan> plan;
    std::string serversTold;  // before open, as JSON

    AgentRun agent;  // last: its tools use the rest
};

AgentChatServerMsg ModeMessage(assistant::Mode mode);

}  // namespace ui
