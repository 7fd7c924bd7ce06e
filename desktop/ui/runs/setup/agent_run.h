// One run of the agent, for the window or unattended. Begin here; there is no socket in it.
//
//   AgentRun run(services, ctx, {.ChatID = id, .Model = model, .Workspace = folder, .Request = prompt});
//   run.Load();
//   auto before = run.LoadConversation();
//   run.History().RecordUser(prompt);
//   run.Open({.Session = {.ApprovalPrompter = nobody, .Unattended = true}});
//   auto outcome = run.Run({.Messages = before.Messages, .NewMessages = {{"user", prompt}}},
//                          {.Closing = words});
//
// Whoever runs it also registers it: see runs/registry.h.
#pragma once
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <thread>
#include <vector>

#include "assistant/prompt/system_prompt.h"
#include "assistant/run/session.h"
#include "assistant/tools/registry.h"
#include "desktop/ui/runs/setup/change_hub.h"
#include "desktop/ui/runs/setup/run_events.h"
#include "desktop/ui/runs/setup/services.h"
#include "desktop/ui/runs/setup/tool_servers.h"

namespace mcp {
struct Config;
}

namespace ui {

struct RunSetup {
    std::string ChatID;  // blank: nothing is stored
    std::string Model;
    std::string Workspace;         // a folder that exists
    std::string Mode;              // empty: as the settings say
    std::string SessionID;         // for the hooks
    std::string Request;           // the person's words, as typed
    assistant::Consent Agreed{};   // to what the folder asks, besides what is recorded
    std::optional<bool> Vision{};  // whether the model takes pictures; none: find out
    // The names of the only tool servers to connect; none: all.
    std::optional<std::vector<std::string>> Connectors;
    std::shared_ptr<tools::Asker> Asker;   // for those servers' questions; may be null
    std::shared_ptr<ToolServers> Servers;  // the chat's; null: the run has its own
    // How long they are waited for. What comes later is offered from then on.
    base::Context::Clock::duration ServerPatience = base::Context::Clock::duration::max();
    RunWatcher Watcher;
};

// What a kind of run has beyond that which AgentRun gives to every one.
struct RunParts {
    assistant::SessionOptions Session;
    // These two are called each time the tools are built, on any thread. Each may be missing.
    std::function<tools::RegistryOptions()> Tools;
    std::function<void(assistant::Registry&)> AdjustTools;
};

// Belongs to one thread. `services` and `ctx` must outlive it.
class AgentRun {
public:
    AgentRun(RunServices& services, base::Context& ctx, RunSetup setup);  // loads the policy
    ~AgentRun();                                                          // runs the SessionEnd hooks

    // Connects the tool servers, and loads hooks and skills. What waits for consent is left out.
    void Load();
    const std::vector<assistant::FolderEntry>& Waiting() const { return waiting; }
    // For this run, before Open: Policy() is a new one, and servers and hooks are loaded again.
    void Agree(const std::vector<assistant::FolderEntry>& entries);

    Conversation LoadConversation();  // with the pictures that the model can see

    void Open(RunParts parts);  // makes the session and its tools
    // From now on, connects anew at each signal, and calls `changed` when the servers or their tools have
    // changed: on any thread, and perhaps once more when the run has gone.
    void FollowServers(ChangeHub::Signal signal, std::function<void()> changed);
    std::function<void()> ToolRebuilder() const;  // for any thread; does nothing once the run has gone

    // Both records are filled in with what is known here: the model, the folder, the tools, the prompts.
    assistant::RunOutcome Run(assistant::RunOptions turn, assistant::PromptOptions prompt);
    void CloseHistory();  // also done at its end
    void TellLoss() { events->TellLoss(); }

    const std::shared_ptr<assistant::Policy>& Policy() const { return policy; }
    const std::shared_ptr<mcp::Manager>& Servers() const { return servers->Manager; }
    AgentHistory& History() { return events->History; }
    const std::shared_ptr<assistant::Session>& Session() const { return session; }  // null before Open

    // May be changed between Load and Open.
    base::Result<assistant::SkillCatalog> Skills = assistant::ErrNoSkills;
    std::vector<std::string> Diagnostics;  // for the person; none of them stops the run

private:
    class toolBuilder;

    void loadPolicy();
    void connectServers();
    void loadHooks();
    void loadSkills();
    assistant::Consent consent() const;
    mcp::Config loadServers(base::Context& ctx) const;
    void note(const std::vector<base::Error>& errors);

    // Fixed once constructed.
    RunServices& services;
    base::Context& ctx;
    const RunSetup setup;
    const std::shared_ptr<assistant::ChatClient> client;
    const std::shared_ptr<RunEvents> events;
    const std::shared_ptr<ToolServers> servers;
    const std::shared_ptr<lsp::Manager> languages;
    const std::shared_ptr<toolBuilder> builder;

    // Fixed from Open on.
    std::vector<assistant::FolderEntry> waiting, agreed;
    std::shared_ptr<assistant::Policy> policy;
    std::shared_ptr<const assistant::HookRunner> hooks;
    std::shared_ptr<const assistant::SkillCatalog> skills;
    std::shared_ptr<assistant::CheckpointStore> checkpoints;  // null: of no folder
    std::shared_ptr<assistant::Session> session;

    base::Hold answering, rebuilding, watchingServers;
    base::Context following{ctx};
    std::jthread follower;  // last: it uses the rest
};

Sight SightOf(base::Context& ctx, const RunServices& services, const std::string& model,
              std::optional<bool> told);
// With the context window of the model.
std::shared_ptr<assistant::Compactor> NewCompactor(base::Context& ctx, const RunServices& services,
                                                   const std::string& model);

}  // namespace ui
