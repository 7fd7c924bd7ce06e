// Writes one run into its chat: whole messages, never single words.
#pragma once
#include <mutex>
#include <optional>
#include <string>
#include <vector>

#include "assistant/event.h"
#include "desktop/ui/runs/chat_state.h"
#include "desktop/ui/runs/conversation.h"

namespace ui {

// With a blank chat id it loads nothing and records nothing. A message that can't be stored is lost, and the
// run goes on. Safe to use from several threads.
class AgentHistory {
public:
    AgentHistory(store::Store& store, std::string chatID, std::string model);

    Conversation LoadConversation();  // empty when the chat can't be read

    void RecordUser(const std::string& prompt);  // before the run or in the middle of it
    base::Result<> TakeBackUser();               // what RecordUser has just stored
    void Observe(const assistant::Event& event);
    void RecordPlan(const Plan& plan);  // one that has ended
    void Close();                       // nothing is recorded afterwards

    // In place of the loaded conversation. Refuses when the chat has gone on since.
    base::Result<> ReplaceMessages(const std::vector<sdk::Message>& messages);

    // Why the first message was lost. Given once: the person is to be told.
    std::optional<base::Error> TakeFailure();

private:
    void flushAssistantLocked();
    base::Result<> ensureChatLocked();
    void appendLocked(const store::Message& message);

    store::Store& store;
    const std::string chatID;
    const std::string model;

    // Guarded by mu, which is held while a message is written, so that they keep their order.
    std::mutex mu;
    bool recording;
    bool chatExists = false;
    std::size_t loaded = 0;  // stored messages
    std::string pendingText;
    std::string pendingThinking;
    std::vector<store::ToolCall> pendingCalls;
    bool failed = false;
    std::optional<base::Error> untoldFailure;
};

}  // namespace ui
