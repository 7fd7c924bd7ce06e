// How many tokens messages and requests will cost, guessed from their characters and their pictures' sizes.
#pragma once
#include <cstdint>
#include <span>
#include <string_view>
#include <vector>

#include "assistant/truncate.h"
#include "sdk/message.h"
#include "sdk/tool.h"

namespace assistant {

using Messages = std::vector<sdk::Message>;
using MessageSpan = std::span<const sdk::Message>;

std::int64_t EstimateImageTokens(const std::vector<sdk::ImageData>& images);
std::int64_t EstimateMessageTokens(const sdk::Message& message);  // as it is
std::int64_t EstimateSentTokens(MessageSpan messages);            // as a request would carry them

// The size of a request, added up message by message.
class RequestSize {
public:
    void Add(const sdk::Message& sent);  // as the request carries it
    // With what stands around the messages.
    std::int64_t Tokens(std::string_view systemPrompt, const sdk::Tools& tools, std::string_view format) const;

private:
    std::int64_t messages = 0;
    std::int64_t runes = 0;  // of their JSON, without pictures
    std::int64_t imageTokens = 0;
};

std::int64_t EstimateRequestTokens(std::string_view systemPrompt, MessageSpan messages, const sdk::Tools& tools,
                                   std::string_view format);

}  // namespace assistant
