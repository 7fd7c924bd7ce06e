// The rooms of the server, each with what it is given. A room is a folder with a class whose handlers stand in
// routes.cpp; it never sees the Server or this list.
#pragma once
#include <vector>

#include "assistant/browser/host.h"
#include "assistant/saved_outputs.h"
#include "assistant/screen/computer.h"
#include "assistant/tools/browser/browsing.h"
#include "base/threads.h"
#include "desktop/store/store.h"
#include "desktop/ui/account/account.h"
#include "desktop/ui/account/cloud_usage.h"
#include "desktop/ui/account/sign_out.h"
#include "desktop/ui/account/status_board.h"
#include "desktop/ui/account/workspaces.h"
#include "desktop/ui/agent/agent_chat.h"
#include "desktop/ui/automations/automations.h"
#include "desktop/ui/automations/schedule_routes.h"
#include "desktop/ui/background/background_work.h"
#include "desktop/ui/chats/chat_list.h"
#include "desktop/ui/chats/chats.h"
#include "desktop/ui/computer/browser_panel.h"
#include "desktop/ui/computer/computer_tools.h"
#include "desktop/ui/computer/computer_use.h"
#include "desktop/ui/computer/holds.h"
#include "desktop/ui/computer/permission_routes.h"
#include "desktop/ui/computer/uploads.h"
#include "desktop/ui/connections/connections.h"
#include "desktop/ui/connections/registry.h"
#include "desktop/ui/devices/remote_bridge.h"
#include "desktop/ui/engine/cloud_models.h"
#include "desktop/ui/engine/engine.h"
#include "desktop/ui/http/route.h"
#include "desktop/ui/page/page.h"
#include "desktop/ui/runs/registry.h"
#include "desktop/ui/runs/setup/change_hub.h"
#include "desktop/ui/runs/setup/kept_chats.h"
#include "desktop/ui/runs/setup/services.h"
#include "desktop/ui/runs/stops.h"
#include "desktop/ui/server.h"
#include "desktop/ui/settings/settings.h"
#include "desktop/ui/settings/ui_state.h"
#include "desktop/ui/skills/skills.h"
#include "desktop/ui/terminals/terminals.h"
#include "desktop/ui/updates/updates.h"
#include "desktop/ui/workspace/changed_files.h"
#include "desktop/ui/workspace/documents/documents.h"
#include "desktop/ui/workspace/previews.h"
#include "desktop/ui/workspace/sheets/sheets.h"
#include "mcp/auth/tokens.h"
#include "mcp/config/manifest.h"

namespace ui {

// Takes the server's options and not the rooms, since it is called while they are still being
// built.
browser::HostOptions BrowserOptions(const ServerOptions& server);

// A room holds only those above it, and ends before them. One below it is reached through a function.
struct Rooms {
    // Not owned: the store must outlive the rooms.
    store::Store& Store;
    // Declared before the page, the browser and the other rooms whose initializers read it:
    // members are built in the order they stand here.
    const ServerOptions Options;

    // Holds views into the archive, so the bytes behind Options.Page must live as long as this
    // does.
    const ui::Page Page{Options.Page};

    // One registry for updates, chats, the chat list, changed files, automations and the agent, so
    // that they all look at the same runs.
    RunRegistry Runs{};

    EngineProxy Engine{};
    CloudModels Models{};

    // Shared by the scopes, the permission routes and the agent, so it stands above all three.
    PersonHolds Holds{};
    browser::Host Browser{BrowserOptions(Options)};
    tools::Browsing Browsing{Browser};
    const ui::BrowserPanel BrowserPanel{Browser};
    ui::Uploads Uploads{};
    screen::Computer Computer{Options.Screen};
    ComputerScopes Scopes{Computer, Holds};
    LiveViews Views{Browser, Computer, Scopes};
    const ui::ComputerUse ComputerUse{Computer, Scopes, Views, Models};
    ui::PermissionRequests PermissionRequests{Computer.Permissions};
    PermissionRoutes Permissions{Computer, PermissionRequests, Holds, Options.Relaunch};
    const ui::ComputerTools ComputerTools{Browser, Browsing, Computer, Scopes, PermissionRequests, Models};

    // These functions keep the address of the rooms, as do those further down, so a Rooms must
    // stay where it was built. ComputerUse stands above and thus outlives them.
    RunStops Stops{{
        .Interrupt = [this](auto& id) { ComputerUse.Interrupt(id); },
        .EndScope = [this](auto& id) { ComputerUse.Stop(id); },
    }};

    ui::Updates Updates{Options.Updater, Store, Runs};
    // Settings tells Updates of changes through functions. They may run at any time in its life,
    // as Updates is built before it and ends after it.
    ui::Settings Settings{Store,
                          {
                              .AutoInstallChanged = [this](bool on) { Updates.AutoInstallChanged(on); },
                              .ChannelChanged = [this] { Updates.ChannelChanged(); },
                          }};
    ui::UIState UIState{Store.DataFile("ui-state.json")};
    RemoteBridge Devices{Store.DataFile("remote-devices.json")};

    const ui::AccountService AccountService{};
    ui::Account Account{AccountService, Store};
    ui::StatusBoard StatusBoard{AccountService};
    ui::CloudWorkspaces CloudWorkspaces{AccountService, Store, Settings};
    const ui::CloudUsage CloudUsage{AccountService};
    ui::AccountServers AccountServers{AccountService};
    cloudskills::Library CloudSkills{};
    // Signing out also reaches the cloud skills and the account's servers, through functions that
    // make them forget; both stand above and are still there when this ends.
    ui::SignOut SignOut{Store, Settings, Stops, [this] { return CloudSkills.Forget(); },
                        [this] { return AccountServers.Forget(); }};

    // The browser stands above and is bound by its address at once. Kept stands below, so the
    // lambda looks it up only when called: Chats must not call it while it is being built or
    // destroyed, when Kept does not exist.
    ui::Chats Chats{Store, Runs, std::bind_front(&browser::Host::Adopt, &Browser),
                    [this](auto& id, base::Time since) { Kept.ForgetSince(id, since); }};
    // Automations, Agent and Kept are built after the list and end before it, so its functions may
    // be called only while all of them exist.
    ui::ChatList ChatList{
        Store,
        Runs,
        {
            .NewestRunChats = [this] { return Automations.NewestRunChats(); },
            .RunChats = [this] { return Automations.RunChats(); },
            .NextRunByChat = [this] { return Automations.NextRunByChat(); },
            .WaitingChats = [this] { return Agent.Cards->ChatIDs(); },
            .EndWithChat =
                [this](auto& id) {
                    // Each part that keeps something under the chat's id is told in turn, the
                    // schedules first. A failure to remove the folder is ignored and does not
                    // reach the caller.
                    Automations.Scheduler.DeleteForChat(id);
                    Kept.End(id);
                    Browser.Forget(id);
                    (void)files::RemoveAll(assistant::SavedOutputsFolder(id));  // temporary files
                },
        }};

    const ui::ChangedFiles ChangedFiles{Store, Runs};
    ui::Documents Documents{Store.DataFile("cache/conversions")};
    ui::Previews Previews{};
    ui::Sheets Sheets{};
    ui::Terminals Terminals{Options.Dev};
    const ui::Skills Skills{CloudSkills};

    mcp::Tokens SignIns{};
    mcp::ManifestSource ServerManifest{};
    ChangeHub ServerChanges{};
    ui::Connections Connections{AccountServers, SignIns, ServerManifest};
    const ui::ServerRegistry ServerRegistry{ServerManifest};

    // Binds straight to the addresses of Skills, AccountServers and Models, which all stand above.
    // It is itself handed to Automations, Schedules and Agent, and so must come before them.
    RunServices Services{
        .Store = Store,
        .SignIns = SignIns,
        .ServerManifest = ServerManifest,
        .LoadSkills = std::bind_front(&ui::Skills::LoadSkillCatalog, &Skills),
        .CachedSkills = std::bind_front(&ui::Skills::CachedSkillCatalog, &Skills),
        .AccountServers = std::bind_front(&ui::AccountServers::Current, &AccountServers),
        .ContextLength = std::bind_front(&CloudModels::ServerlessContextLength, &Models),
        .AcceptsImages = std::bind_front(&CloudModels::ModelAcceptsImages, &Models),
    };
    // Gets the update check too, as a run that the scheduler starts does not come through the gate
    // for requests.
    ui::Automations Automations{{Services, Runs, Stops, Options.UpdateRequired}};
    ScheduleRoutes Schedules{Automations, Services};
    KeptChats Kept{SignIns, ServerManifest, ServerChanges};
    const ui::BackgroundWork BackgroundWork{Kept};
    AgentChat Agent{Services, Runs, Stops, Kept, ServerChanges, Automations, Holds, ComputerTools};

    // Stands last and so ends first, before the rooms that its threads may be using.
    base::Threads Cleaning{};  // what is tidied once, after the start
};

std::vector<Route> Routes(Rooms& rooms);

}  // namespace ui
