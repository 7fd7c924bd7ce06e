// One chat: a new one's id, a stored one with its folder, plan and usage, and cutting one back.
#pragma once
#include "desktop/store/store.h"
#include "desktop/ui/http/call.h"
#include "desktop/ui/runs/registry.h"

namespace ui {

struct CreateChatRequest {
    std::string BrowserSession;  // in which the person browsed before the chat existed
};
constexpr auto JsonFields(const CreateChatRequest&) {
    return json::Fields{json::Field("browserSession", &CreateChatRequest::BrowserSession, json::WhenSet)};
}

struct CreateChatResponse {
    std::string ID;
};
constexpr auto JsonFields(const CreateChatResponse&) {
    return json::Fields{json::Field("id", &CreateChatResponse::ID)};
}

struct ChatResponse {
    store::Chat Chat;  // empty for an unknown id
    std::string Workspace;
    std::string WorkspaceMissing;  // the saved folder, when it no longer exists
    std::vector<store::ChatPlanItem> Plan;
    std::optional<store::ChatUsage> Usage;
};
constexpr auto JsonFields(const ChatResponse&) {
    return json::Fields{
        json::Field("chat", &ChatResponse::Chat),
        json::Field("workspace", &ChatResponse::Workspace, json::WhenSet),
        json::Field("workspaceMissing", &ChatResponse::WorkspaceMissing, json::WhenSet),
        json::Field("plan", &ChatResponse::Plan, json::WhenSet),
        json::Field("usage", &ChatResponse::Usage, json::WhenSet),
    };
}

struct TruncateRequest {
    std::int64_t Message = 0;  // the number of the first that goes, one of the person's
};
constexpr auto JsonFields(const TruncateRequest&) {
    return json::Fields{json::Field("message", &TruncateRequest::Message)};
}

struct TruncateResponse {
    std::size_t Messages = 0;  // that are kept
};
constexpr auto JsonFields(const TruncateResponse&) {
    return json::Fields{json::Field("messages", &TruncateResponse::Messages)};
}

// Safe to use from several threads.
struct Chats {
    store::Store& Store;
    RunRegistry& Runs;
    std::function<void(const std::string& session, const std::string& chatID)> AdoptBrowsing;
    std::function<void(const std::string& chatID, base::Time since)>
        ForgetWork;  // of the turns that were cut off

    base::Result<> CreateChat(Call& call) const;  // stores nothing: its first run does
    base::Result<> GetChat(Call& call) const;
    base::Result<> TruncateChat(Call& call) const;
};

}  // namespace ui
