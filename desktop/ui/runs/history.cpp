#include "desktop/ui/runs/history.h"

#include "base/log.h"
#include "base/text.h"
#include "desktop/ui/runs/step_media.h"
#include "desktop/ui/runs/title.h"

namespace ui {
namespace {

// A refusal is in the words of whoever refused, so the page can't tell it from a result by its text.
store::Message resultOf(const assistant::Event& finished) {
    auto result =
        store::NewMessage("tool", finished.Content,
                          {.Attachments = StepMediaFiles(finished.Media), .ToolName = finished.ToolName});
    if (!finished.ToolStatus.empty())
        result.ToolResult.Text = json::Write(json::Object{{"status", finished.ToolStatus}});
    return result;
}

}  // namespace

AgentHistory::AgentHistory(store::Store& store, std::string chatID, std::string model)
    : store(store),
      chatID(std::move(chatID)),
      model(std::move(model)),
      recording(!text::Trim(this->chatID).empty()) {}

Conversation AgentHistory::LoadConversation() {
    std::lock_guard lock(mu);
    if (!recording) return {};
    const auto chat = store.ChatWithOptions(chatID, store::Attachments::NamesOnly);
    if (!chat) return {};
    loaded = chat->Messages.size();
    return ConversationOf(chat->Messages);
}

void AgentHistory::RecordUser(const std::string& prompt) {
    std::lock_guard lock(mu);
    (void)ensureChatLocked();  // also for a turn of pictures alone: the chat's folder is saved next
    if (text::Trim(prompt).empty()) return;
    flushAssistantLocked();
    appendLocked(store::NewMessage("user", prompt));
}

base::Result<> AgentHistory::TakeBackUser() {
    std::lock_guard lock(mu);
    if (!recording) return {};
    auto chat = TRY(store.Chat(chatID));
    if (chat.Messages.size() <= loaded || chat.Messages.back().Role != "user") return {};
    chat.Messages.pop_back();
    return store.SetChat(chat);
}

void AgentHistory::Observe(const assistant::Event& event) {
    namespace kind = assistant::event;
    if (!event.AgentType.empty()) return;
    std::lock_guard lock(mu);
    if (event.Type == kind::MessageDelta) {
        pendingText += event.Content;
    } else if (event.Type == kind::ThinkingDelta) {
        pendingThinking += event.Thinking;
    } else if (event.Type == kind::ToolCallDetected) {
        for (const auto& call : event.ToolCalls) pendingCalls.push_back(StoredToolCall(call));
    } else if (event.Type == kind::ToolFinished) {
        flushAssistantLocked();
        appendLocked(resultOf(event));
    } else if (event.Type == kind::TaskNotification) {
        appendLocked(store::NewMessage("user", event.Content, {.ToolName = NoticeToolName}));
    } else if (event.Type == kind::RunFinished || event.Type == kind::Error) {
        flushAssistantLocked();
    }
}

void AgentHistory::RecordPlan(const Plan& plan) {
    if (plan.empty()) return;
    std::lock_guard lock(mu);
    flushAssistantLocked();
    appendLocked(store::NewMessage("plan", json::Write(plan)));
}

void AgentHistory::Close() {
    std::lock_guard lock(mu);
    flushAssistantLocked();
    recording = false;
}

base::Result<> AgentHistory::ReplaceMessages(const std::vector<sdk::Message>& messages) {
    std::lock_guard lock(mu);
    if (!recording) return {};
    auto chat = TRY(store.ChatWithOptions(chatID, store::Attachments::NamesOnly));
    if (chat.Messages.size() != loaded) return base::Error("the chat has changed in the meantime");
    // Without a title of its own, the chat is known by its first message, which may go.
    const auto first = std::ranges::find(chat.Messages, "user", &store::Message::Role);
    if (text::Trim(chat.Title).empty() && first != chat.Messages.end())
        chat.Title = ChatTitle("", first->Content);
    chat.Messages.clear();
    for (const auto& message : messages) chat.Messages.push_back(StoreMessageFromSDK(model, message));
    return store.SetChat(chat);
}

std::optional<base::Error> AgentHistory::TakeFailure() {
    std::lock_guard lock(mu);
    return std::exchange(untoldFailure, std::nullopt);
}

void AgentHistory::flushAssistantLocked() {
    if (text::Trim(pendingText).empty() && text::Trim(pendingThinking).empty() && pendingCalls.empty()) return;
    appendLocked(store::NewMessage("assistant", std::exchange(pendingText, {}),
                                   {.Thinking = std::exchange(pendingThinking, {}),
                                    .Model = model,
                                    .ToolCalls = std::exchange(pendingCalls, {})}));
}

// Only once, so that a chat which the person deletes in mid-run does not come back.
base::Result<> AgentHistory::ensureChatLocked() {
    if (!recording || chatExists) return {};
    const auto made = store.EnsureChat(chatID);
    chatExists = made.has_value();
    if (made) return {};
    base::log::Debug("could not create the chat record", {{"chat", chatID}, {"error", made.error()}});
    return made.error();
}

void AgentHistory::appendLocked(const store::Message& message) {
    if (!recording) return;
    auto appended = ensureChatLocked();
    if (appended) appended = store.AppendMessage(chatID, message);
    if (appended) return;
    base::log::Warn("could not persist an agent message",
                    {{"chat", chatID}, {"role", message.Role}, {"error", appended.error()}});
    if (!std::exchange(failed, true)) untoldFailure = appended.error();
}

}  // namespace ui
