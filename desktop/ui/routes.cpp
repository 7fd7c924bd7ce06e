// All that the page can ask for. The guards are explained in http/route.h.
#include "desktop/ui/rooms.h"
#include "desktop/ui/runs/step_media.h"
#include "desktop/ui/workspace/files.h"
#include "desktop/ui/workspace/knowledge.h"

namespace ui {
namespace {

// Turns a room and one of its member functions into a Handler, so that a row of the table can name
// a method as easily as a free function such as AgentFiles. Both types are deduced, and a method
// that can't be called on that room fails to compile. The room is taken by reference and only its
// address is kept: all handlers made for one room work on the same object and see each other's
// changes, and the room must neither move nor be destroyed while one of them can still be called.
template <typename Room, typename Method>
Handler to(Room& room, Method method) {
    // bind_front stores the member pointer and the address, and puts the address ahead of whatever
    // the handler is called with. For to(rooms.Chats, &Chats::GetChat), calling the handler with a
    // call therefore runs rooms.Chats.GetChat(call). Binding room instead of &room would store a
    // copy of the room, or fail to compile for one that can't be copied, and the handler would
    // then no longer share state with the rest of the program.
    return std::bind_front(method, &room);
}

}  // namespace

// Builds the table anew on each call, one row for each pair of HTTP method and path, with its
// guard and its handler. One path may lead to different rooms: GET on /api/v1/chat/{id} goes to
// Chats, DELETE to ChatList. Most handlers point into rooms, which must therefore outlive the
// table and its copies. rooms.Agent.Cards is dereferenced while the table is built, so it has to
// be set before this is called. On "/", OPTIONS is answered right here with an empty 200, while
// five other methods share Page::Serve under the guard None.
std::vector<Route> Routes(Rooms& rooms) {
    using enum Guard;
    // Calling announcing(handler) runs AnnouncesMCPChange(rooms.ServerChanges, handler), and what
    // that returns becomes the row's handler. std::ref is needed because bind_front copies its
    // arguments: without it the wrapper would be given a copy of ServerChanges, not the one the
    // other rooms share. Six rows of the tool servers are wrapped: install, remove, toggle,
    // authorize, approve and import. Listing, status, test and the registry are not. A new row
    // that changes the set of servers has to be wrapped by hand, since nothing in the table checks
    // for it.
    const auto announcing = std::bind_front(AnnouncesMCPChange, std::ref(rooms.ServerChanges));
    // clang-format off
    return {
        // One chat.
        {"POST",    "/api/v1/create-chat",                 Window,  to(rooms.Chats, &Chats::CreateChat)},
        {"GET",     "/api/v1/chat/{id}",                   Window,  to(rooms.Chats, &Chats::GetChat)},
        {"POST",    "/api/v1/chat/{id}/truncate",          Window,  to(rooms.Chats, &Chats::TruncateChat)},

        // The sidebar.
        {"GET",     "/api/v1/chats",                       Window,  to(rooms.ChatList, &ChatList::ListChats)},
        {"GET",     "/api/v1/chats/overview",              Window,  to(rooms.ChatList, &ChatList::ChatOverview)},
        {"DELETE",  "/api/v1/chat/{id}",                   Window,  to(rooms.ChatList, &ChatList::DeleteChat)},
        {"PATCH",   "/api/v1/chat/{id}/meta",              Window,  to(rooms.ChatList, &ChatList::UpdateChatMeta)},
        {"POST",    "/api/v1/chat-groups",                 Window,  to(rooms.ChatList, &ChatList::CreateChatGroup)},
        {"PATCH",   "/api/v1/chat-groups/{id}",            Window,  to(rooms.ChatList, &ChatList::RenameChatGroup)},
        {"DELETE",  "/api/v1/chat-groups/{id}",            Window,  to(rooms.ChatList, &ChatList::DeleteChatGroup)},

        // Runs.
        {"GET",     "/api/v1/agent",                       Socket,  to(rooms.Agent, &AgentChat::HandleAgentChat)},
        {"GET",     "/api/v1/agent/media/{name}",          Window,  AgentStepMedia},
        {"GET",     "/api/v1/agent/cards",                 Window,  to(*rooms.Agent.Cards, &OpenCards::ListRoute)},
        {"POST",    "/api/v1/agent/cards",                 Window,  to(*rooms.Agent.Cards, &OpenCards::AnswerRoute)},
        {"POST",    "/api/v1/agent/stop-run",              Window,  to(rooms.Stops, &RunStops::StopRun)},

        // The Browser panel.
        {"GET",     "/api/v1/browser/socket",              Socket,  to(rooms.BrowserPanel, &BrowserPanel::HandleBrowserSocket)},
        {"GET",     "/api/v1/browser/favicon",             Window,  to(rooms.BrowserPanel, &BrowserPanel::BrowserFaviconRoute)},
        {"POST",    "/api/v1/browser/reveal",              Window,  to(rooms.BrowserPanel, &BrowserPanel::BrowserRevealRoute)},
        {"POST",    "/api/v1/browser/upload",              Window,  to(rooms.Uploads, &Uploads::BrowserUploadRoute)},

        // Who has the computer, and how much of it the agent may use.
        {"POST",    "/api/v1/agent/hand-back",             Window,  to(rooms.Holds, &PersonHolds::HandBackRoute)},
        {"GET",     "/api/v1/agent/computer-use",          Window,  to(rooms.ComputerUse, &ComputerUse::ComputerUseStateRoute)},
        {"POST",    "/api/v1/agent/computer-use/scope",    Window,  to(rooms.ComputerUse, &ComputerUse::ComputerUseScopeRoute)},
        {"POST",    "/api/v1/agent/computer-use/stop",     Window,  to(rooms.ComputerUse, &ComputerUse::ComputerUseStopRoute)},
        {"POST",    "/api/v1/agent/computer-use/take",     Window,  to(rooms.ComputerUse, &ComputerUse::ComputerUseTakeRoute)},
        {"POST",    "/api/v1/agent/computer-use/keep",     Window,  to(rooms.ComputerUse, &ComputerUse::ComputerUseKeepRoute)},

        // What the agent sees, for a page that polls.
        {"POST",    "/api/v1/agent/browser-view/start",    Window,  to(rooms.Views, &LiveViews::BrowserViewStartRoute)},
        {"GET",     "/api/v1/agent/browser-view/frame",    Window,  to(rooms.Views, &LiveViews::BrowserViewFrameRoute)},
        {"POST",    "/api/v1/agent/browser-view/click",    Window,  to(rooms.Views, &LiveViews::BrowserViewClickRoute)},
        {"POST",    "/api/v1/agent/browser-view/input",    Window,  to(rooms.Views, &LiveViews::BrowserViewInputRoute)},
        {"POST",    "/api/v1/agent/browser-view/stop",     Window,  to(rooms.Views, &LiveViews::BrowserViewStopRoute)},

        // The system's permissions.
        {"GET",     "/api/v1/permissions",                 Window,  to(rooms.Permissions, &PermissionRoutes::PermissionsRoute)},
        {"POST",    "/api/v1/permissions/open",            Window,  to(rooms.Permissions, &PermissionRoutes::PermissionOpenRoute)},
        {"POST",    "/api/v1/permissions/decline",         Window,  to(rooms.Permissions, &PermissionRoutes::PermissionDeclineRoute)},
        {"POST",    "/api/v1/permissions/relaunch",        Window,  to(rooms.Permissions, &PermissionRoutes::PermissionRelaunchRoute)},

        // What runs have left running.
        {"GET",     "/api/v1/agent/shells",                Window,  to(rooms.BackgroundWork, &BackgroundWork::AgentShellsRoute)},
        {"GET",     "/api/v1/agent/shells/tail",           Window,  to(rooms.BackgroundWork, &BackgroundWork::AgentShellTailRoute)},
        {"POST",    "/api/v1/agent/shells/input",          Window,  to(rooms.BackgroundWork, &BackgroundWork::AgentShellInputRoute)},
        {"POST",    "/api/v1/agent/shells/kill",           Window,  to(rooms.BackgroundWork, &BackgroundWork::AgentShellKillRoute)},
        {"GET",     "/api/v1/agent/tasks",                 Window,  to(rooms.BackgroundWork, &BackgroundWork::AgentTasksRoute)},
        {"POST",    "/api/v1/agent/tasks/stop",            Window,  to(rooms.BackgroundWork, &BackgroundWork::AgentTaskStopRoute)},
        {"POST",    "/api/v1/agent/tasks/message",         Window,  to(rooms.BackgroundWork, &BackgroundWork::AgentTaskMessageRoute)},

        // A chat's folder.
        {"GET",     "/api/v1/agent/workspace",             Window,  AgentWorkspace},
        {"GET",     "/api/v1/agent/files",                 Window,  AgentFiles},
        {"GET",     "/api/v1/agent/file",                  Window,  AgentFile},
        {"POST",    "/api/v1/agent/file-open",             Window,  AgentFileOpen},
        {"GET",     "/api/v1/agent/sheet",                 Window,  to(rooms.Sheets, &Sheets::AgentSheet)},
        {"GET",     "/api/v1/agent/changed-files",         Window,  to(rooms.ChangedFiles, &ChangedFiles::AgentChangedFiles)},
        {"GET",     "/api/v1/agent/converters",            Window,  to(rooms.Documents, &Documents::AgentConverters)},
        {"GET",     "/api/v1/agent/file-render",           Window,  to(rooms.Documents, &Documents::AgentFileRender)},
        {"GET",     "/api/v1/agent/commands",              Window,  AgentCommandsRoute},
        {"GET",     "/api/v1/agent/memories",              Window,  AgentMemoriesRoute},

        // The same as a site, which answers at an address of its own.
        {"POST",    "/api/v1/agent/preview",               Window,  to(rooms.Previews, &Previews::PreviewOpenRoute)},
        {"GET",     "/api/v1/agent/preview-stat",          Window,  to(rooms.Previews, &Previews::PreviewStatRoute)},
        {"POST",    "/api/v1/agent/preview-external",      Window,  PreviewOpenExternalRoute},

        // Terminals.
        {"GET",     "/api/v1/term",                        Socket,  to(rooms.Terminals, &Terminals::HandleTerminal)},
        {"GET",     "/api/v1/term/sessions",               Window,  to(rooms.Terminals, &Terminals::TerminalSessionsRoute)},
        {"POST",    "/api/v1/term/sessions",               Window,  to(rooms.Terminals, &Terminals::TerminalCreateRoute)},
        {"DELETE",  "/api/v1/term/sessions",               Window,  to(rooms.Terminals, &Terminals::TerminalCloseRoute)},
        {"GET",     "/api/v1/term/context",                Window,  to(rooms.Terminals, &Terminals::TerminalContextRoute)},

        // Skills.
        {"GET",     "/api/v1/agent/skills",                Window,  to(rooms.Skills, &Skills::AgentSkillsRoute)},
        {"GET",     "/api/v1/agent/skills/detail",         Window,  to(rooms.Skills, &Skills::AgentSkillDetailRoute)},
        {"POST",    "/api/v1/agent/skills/save",           Window,  AgentSkillSaveRoute},
        {"POST",    "/api/v1/agent/skills/toggle",         Window,  AgentSkillToggleRoute},
        {"POST",    "/api/v1/agent/skills/create",         Window,  AgentSkillCreateRoute},
        {"POST",    "/api/v1/agent/skills/delete",         Window,  AgentSkillDeleteRoute},
        {"GET",     "/api/v1/agent/skills/import/preview", Window,  AgentSkillsImportPreviewRoute},
        {"POST",    "/api/v1/agent/skills/import",         Window,  AgentSkillsImportRoute},

        // Connections: tool servers.
        {"GET",     "/api/v1/mcp/servers",                 Window,  to(rooms.Connections, &Connections::McpListRoute)},
        {"POST",    "/api/v1/mcp/servers",                 Window,  announcing(to(rooms.Connections, &Connections::McpInstallRoute))},
        {"DELETE",  "/api/v1/mcp/servers",                 Window,  announcing(to(rooms.Connections, &Connections::McpRemoveRoute))},
        {"POST",    "/api/v1/mcp/servers/toggle",          Window,  announcing(to(rooms.Connections, &Connections::McpToggleRoute))},
        {"POST",    "/api/v1/mcp/servers/authorize",       Window,  announcing(to(rooms.Connections, &Connections::McpAuthorizeRoute))},
        {"POST",    "/api/v1/mcp/servers/approve",         Window,  announcing(to(rooms.Connections, &Connections::McpApproveRoute))},
        {"POST",    "/api/v1/mcp/servers/import",          Window,  announcing(to(rooms.Connections, &Connections::McpImportRoute))},
        {"POST",    "/api/v1/mcp/servers/status",          Window,  to(rooms.Connections, &Connections::McpStatusRoute)},
        {"POST",    "/api/v1/mcp/servers/test",            Window,  to(rooms.Connections, &Connections::McpTestRoute)},
        {"GET",     "/api/v1/mcp/registry",                Window,  to(rooms.ServerRegistry, &ServerRegistry::McpRegistryRoute)},

        // Settings.
        {"GET",     "/api/v1/settings",                    Window,  to(rooms.Settings, &Settings::GetSettings)},
        {"POST",    "/api/v1/settings",                    Window,  to(rooms.Settings, &Settings::ChangeSettings)},
        {"GET",     "/api/v1/ui-state",                    Window,  to(rooms.UIState, &UIState::GetUIState)},
        {"PUT",     "/api/v1/ui-state",                    Window,  to(rooms.UIState, &UIState::PutUIState)},

        // The account.
        {"GET",     "/api/v1/wallet",                      Window,  to(rooms.Account, &Account::GetWallet)},
        {"GET",     "/api/v1/usage/models",                Window,  to(rooms.Account, &Account::GetCloudUsageModels)},
        {"GET",     "/api/v1/usage/summary",               Window,  to(rooms.CloudUsage, &CloudUsage::GetCloudUsageSummary)},
        {"GET",     "/api/v1/billing",                     Window,  to(rooms.CloudUsage, &CloudUsage::GetCloudBilling)},
        {"GET",     "/api/v1/workspaces",                  Window,  to(rooms.CloudWorkspaces, &CloudWorkspaces::GetWorkspaces)},
        {"POST",    "/api/v1/workspaces",                  Window,  to(rooms.CloudWorkspaces, &CloudWorkspaces::CreateWorkspace)},
        {"GET",     "/api/v1/status/serverless",           Window,  to(rooms.StatusBoard, &StatusBoard::GetServerlessStatusBoard)},
        {"GET",     "/api/v1/status/serverless/{slug}",    Window,  to(rooms.StatusBoard, &StatusBoard::GetServerlessStatusBoard)},
        {"GET",     "/api/v1/serverless/models/{slug}",    Window,  to(rooms.StatusBoard, &StatusBoard::GetServerlessCatalogDetail)},
        {"POST",    "/api/signout",                        Window,  to(rooms.SignOut, &SignOut::SignoutRoute)},

        // Paired devices. The one that redeems a code has no cookie.
        {"POST",    "/api/v1/remote/pair",                 Window,  to(rooms.Devices, &RemoteBridge::StartPairing)},
        {"DELETE",  "/api/v1/remote/pair",                 Window,  to(rooms.Devices, &RemoteBridge::CancelPairing)},
        {"POST",    "/api/v1/remote/redeem",               Pairing, to(rooms.Devices, &RemoteBridge::Redeem)},
        {"GET",     "/api/v1/remote/devices",              Window,  to(rooms.Devices, &RemoteBridge::Devices)},
        {"DELETE",  "/api/v1/remote/devices",              Window,  to(rooms.Devices, &RemoteBridge::Revoke)},

        // Passed on to the engine.
        {"GET",     "/api/version",                        Session, to(rooms.Engine, &EngineProxy::Forward)},
        {"GET",     "/api/compliance",                     Session, to(rooms.Engine, &EngineProxy::Forward)},
        {"POST",    "/api/me",                             Session, to(rooms.Engine, &EngineProxy::Forward)},
        {"GET",     "/api/experimental/serverless-status", Session, to(rooms.Engine, &EngineProxy::Forward)},
        {"GET",     "/api/stats",                          Session, to(rooms.Engine, &EngineProxy::Forward)},

        // Updates.
        {"GET",     "/api/v1/update",                     Window,  to(rooms.Updates, &Updates::UpdateStatus)},
        {"POST",    "/api/v1/update/check",               Window,  to(rooms.Updates, &Updates::UpdateCheck)},
        {"POST",    "/api/v1/update/install",             Window,  to(rooms.Updates, &Updates::UpdateInstall)},
        {"POST",    "/api/v1/update/later",               Window,  to(rooms.Updates, &Updates::UpdateLater)},
        {"POST",    "/api/v1/update/auto",                Window,  to(rooms.Updates, &Updates::UpdateAuto)},

        // Automations. Another machine starts a task with its token as a paired device.
        {"GET",     "/api/v1/schedules",                   Window,  to(rooms.Schedules, &ScheduleRoutes::ListSchedules)},
        {"POST",    "/api/v1/schedules",                   Window,  to(rooms.Schedules, &ScheduleRoutes::CreateSchedule)},
        {"PATCH",   "/api/v1/schedules/{id}",              Window,  to(rooms.Schedules, &ScheduleRoutes::UpdateSchedule)},
        {"DELETE",  "/api/v1/schedules/{id}",              Window,  to(rooms.Schedules, &ScheduleRoutes::DeleteSchedule)},
        {"POST",    "/api/v1/schedules/{id}/run",          Window,  to(rooms.Schedules, &ScheduleRoutes::RunScheduleNow)},
        {"POST",    "/api/v1/schedules/{id}/stop",         Window,  to(rooms.Schedules, &ScheduleRoutes::StopScheduleRun)},
        {"POST",    "/api/v1/schedules/{id}/webhook-secret", Window,  to(rooms.Schedules, &ScheduleRoutes::RegenerateWebhookSecret)},
        {"POST",    "/api/v1/agent/trigger",               Socket,  to(rooms.Schedules, &ScheduleRoutes::AgentTrigger)},

        // Everything else.
        {"OPTIONS", "/",                                   Window,  [](Call& call) { return call.AnswerEmpty(200); }},
        {"GET",     "/",                                   None,    to(rooms.Page, &Page::Serve)},
        {"PUT",     "/",                                   None,    to(rooms.Page, &Page::Serve)},
        {"POST",    "/",                                   None,    to(rooms.Page, &Page::Serve)},
        {"PATCH",   "/",                                   None,    to(rooms.Page, &Page::Serve)},
        {"DELETE",  "/",                                   None,    to(rooms.Page, &Page::Serve)},
    };
    // clang-format on
}

}  // namespace ui
