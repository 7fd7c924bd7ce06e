// The messages that the model is sent, kept up with while a run streams, and how many tokens they may be.
#pragma once
#include <cstdint>
#include <string_view>
#include <vector>

#include "sdk/message.h"

namespace cli::tui::chat {

class Conversation {
public:
    explicit Conversation(std::vector<sdk::Message> messages = {});

    const std::vector<sdk::Message>& Messages() const { return messages; }
    std::int64_t Tokens() const { return tokens; }  // a running sum: asking costs nothing

    void Add(sdk::Message message);
    // These go to the model's message at the end, which they begin when there is none.
    void AddText(std::string_view text);
    void AddThinking(std::string_view text);
    void AddCalls(const std::vector<sdk::ToolCall>& calls);

    bool EndsWithCalls() const;
    bool AwaitsResults() const;  // of calls in the model's latest message
    // After a stop: without the round that did not come to its end. Models refuse a call without a result.
    void DropUnfinishedRound();
    void CutTo(std::size_t count);

private:
    sdk::Message& answer();
    void grow(std::string& piece, std::int64_t& runes, std::string_view text);

    std::vector<sdk::Message> messages;
    std::int64_t tokens = 0;
    std::int64_t contentRunes = 0, thinkingRunes = 0;  // of the last message
};

}  // namespace cli::tui::chat
