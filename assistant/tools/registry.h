// The agent's tools. Begin with Default; a new tool is one line in registry.cpp.
#pragma once
#include <memory>

#include "assistant/registry.h"
#include "assistant/tools/browser/options.h"
#include "assistant/tools/plan/plan.h"
#include "assistant/tools/protocol/tools.h"
#include "assistant/tools/screen/options.h"
#include "assistant/tools/team/team.h"

namespace assistant {
class CheckpointStore;
class SkillCatalog;
}  // namespace assistant

namespace lsp {
class Manager;
}

namespace tools {

class BackgroundShells;
class CronStore;
class Viewer;

// What the host has to offer. A tool exists exactly when what it needs is given.
struct RegistryOptions {
    std::shared_ptr<const assistant::SkillCatalog> Skills;
    assistant::AskModel Ask = assistant::AskNobody;

    std::shared_ptr<assistant::CheckpointStore> Checkpoints;

    BrowserOptions Browser;
    std::optional<ScreenCaptureOptions> Screen;
    std::shared_ptr<PermissionAsker> Permissions;

    std::shared_ptr<tools::TodoList> TodoList;
    PlanListener OnPlanChange, OnPlanArchive;
    std::shared_ptr<tools::Asker> Asker;
    std::shared_ptr<tools::Viewer> Viewer;

    // For plan mode; the other three may be missing.
    std::shared_ptr<assistant::Policy> Policy;
    std::shared_ptr<tools::PlanApprover> PlanApprover;
    assistant::Mode RestoreMode = assistant::Mode::Default;
    std::function<void(assistant::Mode)> OnModeChange;

    std::string OutputSchema;  // JSON
    std::shared_ptr<tools::StructuredResult> StructuredResult;

    // For sub-agents and, when it has a TaskManager, for background tasks and teams. It gets the registry
    // afterwards, with SetTools.
    assistant::Session* Session = nullptr;
    std::shared_ptr<SharedTaskList> SharedTasks;
    AgentList Agents;
    std::string AgentsDir;  // the workspace whose agents are loaded when none are given
    assistant::ModelOptions AgentOptions;
    sdk::ThinkValue AgentThink;

    std::shared_ptr<tools::CronStore> CronStore;

    MCPManager MCP;
    std::set<std::string> AlwaysAdvertise;  // servers whose tools are in every prompt
    std::function<base::Result<>(const std::string& url)> OpenBrowser;  // for signing in to one

    bool Reveal = false;  // the tools run in a Session, where the model can search for those held back

    std::shared_ptr<BackgroundShells> Shells;
    std::shared_ptr<lsp::Manager> LSP;

    bool NoFiles = false;
    bool NoShell = false;
    bool NoWeb = false;
};

assistant::Registry Default(const RegistryOptions& options = {});

}  // namespace tools
