// Writes one run into its chat: whole messages, never single words.
#pragma once
#include <mutex>
#include <optional>
#include <string>
#include <vector>

#include "assistant/event.h"
#include "desktop/ui/runs/chat_state.h"
#include "desktop/ui/runs/conversation.h"
#include "desktop/ui/runs/step_media.h"

namespace ui {

// With a blank chat id it loads nothing and records nothing. A message that can't be stored is lost, and the
// run goes on. Safe to use from several threads.
class AgentHistory {
public:
    AgentHistory(store::Store& store, std::string chatID, std::string model);

    Conversation LoadConversation(Sight model);  // empty when the chat can't be read

    // Before the run or in the middle of it. Gives the message's number in the store; 0: it is not there.
    std::int64_t RecordUser(const std::string& prompt, std::vector<sdk::ImageData> pictures = {});
    void RecordSent(const std::string& text);       // what the model is given for the latest of them
    void RecordRemark(const std::string& text);     // what the program has told the model in the midst of a run
    base::Result<> TakeBack(std::int64_t message);  // and what was stored after it
    void Observe(const assistant::Event& event);
    void RecordPlan(const Plan& plan);  // one that has ended
    // By the person, unless it is `CutOff`. A run that has ended by then was not stopped.
    void RecordStop(const std::string& how = "");
    void Close();  // nothing is recorded afterwards

    // For the model, from now on this stands for all that was loaded. Refuses when the chat has gone on since.
    base::Result<> RecordSummary(std::vector<sdk::Message> conversation);

    // Why the first message was lost. Given once: the person is to be told.
    std::optional<base::Error> TakeFailure();

private:
    void flushAssistantLocked();
    base::Result<> ensureChatLocked();
    void hideArgumentsLocked(const assistant::Event& finished);
    std::int64_t appendLocked(const store::Message& message);
    std::int64_t appendSummaryLocked(std::vector<sdk::Message> conversation, const std::string& why = {});

    store::Store& store;
    const std::string chatID;
    const std::string model;

    // Guarded by mu, which is held while a message is written, so that they keep their order.
    std::mutex mu;
    bool recording;
    bool chatExists = false;
    std::int64_t lastLoaded = 0;  // the number of the last message
    std::int64_t lastSaid = 0;    // the number of the person's last message
    std::string pendingText;
    bool roundEnded = false;  // since its last word
    bool ended = false;       // the run, by itself
    std::string pendingThinking;
    std::vector<store::ToolCall> pendingCalls;
    bool failed = false;
    std::optional<base::Error> untoldFailure;
};

}  // namespace ui
