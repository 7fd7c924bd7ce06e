/*
 * Carries one watched agent run from the page's start message to the last stored note. Run fixes
 * the order: prepare loads the agent and records the person's message, sendReady tells the page,
 * askConsent may widen what the agent can use, open builds the session with its tools, and
 * converse runs the turn. The page serves as asker, approver and viewer, while callbacks given to
 * the agent, the tools and the holds lead back to plan, controls and page. serversTold keeps the
 * server list the page was last sent, so that open can see whether it is out of date.
 */
#include "desktop/ui/agent/window_run.h"

#include "assistant/run/prompt_blocked.h"
#include "base/log.h"
#include "base/text.h"
#include "desktop/ui/automations/automations.h"
#include "desktop/ui/computer/computer_tools.h"
#include "desktop/ui/computer/holds.h"
#include "desktop/ui/runs/sleep.h"
#include "internal/browser/browser.h"
#include "mcp/manager.h"

namespace ui {
namespace {

using assistant::Mode;

constexpr std::chrono::seconds serverPatience{3};

constexpr Mode offeredModes[] = {Mode::Default, Mode::Plan, Mode::AcceptEdits, Mode::BypassPermissions,
                                 Mode::DontAsk};

// Two of these lists are compared as JSON in open, so a field added here also decides whether the
// page is told again.
std::vector<ServerView> serverViewsOf(const mcp::Manager& manager) {
    std::vector<ServerView> views;
    for (const auto& server : manager.Servers())
        views.push_back({
            .Name = server->Config.Name,
            .State = std::string(String(server->State)),
            .Transport = std::string(server->Config.Kind()),
            .Scope = std::string(String(server->Config.Scope)),
            .Tools = std::ssize(server->Tools),
            .Error = server->Err ? server->Err->Text() : "",
        });
    return views;
}

AgentChatServerMsg serversMessage(const mcp::Manager& manager, const std::string& workspace) {
    return {.Type = "servers", .Workspace = workspace, .Servers = serverViewsOf(manager)};
}

// A bool is passed on as it is, anything else as the text of an effort: true stays true, "high"
// stays "high", and blank text gives a default ThinkValue. Only the test for blank trims; the text
// itself goes on untrimmed.
sdk::ThinkValue thinkOf(const json::Value& sent) {
    if (sent.is_bool()) return sent.get_bool();
    const auto effort = json::Text(&sent);
    return text::Trim(effort).empty() ? sdk::ThinkValue() : std::string(effort);
}

void show(const std::shared_ptr<AgentChatConn>& page, const assistant::Event& event) {
    // The files of a "view" count from where the agent is now, which may be a worktree.
    if (event.Type == assistant::event::ToolStarted && event.ToolName == "view")
        page->SetWorkspace(event.WorkingDir);
    if (event.Messages.empty()) return page->TellEvent(event);
    // The event is const, so the messages are cleared in a copy; an event without messages is
    // spared that copy.
    auto told = event;
    told.Messages.clear();  // megabytes that the page has no use for
    page->TellEvent(told);
}

std::shared_ptr<assistant::EventSink> tellingTo(std::shared_ptr<AgentChatConn> page) {
    return std::make_shared<assistant::EventSinkFunc>(
        [page = std::move(page)](const assistant::Event& event) -> base::Result<> {
            page->TellEvent(event);
            return {};
        });
}

RunSetup setupOf(const AgentChatClientMsg& start, const std::string& workspace,
                 const std::shared_ptr<AgentChatConn>& page, const std::shared_ptr<ToolServers>& servers,
                 assistant::Consent agreed) {
    return {
        .ChatID = start.ChatID,
        .Model = start.Model,
        .Workspace = workspace,
        .Mode = start.Mode,
        .SessionID = start.SessionID,
        .Request = start.Prompt,
        .Agreed = std::move(agreed),
        .Vision = start.Vision,
        .Asker = page,
        .Servers = servers,
        .ServerPatience = serverPatience,
        .Watcher = {.OnEvent = std::bind_front(show, page),
                    .OnUsage =
                        [page](const auto& usage) { page->Tell({.Type = "task_usage", .Usage = usage}); }},
    };
}

}  // namespace

// Members are set in the order of the header, not of this list: kept has to come before agent,
// whose setup takes kept.Servers. start and workspace stay references, so the caller's objects
// must last for the whole run. Consent given earlier goes in here; what is still waiting is left
// to askConsent.
WindowRun::WindowRun(AgentChat& room, base::Context& ctx, std::shared_ptr<AgentChatConn> page,
                     RunControls& controls, const AgentChatClientMsg& start, const std::string& workspace)
    : room(room),
      ctx(ctx),
      page(page),
      controls(controls),
      start(start),
      workspace(workspace),
      kept(room.Kept.Take(start.ChatID, workspace, tellingTo(page))),
      agent(room.Services, ctx,
            setupOf(start, workspace, page, kept.Servers, room.Consent.AgreedIn(start.ChatID, workspace))) {}

// When sendReady fails, the run ends before consent is asked or a session opened, but prepare has
// by then recorded a new message in the chat's history.
base::Result<> WindowRun::Run() {
    prepare();
    TRY(sendReady());
    agent.TellLoss();  // of the prompt: the person may stop the run, and the socket, before its first event
    const auto awake = AcquireSleepInhibitor("agent run in progress");
    askConsent();
    open();
    const auto attached = controls.Attach(*agent.Session());
    auto yielding = yieldToPerson();
    converse();

    // Released before the last takeNotes, because the hold can add notes through AddNote: one that
    // came after that call would be left unstored.
    yielding.Release();
    takeNotes();  // too late for the model, but the person has said them
    plan->Interrupt();
    agent.CloseHistory();
    return {};
}

void WindowRun::prepare() {
    auto& store = room.Services.Store;
    controls.Attach(agent.Policy());
    serverChanges = room.ServerChanges.Subscribe();  // before the servers are read, so that no change is missed
    agent.Load();

    request = RequestOf(start, workspace, skills());
    // Diagnostics go out with the ready message, so this has to come before sendReady.
    if (request.Unavailable) agent.Diagnostics.push_back(request.Unavailable->Text());

    auto& history = agent.History();
    // Read before RecordUser below: converse gives the new message to the model as NewMessages,
    // and it would be there twice if stored held it too.
    auto before = agent.LoadConversation();
    stored = std::move(before.Messages);
    const auto turn = start.Resume ? TurnKind::Resumed : TurnKind::New;
    plan.emplace(store, start.ChatID, history, *page,
                 RunPlan(store, start.ChatID, history, std::move(before.Shelved), turn));
    if (!start.Resume) said = history.RecordUser(WordsToStore(start), PicturesOf(start));
    SaveChatWorkspace(store, start.ChatID, workspace);
    controls.AllowPausing();
}

base::Result<> WindowRun::sendReady() {
    AgentChatServerMsg ready{
        .Type = "ready",
        .Message = said,
        .Mode = std::string(String(agent.Policy()->Mode())),
        .Workspace = workspace,
        .Diagnostics = agent.Diagnostics,
        .Servers = serverViewsOf(*agent.Servers()),
    };
    serversTold = json::Write(ready.Servers);
    for (const auto mode : offeredModes) ready.Modes.emplace_back(String(mode));
    return page->Send(ready);
}

void WindowRun::askConsent() {
    const auto answer = room.Consent.Ask(ctx, *page, {start.ChatID, workspace, agent.Waiting()});
    if (answer.Agreed.empty()) return;
    if (answer.NotRecorded)
        page->TellEvent({.Type = assistant::event::Error,
                         .Error = "Your consent holds for this run only: " + answer.NotRecorded->Text()});

    // The policy may be another object after Agree, so the old one is held for comparing modes and
    // the controls are attached again. Left on the old one, they would act on a policy that the
    // agent no longer uses.
    const auto before = agent.Policy();
    agent.Agree(answer.Agreed);
    controls.Attach(agent.Policy());
    const auto servers = serversMessage(*agent.Servers(), workspace);
    serversTold = json::Write(servers.Servers);
    page->Tell(servers);
    if (const auto mode = agent.Policy()->Mode(); mode != before->Mode()) page->Tell(ModeMessage(mode));
}

void WindowRun::open() {
    // Weakly: the chat's screen controller keeps this long after the run.
    const auto emit = [weak = std::weak_ptr(page)](const assistant::Event& event) {
        if (const auto open = weak.lock()) open->TellEvent(event);
    };
    const WatchedRun watched{start.ChatID, start.Model, start.Vision, emit, agent.ToolRebuilder()};
    // toolOptions runs once, when this lambda is made, and each call starts from a copy of its
    // result. Rebuilt tools therefore share one SharedTasks list, and what Offer adds to one copy
    // doesn't pile up in the next.
    const auto tools = [this, watched, own = toolOptions()] {
        auto options = own;
        room.Computer.Offer(ctx, watched, options);
        return options;
    };
    agent.Open({.Session = sessionOptions(), .Tools = tools});
    // The servers are held weakly, so a late call does nothing once they are gone. The workspace
    // is copied, as the member is only a reference.
    const auto tellServers = [page = page, weak = std::weak_ptr(agent.Servers()), workspace = workspace] {
        if (const auto servers = weak.lock()) page->Tell(serversMessage(*servers, workspace));
    };
    agent.FollowServers(serverChanges, tellServers);
    // Catches a change between the last list told and FollowServers. A server told with 0 tools
    // that now has 5 makes the two texts differ, and the list goes out once more.
    if (json::Write(serverViewsOf(*agent.Servers())) != serversTold) tellServers();
}

assistant::SessionOptions WindowRun::sessionOptions() {
    return {
        .ApprovalPrompter = page,
        .ApprovalState = kept.Approvals,
        .Tasks = kept.Tasks,
        .Seen = kept.Seen,
        .MessageSource = [this] { return takeNotes(); },
        .OutstandingWork = [this] { return plan->OutstandingWork(); },
        .CurrentStep = [this] { return plan->CurrentStep(); },
    };
}

tools::RegistryOptions WindowRun::toolOptions() {
    tools::RegistryOptions options;
    options.TodoList = plan->List;
    // Bound to the address of the object inside plan, so prepare must have filled plan, and it
    // must not be replaced while the tools exist.
    options.OnPlanChange = std::bind_front(&PinnedPlan::Changed, &*plan);
    options.OnPlanArchive = std::bind_front(&PinnedPlan::Archived, &*plan);
    options.Asker = page;
    options.Viewer = page;
    options.PlanApprover = page;
    options.OnModeChange = [page = page](Mode mode) { page->Tell(ModeMessage(mode)); };
    options.SharedTasks = std::make_shared<tools::SharedTaskList>();
    options.Shells = kept.Shells;
    // The mode is read from the policy at each call, so it is the mode of that moment. The policy
    // is the one left by askConsent, since open runs after it.
    if (!start.ChatID.empty())
        options.CronStore = room.Automations.CronStoreFor(
            {start.ChatID, start.Model, workspace, [policy = agent.Policy()] { return policy->Mode(); }});
    options.OpenBrowser = [](const std::string& url) { return browser::Open(url); };
    return options;
}

// A holding with HeldBy filled pauses the run; one with HeldBy empty lets it go on. The callbacks
// use this object and its controls, so the hold must not outlive them.
base::Hold WindowRun::yieldToPerson() {
    const auto changed = [this](const Holding& holding) {
        const bool held = !holding.HeldBy.empty();
        controls.SetPaused(held);
        page->Tell({.Type = "paused",
                    .Paused = held,
                    .HeldBy = holding.HeldBy,
                    .ResumeAfterIdle = holding.ResumeAfterIdle.count()});
    };
    return room.Holds.Attach(start.ChatID, {changed, std::bind_front(&RunControls::AddNote, &controls)});
}

void WindowRun::converse() {
    base::log::Info("agent chat started", {{"model", start.Model},
                                           {"workspace", workspace},
                                           {"mode", String(agent.Policy()->Mode())},
                                           {"think", json::Write(start.Think)}});
    auto text = request.Prompt;
    if (!start.Resume) {
        // A note is added only when no skill is to be loaded first. WithSavedPlan reads stored, so
        // it has to run before stored is moved into the turn below.
        if (request.SkillName.empty()) text = WithSkillNote(skills(), start.Prompt, std::move(text));
        text = WithSavedPlan(std::move(text), plan->Saved, stored);
    }
    assistant::RunOptions turn{
        .Messages = std::move(stored),
        .NewMessages = NewMessagesFor(std::move(text), start),
        .Think = thinkOf(start.Think),
        .SkillName = request.SkillName,
    };
    const auto outcome = agent.Run(std::move(turn), {.Closing = room.Guide.Effective()});
    if (!outcome.Error) return;
    base::log::Info("agent chat ended with an error", {{"error", *outcome.Error}});
    // Any other error is only logged here. For a blocked prompt, the page gets a ready message
    // with the error if its message was taken back, otherwise an error event.
    if (!outcome.Error->Is(assistant::ErrPromptBlocked)) return;
    // Left in the chat, it would reach the model with the next message.
    if (!start.Resume && agent.History().TakeBack(said))
        page->Tell({.Type = "ready", .Error = outcome.Error->Text()});  // as of any run that could not start
    else
        page->TellEvent({.Type = assistant::event::Error, .Error = outcome.Error->Text()});
}

// Serves the agent through MessageSource, and the end of Run, which drops the result. Each note is
// recorded first, since the page is told the number it got in the store.
std::vector<std::string> WindowRun::takeNotes() {
    auto notes = controls.TakeNotes();
    for (const auto& note : notes)
        page->Tell({.Type = "stored", .Message = agent.History().RecordUser(note), .Text = note});
    return notes;
}

AgentChatServerMsg ModeMessage(Mode mode) { return {.Type = "mode", .Mode = std::string(String(mode))}; }

}  // namespace ui
