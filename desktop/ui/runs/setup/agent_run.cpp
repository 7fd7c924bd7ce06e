#include "desktop/ui/runs/setup/agent_run.h"

#include <fmt/format.h>

#include <algorithm>

#include "assistant/lsp/manager.h"
#include "assistant/run/checkpoints.h"
#include "assistant/run/missing_tool.h"
#include "assistant/run/seen_files.h"
#include "assistant/tools/protocol/consent.h"
#include "assistant/tools/shell/named_paths.h"
#include "base/files/files.h"
#include "base/log.h"
#include "base/text.h"
#include "desktop/ui/runs/setup/bridge.h"
#include "desktop/ui/runs/setup/classifier.h"
#include "desktop/ui/runs/setup/local_model.h"
#include "desktop/ui/runs/setup/worktrees.h"
#include "desktop/ui/runs/stops.h"

namespace ui {

// Builds the session's tools, one build at a time: the last to begin is the one that stays. Shared, since the
// servers may tell of a change when the run has gone.
class AgentRun::toolBuilder {
public:
    using Build = std::function<std::shared_ptr<const assistant::Registry>()>;

    // Null: there is nothing to build any more. Waits for a build that is going on.
    void Use(Build how) {
        std::lock_guard lock(mutex);
        build = std::move(how);
    }

    void Rebuild() {
        std::lock_guard lock(mutex);
        if (build) latest = build();
    }

    std::shared_ptr<const assistant::Registry> Latest() {
        std::lock_guard lock(mutex);
        return latest.lock();
    }

private:
    // Guarded by mutex.
    std::mutex mutex;
    Build build;
    std::weak_ptr<const assistant::Registry> latest;  // the session's
};

namespace {

std::set<std::string> alwaysAdvertised(const mcp::Manager& servers) {
    std::set<std::string> names;
    for (const auto& server : servers.Servers())
        if (server->Config.Advertise) names.insert(server->Config.Name);
    return names;
}

// Rules that forbid nothing, though somebody relies on them. What is near no tool may be one that a server
// brings.
std::vector<base::Error> misspeltRules(const assistant::Policy& policy) {
    const auto known = tools::Default().Names();
    std::vector<base::Error> found;
    for (const auto& rule : policy.Rules()) {
        const auto meant = assistant::NearestTool(rule.Tool, known);
        if (rule.Behavior == assistant::Behavior::Allow || meant.empty() || text::EqualFold(rule.Tool, meant))
            continue;
        found.emplace_back(fmt::format("the {} rule {} has no effect: there is no such tool. Use {}.",
                                       String(rule.Behavior), text::Quote(rule.String()), meant));
    }
    return found;
}

ChatPlace placeOf(const assistant::Session& session) {
    const auto at = session.Place();
    return {at.WorkingDir, files::IsSame(at.Shell(), at.WorkingDir) ? "" : at.Shell()};
}

}  // namespace

AgentRun::AgentRun(RunServices& services, base::Context& ctx, RunSetup given)
    : services(services),
      ctx(ctx),
      setup(std::move(given)),
      client(AgentChatClient()),
      events(
          std::make_shared<RunEvents>(services.Store, setup.ChatID, setup.Model, setup.Request, setup.Watcher)),
      servers(setup.Servers
                  ? setup.Servers
                  : std::make_shared<ToolServers>(services.SignIns, services.ServerManifest, setup.Workspace)),
      languages(std::make_shared<lsp::Manager>(setup.Workspace)),
      builder(std::make_shared<toolBuilder>()),
      answering(servers->Answer(WireMCPBridge(setup.Workspace, setup.Model, client, setup.Asker))),
      rebuilding(servers->OnChange(ToolRebuilder())) {
    loadPolicy();
}

AgentRun::~AgentRun() {
    following.Cancel();
    builder->Use(nullptr);
    CloseHistory();
    if (session) {
        session->Resume();
        base::Context afterwards;  // they run after a cancel too
        hooks->Run(afterwards, assistant::hook_event::SessionEnd, {.CWD = setup.Workspace});
    }
    languages->Close();
}

void AgentRun::Load() {
    connectServers();
    loadHooks();
    loadSkills();
    if (!Servers()->Servers().empty())
        base::log::Info("mcp integrations ready",
                        {{"workspace", setup.Workspace}, {"summary", Servers()->Summary()}});
}

void AgentRun::Agree(const std::vector<assistant::FolderEntry>& entries) {
    agreed.insert(agreed.end(), entries.begin(), entries.end());
    Diagnostics.clear();
    loadPolicy();
    connectServers();
    loadHooks();
}

Conversation AgentRun::LoadConversation() {
    return History().LoadConversation(SightOf(ctx, services, setup.Model, setup.Vision));
}

void AgentRun::Open(RunParts parts) {
    if (Skills) skills = std::make_shared<assistant::SkillCatalog>(*Skills);
    const auto [folder, shell] = SavedPlace(services.Store, setup.ChatID, setup.Workspace);
    checkpoints = assistant::NewCheckpointStore(folder, setup.ChatID);
    if (folder != setup.Workspace) policy->SetWorkspace(folder);

    auto& options = parts.Session;
    options.Client = client;
    options.EventSinks = {events};
    options.Skills = skills;
    options.Policy = policy;
    options.Hooks = hooks;
    const auto ask = assistant::NewAskModel(setup.Model, client);
    options.ShellClassifier = NewShellClassifier(ask);
    options.WorkingDir = folder;
    options.ShellDir = shell;
    options.Compactor = NewCompactor(ctx, services, setup.Model);
    options.Checkpoints = checkpoints;
    if (!options.Seen) options.Seen = std::make_shared<assistant::SeenFiles>();
    if (checkpoints) options.Seen->Recall(*checkpoints);
    session = std::make_shared<assistant::Session>(std::move(options));

    builder->Use([this, ask, own = std::move(parts.Tools), adjust = std::move(parts.AdjustTools)] {
        auto wanted = own ? own() : tools::RegistryOptions();
        wanted.Skills = skills;
        wanted.Ask = ask;
        wanted.Checkpoints = checkpoints;
        wanted.Policy = policy;
        wanted.Session = session.get();
        wanted.AgentsDir = setup.Workspace;
        wanted.MCP = Servers();
        wanted.AlwaysAdvertise = alwaysAdvertised(*Servers());
        wanted.LSP = languages;
        wanted.Reveal = true;
        const auto registry = std::make_shared<assistant::Registry>(tools::Default(wanted));
        if (adjust) adjust(*registry);
        session->SetTools(registry);
        return registry;
    });
    builder->Rebuild();
}

std::function<void()> AgentRun::ToolRebuilder() const {
    return [builder = builder] { builder->Rebuild(); };
}

void AgentRun::FollowServers(ChangeHub::Signal signal, std::function<void()> changed) {
    watchingServers = servers->OnChange(std::move(changed));
    follower = std::jthread([this, signal = std::move(signal)] {
        while (signal->Pop(following) && !following.Cancelled())
            servers->Connect(following, loadServers(following).Servers, setup.ServerPatience);
    });
}

assistant::RunOutcome AgentRun::Run(assistant::RunOptions turn, assistant::PromptOptions prompt) {
    const auto stored = turn.Messages;
    auto conversation = turn.Messages;
    conversation.insert(conversation.end(), turn.NewMessages.begin(), turn.NewMessages.end());
    const auto registry = builder->Latest();
    const auto before = placeOf(*session);
    const auto& folder = before.Folder;

    prompt.Model = setup.Model;
    prompt.WorkingDir = folder;
    prompt.Tools = registry.get();
    prompt.ToolGroups = session->SelectToolGroups(std::exchange(conversation, {}));
    prompt.Skills = skills.get();
    prompt.Extra = tools::MCPInstructionsContext(Servers().get());
    prompt.Mode = policy->Mode();
    prompt.IncludeGitStatus = true;
    prompt.IncludeFolderListing = true;
    prompt.MicroCompaction = true;
    auto built = assistant::BuildPrompt(ctx, prompt);

    turn.ChatID = setup.ChatID;
    turn.Model = setup.Model;
    turn.SystemPrompt = std::move(built.System);
    std::string shell;  // what was said of it may have gone with a turn that the person took back
    if (!before.Shell.empty())
        shell = "The shell is in " + before.Shell +
                ", where an earlier command left it; the next command starts there.";
    turn.ContextNow = assistant::JoinSections({built.ContextFor(stored), shell});
    turn.Context = std::move(built.Context);
    turn.OnSaid = [this](const std::string& message) { History().RecordSent(message); };
    turn.OnRemark = [this](const std::string& remark) { History().RecordRemark(remark); };
    turn.ToolGroups = prompt.ToolGroups;
    auto outcome = session->Run(ctx, std::move(turn));
    if (const auto now = placeOf(*session); now != before)
        SavePlace(services.Store, setup.ChatID, setup.Workspace, now);
    return outcome;
}

void AgentRun::CloseHistory() {
    if (const auto cause = ctx.Cause()) History().RecordStop(cause->Is(ErrStopped) ? "" : CutOff);
    events->Close();
}

void AgentRun::loadPolicy() {
    const auto loaded = assistant::LoadPolicy(setup.Workspace, consent());
    note(loaded.Errors);
    policy = loaded.Value;
    note(misspeltRules(*policy));
    if (!setup.Mode.empty()) policy->SetMode(assistant::ParseMode(text::Trim(setup.Mode)));
}

void AgentRun::connectServers() {
    const auto config = loadServers(ctx);
    note(config.Diagnostics);
    waiting = assistant::WaitingForConsent(setup.Workspace, consent());
    for (const auto& server : config.NeedsApproval) waiting.push_back(tools::EntryOf(server));
    for (const auto& server : config.Servers) {
        std::vector<std::string> words{text::ShellQuote(server.Command)};
        for (const auto& argument : server.Args) words.push_back(text::ShellQuote(argument));
        if (!server.Command.empty())
            policy->ProtectStarted(tools::FilesBehind(text::Join(words, " "), setup.Workspace));
    }
    servers->Connect(ctx, config.Servers, setup.ServerPatience);
}

void AgentRun::loadHooks() {
    auto loaded = assistant::LoadHooks(setup.Workspace, consent());
    note(loaded.Errors);
    for (const auto& hook : loaded.NeedApproval)
        Diagnostics.push_back(
            fmt::format("a {} hook for {} is defined by this project and was not run; approve it to enable: {}",
                        String(hook.Source), hook.Event, hook.Command));
    for (const auto& hook : loaded.Hooks)
        policy->ProtectStarted(tools::FilesBehind(hook.Command, setup.Workspace));
    hooks = std::make_shared<assistant::HookRunner>(std::move(loaded.Hooks), setup.Workspace, setup.SessionID);
}

void AgentRun::loadSkills() {
    Skills = services.LoadSkills(ctx, setup.Workspace);
    if (!Skills) note({Skills.error().Wrap("load skills")});  // a single odd one is told on the Skills page
}

// Read each time: the person may approve a server in the settings while the run goes on.
assistant::Consent AgentRun::consent() const {
    auto given = assistant::LoadConsent(setup.Workspace);
    given.Add(setup.Agreed);
    given.Add(agreed);
    return given;
}

mcp::Config AgentRun::loadServers(base::Context& ctx) const {
    auto account = services.AccountServers ? services.AccountServers(ctx) : std::vector<mcp::ServerConfig>();
    auto config = tools::LoadServers(setup.Workspace, consent(), std::move(account));
    if (!setup.Connectors) return config;
    const auto unchosen = [&](const auto& server) {
        return std::ranges::count(*setup.Connectors, server.Name) == 0;
    };
    std::erase_if(config.Servers, unchosen);
    std::erase_if(config.NeedsApproval, unchosen);
    return config;
}

void AgentRun::note(const std::vector<base::Error>& errors) {
    for (const auto& error : errors)  // a broken settings file fails for the rules and again for the hooks
        if (std::ranges::count(Diagnostics, error.Text()) == 0) Diagnostics.push_back(error.Text());
}

Sight SightOf(base::Context& ctx, const RunServices& services, const std::string& model,
              std::optional<bool> told) {
    const bool sees = services.AcceptsImages ? services.AcceptsImages(ctx, model, told) : told.value_or(true);
    return sees ? Sight::Sees : Sight::Blind;
}

std::shared_ptr<assistant::Compactor> NewCompactor(base::Context& ctx, const RunServices& services,
                                                   const std::string& model) {
    const assistant::CompactionOptions options{
        .ContextWindowTokens = services.ContextLength ? services.ContextLength(ctx, model) : 0,
        .Observed = services.Observed,
    };
    return std::make_shared<assistant::SimpleCompactor>(AgentChatClient(), options);
}

}  // namespace ui
