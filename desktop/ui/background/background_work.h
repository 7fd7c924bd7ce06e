// The shells and tasks that a chat's agent has left running, for the person to read, type into and stop.
#pragma once
#include "desktop/ui/http/call.h"
#include "desktop/ui/runs/setup/kept_chats.h"

namespace ui {

struct ShellsResponse {
    std::vector<tools::ShellInfo> Shells;
};
constexpr auto JsonFields(const ShellsResponse&) {
    return json::Fields{json::Field("shells", &ShellsResponse::Shells)};
}

struct ShellTailResponse {
    std::string Output;
    std::string Status;
};
constexpr auto JsonFields(const ShellTailResponse&) {
    return json::Fields{
        json::Field("output", &ShellTailResponse::Output),
        json::Field("status", &ShellTailResponse::Status),
    };
}

struct ShellRequest {
    std::string ChatID;
    std::string ID;
    std::string Input;
};
constexpr auto JsonFields(const ShellRequest&) {
    return json::Fields{
        json::Field("chatId", &ShellRequest::ChatID),
        json::Field("id", &ShellRequest::ID),
        json::Field("input", &ShellRequest::Input, json::WhenSet),
    };
}

struct ShellActionResponse {
    bool Sent = false;
    bool Killed = false;
};
constexpr auto JsonFields(const ShellActionResponse&) {
    return json::Fields{
        json::Field("sent", &ShellActionResponse::Sent, json::WhenSet),
        json::Field("killed", &ShellActionResponse::Killed, json::WhenSet),
    };
}

struct AgentTaskView {
    std::string ID;
    std::string Kind;
    std::string Name;
    std::string Description;
    std::string AgentType;
    std::string Status;
    base::Time StartedAt;
    std::string RunningFor;  // "1h2m3s"
    std::int64_t ToolCalls = 0;
    std::vector<std::string> Recent;
    std::string Report;  // its beginning
    std::string Error;
};
constexpr auto JsonFields(const AgentTaskView&) {
    return json::Fields{
        json::Field("id", &AgentTaskView::ID),
        json::Field("kind", &AgentTaskView::Kind),
        json::Field("name", &AgentTaskView::Name, json::WhenSet),
        json::Field("description", &AgentTaskView::Description),
        json::Field("agentType", &AgentTaskView::AgentType),
        json::Field("status", &AgentTaskView::Status),
        json::Field("startedAt", &AgentTaskView::StartedAt),
        json::Field("runningFor", &AgentTaskView::RunningFor, json::WhenSet),
        json::Field("toolCalls", &AgentTaskView::ToolCalls),
        json::Field("recent", &AgentTaskView::Recent, json::WhenSet),
        json::Field("report", &AgentTaskView::Report, json::WhenSet),
        json::Field("error", &AgentTaskView::Error, json::WhenSet),
    };
}

struct AgentTasksResponse {
    std::vector<AgentTaskView> Tasks;
};
constexpr auto JsonFields(const AgentTasksResponse&) {
    return json::Fields{json::Field("tasks", &AgentTasksResponse::Tasks)};
}

struct AgentTaskActionRequest {
    std::string ChatID;
    std::string ID;  // or a teammate's name
    std::string Message;
};
constexpr auto JsonFields(const AgentTaskActionRequest&) {
    return json::Fields{
        json::Field("chatId", &AgentTaskActionRequest::ChatID),
        json::Field("id", &AgentTaskActionRequest::ID),
        json::Field("message", &AgentTaskActionRequest::Message, json::WhenSet),
    };
}

struct AgentTaskResponse {
    AgentTaskView Task;
};
constexpr auto JsonFields(const AgentTaskResponse&) {
    return json::Fields{json::Field("task", &AgentTaskResponse::Task)};
}

struct BackgroundWork {
    const KeptChats& Chats;

    base::Result<> AgentShellsRoute(Call& call) const;
    base::Result<> AgentShellTailRoute(Call& call) const;
    base::Result<> AgentShellInputRoute(Call& call) const;
    base::Result<> AgentShellKillRoute(Call& call) const;

    base::Result<> AgentTasksRoute(Call& call) const;
    base::Result<> AgentTaskStopRoute(Call& call) const;
    base::Result<> AgentTaskMessageRoute(Call& call) const;
};

}  // namespace ui
