/*
 * Turns the events of a run into messages of its chat. Text, thinking and tool calls gather in the
 * pending fields until something else has to be stored; flushAssistantLocked then writes them as
 * one assistant message, so that the chat keeps the order of the run. The methods whose names end
 * in Locked expect their caller to hold mu. New messages reach the store through appendLocked,
 * which makes the chat when needed and keeps the first error for TakeFailure.
 */
#include "desktop/ui/runs/history.h"

#include "base/log.h"
#include "base/text.h"

namespace ui {
namespace {

// A refusal is in the words of whoever refused, so the page can't tell it from a result by its text.
store::Message resultOf(const assistant::Event& finished) {
    auto result = store::NewMessage("tool", finished.Content,
                                    {.Attachments = StepMediaFiles(finished.Media),
                                     .ToolName = finished.ToolName,
                                     .ToolCallID = finished.ToolCallID});
    // The status has a field of its own, for instance {"status":"denied","stopped":false}.
    // "stopped" comes from the event's Status and not from ToolStatus, so a step can be both
    // "done" and stopped.
    if (!finished.ToolStatus.empty())
        result.ToolResult.Text = json::Write(json::Object{
            {"status", finished.ToolStatus}, {"stopped", finished.Status == assistant::run_status::Canceled}});
    return result;
}

std::int64_t lastOf(const store::Chat& chat) { return chat.Messages.empty() ? 0 : chat.Messages.back().ID; }

}  // namespace

// `this->chatID` is needed, as the parameter of that name has been moved from by then. The member
// must stay declared before `recording`: members are initialised in the order of their
// declaration.
AgentHistory::AgentHistory(store::Store& store, std::string chatID, std::string model)
    : store(store),
      chatID(std::move(chatID)),
      model(std::move(model)),
      recording(!text::Trim(this->chatID).empty()) {}

Conversation AgentHistory::LoadConversation(Sight model) {
    std::lock_guard lock(mu);
    if (!recording) return {};
    const auto chat = store.ChatWithOptions(chatID, store::Attachments::NamesOnly);
    if (!chat) return {};
    chatExists = true;
    lastLoaded = lastOf(*chat);
    auto conversation = ConversationOf(chat->Messages);
    FetchImages(conversation.Messages, model);
    return conversation;
}

// A blank prompt gives 0, even with pictures, and leaves lastSaid alone. When storing fails,
// lastSaid becomes 0, so that RecordSent then does nothing instead of changing an earlier message.
std::int64_t AgentHistory::RecordUser(const std::string& prompt, std::vector<sdk::ImageData> pictures) {
    std::lock_guard lock(mu);
    (void)ensureChatLocked();  // also without words: the chat's folder is saved next
    if (!recording || text::Trim(prompt).empty()) return 0;
    flushAssistantLocked();
    return lastSaid = appendLocked(store::NewMessage("user", prompt, {.Attachments = KeepImages(pictures)}));
}

void AgentHistory::RecordSent(const std::string& text) {
    std::lock_guard lock(mu);
    if (lastSaid == 0) return;
    if (const auto recorded = store.SetSent(lastSaid, text); !recorded)
        base::log::Debug("could not store what the model was sent",
                         {{"chat", chatID}, {"error", recorded.error()}});
}

void AgentHistory::RecordRemark(const std::string& text) {
    std::lock_guard lock(mu);
    flushAssistantLocked();
    appendLocked(store::NewMessage(RemarkRole, text));
}

base::Result<> AgentHistory::TakeBack(std::int64_t message) {
    std::lock_guard lock(mu);
    return message == 0 ? base::Result<>() : store.CutChat(chatID, message);
}

void AgentHistory::Observe(const assistant::Event& event) {
    namespace kind = assistant::event;
    if (!event.AgentType.empty()) return;
    std::lock_guard lock(mu);
    if (event.Type == kind::MessageDelta) {
        // The model was sent back to work after its last words.
        if (std::exchange(roundEnded, false) && !pendingText.empty()) pendingText += "\n\n";
        pendingText += event.Content;
    } else if (event.Type == kind::ContextUsage) {
        roundEnded = true;
    } else if (event.Type == kind::ThinkingDelta) {
        pendingThinking += event.Thinking;
    } else if (event.Type == kind::ToolCallDetected) {
        for (const auto& call : event.ToolCalls) pendingCalls.push_back(StoredToolCall(call));
    } else if (event.Type == kind::ToolStarted) {
        flushAssistantLocked();  // so that the chat knows of a command in whose midst the program ends
    } else if (event.Type == kind::ToolFinished) {
        flushAssistantLocked();
        // After the flush, because the call may have been pending until now, and only arguments
        // that are in the store can be replaced.
        if (event.HidesSecrets) hideArgumentsLocked(event);
        appendLocked(resultOf(event));
    } else if (event.Type == kind::Compacted) {
        flushAssistantLocked();
        appendSummaryLocked(event.Messages, event.Error);
    } else if (event.Type == kind::TaskNotification) {
        flushAssistantLocked();
        appendLocked(store::NewMessage("user", event.Content, {.ToolName = NoticeToolName}));
    } else if (event.Type == kind::RunFinished || event.Type == kind::Error) {
        flushAssistantLocked();
        ended = event.Type == kind::RunFinished && event.Status != assistant::run_status::Canceled;
    }
}

void AgentHistory::RecordPlan(const Plan& plan) {
    if (plan.empty()) return;
    std::lock_guard lock(mu);
    flushAssistantLocked();
    appendLocked(store::NewMessage("plan", json::Write(plan)));
}

void AgentHistory::RecordStop(const std::string& how) {
    std::lock_guard lock(mu);
    flushAssistantLocked();
    // Asked after the flush, since that may just have made the chat.
    if (chatExists && !ended)
        appendLocked(store::NewMessage(StopRole, how));  // else it had not begun, and leaves no chat
}

void AgentHistory::Close() {
    std::lock_guard lock(mu);
    flushAssistantLocked();
    recording = false;
}

base::Result<> AgentHistory::RecordSummary(std::vector<sdk::Message> conversation) {
    std::lock_guard lock(mu);
    if (!recording) return {};
    // Whatever was stored since LoadConversation counts, also by this object, because lastLoaded
    // is set only there. A second summary therefore needs a new load first.
    if (lastOf(TRY(store.ChatWithOptions(chatID, store::Attachments::NamesOnly))) != lastLoaded)
        return base::Error("the chat has changed in the meantime");
    if (appendSummaryLocked(std::move(conversation)) > 0) return {};
    // Taken out, so that TakeFailure does not tell the same error again. Once the first failure
    // has been told, no later one is kept, and the general words stand in.
    return std::exchange(untoldFailure, std::nullopt).value_or(base::Error("nothing can be stored any more"));
}

std::optional<base::Error> AgentHistory::TakeFailure() {
    std::lock_guard lock(mu);
    return std::exchange(untoldFailure, std::nullopt);
}

// Blank text alone writes nothing and stays pending, in front of what follows. Otherwise the
// fields are emptied whether or not the message can be stored.
void AgentHistory::flushAssistantLocked() {
    if (text::Trim(pendingText).empty() && text::Trim(pendingThinking).empty() && pendingCalls.empty()) return;
    appendLocked(store::NewMessage("assistant", std::exchange(pendingText, {}),
                                   {.Thinking = std::exchange(pendingThinking, {}),
                                    .Model = model,
                                    .ToolCalls = std::exchange(pendingCalls, {})}));
}

// Only once, so that a chat which the person deletes in mid-run does not come back.
base::Result<> AgentHistory::ensureChatLocked() {
    // A failed attempt leaves chatExists false, so the next message tries again.
    if (!recording || chatExists) return {};
    const auto made = store.EnsureChat(chatID);
    chatExists = made.has_value();
    if (made) return {};
    base::log::Debug("could not create the chat record", {{"chat", chatID}, {"error", made.error()}});
    return made.error();
}

// The whole conversation becomes the JSON text of a single message, and the pictures of all its
// messages become attachments of that one.
std::int64_t AgentHistory::appendSummaryLocked(std::vector<sdk::Message> conversation, const std::string& why) {
    std::vector<store::File> pictures;
    for (auto& message : conversation)
        std::ranges::move(KeepImages(message.Images), std::back_inserter(pictures));
    return appendLocked(store::NewMessage(SummaryRole, json::Write(conversation),
                                          {.Thinking = why, .Attachments = std::move(pictures)}));
}

// A page that came during the call has shown that it held a password.
void AgentHistory::hideArgumentsLocked(const assistant::Event& finished) {
    const auto hidden = store.SetArguments(chatID, finished.ToolCallID, json::Write(finished.Args));
    if (!hidden)
        base::log::Warn("could not hide a secret in a stored step",
                        {{"chat", chatID}, {"error", hidden.error()}});
}

// Gives the message's number; 0 when it is lost.
std::int64_t AgentHistory::appendLocked(const store::Message& message) {
    if (!recording) return 0;
    const auto exists = ensureChatLocked();
    const auto appended = exists ? store.AppendMessage(chatID, message) : exists.error();
    if (appended) return *appended;
    base::log::Warn("could not persist an agent message",
                    {{"chat", chatID}, {"role", message.Role}, {"error", appended.error()}});
    // `failed` stays true after the error has been fetched: a disk that stays full is told of
    // once, not for each lost message.
    if (!std::exchange(failed, true)) untoldFailure = appended.error();
    return 0;
}

}  // namespace ui
