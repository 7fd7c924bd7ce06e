#include "cli/tui/chat/conversation.h"

#include "assistant/truncate.h"

namespace cli::tui::chat {
namespace {

using assistant::ApproximateTokens, assistant::RuneCount, assistant::TokensOf;

std::int64_t tokensOf(const sdk::ToolCall& call) {
    return ApproximateTokens(call.Function.Name) + ApproximateTokens(call.Function.Arguments.String());
}

// How many messages stand before the tools' results at the end.
std::size_t beforeResults(const std::vector<sdk::Message>& messages) {
    auto count = messages.size();
    while (count > 0 && messages[count - 1].Role == "tool") count--;
    return count;
}

}  // namespace

Conversation::Conversation(std::vector<sdk::Message> earlier) {
    for (auto& message : earlier) Add(std::move(message));
}

void Conversation::Add(sdk::Message message) {
    contentRunes = RuneCount(message.Content);
    thinkingRunes = RuneCount(message.Thinking);
    tokens += TokensOf(contentRunes) + TokensOf(thinkingRunes) + ApproximateTokens(message.Role) +
              ApproximateTokens(message.ToolName) + ApproximateTokens(message.ToolCallID);
    for (const auto& call : message.ToolCalls) tokens += tokensOf(call);
    messages.push_back(std::move(message));
}

sdk::Message& Conversation::answer() {
    if (messages.empty() || messages.back().Role != "assistant") Add({.Role = "assistant"});
    return messages.back();
}

void Conversation::grow(std::string& piece, std::int64_t& runes, std::string_view text) {
    piece += text;
    tokens -= TokensOf(runes);
    runes += RuneCount(text);
    tokens += TokensOf(runes);
}

void Conversation::AddText(std::string_view text) { grow(answer().Content, contentRunes, text); }
void Conversation::AddThinking(std::string_view text) { grow(answer().Thinking, thinkingRunes, text); }

void Conversation::AddCalls(const std::vector<sdk::ToolCall>& calls) {
    for (const auto& call : calls) {
        answer().ToolCalls.push_back(call);
        tokens += tokensOf(call);
    }
}

bool Conversation::EndsWithCalls() const { return !messages.empty() && !messages.back().ToolCalls.empty(); }

bool Conversation::AwaitsResults() const {
    const auto asked = beforeResults(messages);
    return asked > 0 && messages[asked - 1].ToolCalls.size() > messages.size() - asked;
}

void Conversation::DropUnfinishedRound() {
    if (AwaitsResults() || (!messages.empty() && messages.back().Role == "assistant"))
        CutTo(beforeResults(messages) - 1);
}

void Conversation::CutTo(std::size_t count) {
    if (count < messages.size()) messages.resize(count);
    *this = Conversation(std::move(messages));
}

}  // namespace cli::tui::chat
