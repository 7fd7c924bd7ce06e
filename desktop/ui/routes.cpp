// All that the page can ask for. The guards are explained in http/route.h.
#include "desktop/ui/rooms.h"
#include "desktop/ui/runs/step_media.h"

namespace ui {
namespace {

template <typename Room, typename Method>
Handler to(Room& room, Method method) {
    return std::bind_front(method, &room);
}

}  // namespace

std::vector<Route> Routes(Rooms& rooms) {
    using enum Guard;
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
        {"POST",    "/api/v1/agent/stop-run",              Window,  to(rooms.Stops, &RunStops::StopRun)},

        // Settings.
        {"GET",     "/api/v1/settings",                    Window,  to(rooms.Settings, &Settings::GetSettings)},
        {"POST",    "/api/v1/settings",                    Window,  to(rooms.Settings, &Settings::ChangeSettings)},
        {"GET",     "/api/v1/ui-state",                    Window,  to(rooms.UIState, &UIState::GetUIState)},
        {"PUT",     "/api/v1/ui-state",                    Window,  to(rooms.UIState, &UIState::PutUIState)},

        // The account.
        {"GET",     "/api/v1/wallet",                      Window,  to(rooms.Account, &Account::GetWallet)},
        {"GET",     "/api/v1/usage/models",                Window,  to(rooms.Account, &Account::GetCloudUsageModels)},
        {"GET",     "/api/v1/workspaces",                  Window,  to(rooms.CloudWorkspaces, &CloudWorkspaces::GetWorkspaces)},
        {"POST",    "/api/v1/workspaces",                  Window,  to(rooms.CloudWorkspaces, &CloudWorkspaces::CreateWorkspace)},
        {"GET",     "/api/v1/status/serverless",           Window,  to(rooms.StatusBoard, &StatusBoard::GetServerlessStatusBoard)},
        {"GET",     "/api/v1/status/serverless/{slug}",    Window,  to(rooms.StatusBoard, &StatusBoard::GetServerlessStatusBoard)},
        {"GET",     "/api/v1/serverless/models/{slug}",    Window,  to(rooms.StatusBoard, &StatusBoard::GetServerlessCatalogDetail)},
        {"POST",    "/api/signout",                        Window,  to(rooms.SignOut, &SignOut::SignoutRoute)},

        // Paired devices. The one that redeems a code has no cookie.
        {"POST",    "/api/v1/remote/pair",                 Window,  to(rooms.Devices, &RemoteBridge::StartPairing)},
        {"DELETE",  "/api/v1/remote/pair",                 Window,  to(rooms.Devices, &RemoteBridge::CancelPairing)},
        {"POST",    "/api/v1/remote/redeem",               None,    to(rooms.Devices, &RemoteBridge::Redeem)},
        {"GET",     "/api/v1/remote/devices",              Window,  to(rooms.Devices, &RemoteBridge::Devices)},
        {"DELETE",  "/api/v1/remote/devices",              Window,  to(rooms.Devices, &RemoteBridge::Revoke)},

        // Passed on to the engine.
        {"GET",     "/api/version",                        Session, to(rooms.Engine, &EngineProxy::Forward)},
        {"GET",     "/api/compliance",                     Session, to(rooms.Engine, &EngineProxy::Forward)},
        {"POST",    "/api/me",                             Session, to(rooms.Engine, &EngineProxy::Forward)},
        {"GET",     "/api/experimental/serverless-status", Session, to(rooms.Engine, &EngineProxy::Forward)},
        {"GET",     "/api/stats",                          Session, to(rooms.Engine, &EngineProxy::Forward)},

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
