/*
 * Guesses token counts in two ways. For single messages the texts and pictures are estimated field
 * by field and added up. For a request, RequestSize gathers the characters of the messages' JSON
 * and converts them once, in Tokens(), with the pictures' tokens added apart. EstimateSentTokens
 * and EstimateRequestTokens pass the messages through AsSent first, so shortened output and
 * dropped pictures don't count; RequestSize::Add expects that to have been done.
 */
#include "assistant/run/context/estimate.h"

#include <algorithm>

#include "assistant/run/context/pruning.h"
#include "base/text.h"
#include "picture/picture.h"

namespace assistant {
namespace {

constexpr std::int64_t pixelsPerToken = 750;
constexpr std::int64_t unknownImageTokens = 3'000;

// Empty: none that a request could carry.
std::string formatForEstimate(std::string_view format) {
    // The word json counts with its quotes, as six characters; other text counts only if it parses
    // as JSON.
    format = text::Trim(format);
    if (format == "json") return R"("json")";
    return !format.empty() && json::Parse(format) ? std::string(format) : "";
}

}  // namespace

std::int64_t EstimateImageTokens(const std::vector<sdk::ImageData>& images) {
    std::int64_t tokens = 0;
    for (const auto& image : images) {
        if (image.Bytes.empty()) continue;
        const auto size = picture::Measure(image.Bytes);
        // Widened before multiplying, as the product could overflow an int. 20 by 20 pixels give
        // 400 / 750 = 0, so a measured picture costs at least 1.
        tokens += size ? std::max<std::int64_t>(std::int64_t{size->Width} * size->Height / pixelsPerToken, 1)
                       : unknownImageTokens;
    }
    return tokens;
}

std::int64_t EstimateMessageTokens(const sdk::Message& message) {
    auto tokens = EstimateTokens(message.Role) + EstimateTokens(message.Content) +
                  EstimateTokens(message.Thinking) + EstimateTokens(message.ToolName) +
                  EstimateTokens(message.ToolCallID) + EstimateImageTokens(message.Images);
    for (const auto& call : message.ToolCalls)
        tokens += EstimateTokens(call.Function.Name) + EstimateTokens(call.Function.Arguments.String());
    return tokens;
}

std::int64_t EstimateSentTokens(MessageSpan messages) {
    std::int64_t tokens = 0;
    for (const auto& message : AsSent(messages)) tokens += EstimateMessageTokens(message);
    return tokens;
}

void RequestSize::Add(const sdk::Message& sent) {
    if (!sent.Images.empty()) {
        imageTokens += EstimateImageTokens(sent.Images);
        // The pictures are already counted by size and must not count again as text. Without them
        // the copy passes the test above, so this recurses just once.
        auto words = sent;
        words.Images.clear();
        return Add(words);
    }
    messages++;
    runes += RuneCount(json::Write(sent));
}

// Counts {"messages":[…],"tools":[…],"format":…} without writing it.
std::int64_t RequestSize::Tokens(std::string_view systemPrompt, const sdk::Tools& tools,
                                 std::string_view format) const {
    // A copy, so that the system prompt counts for this call only and the running size stays as it
    // was.
    auto all = *this;
    if (systemPrompt = text::Trim(systemPrompt); !systemPrompt.empty())
        all.Add({.Role = "system", .Content = std::string(systemPrompt)});

    std::int64_t members = 0;  // each with its key's quotes, a colon, and the comma or the brace after it
    const auto member = [&](std::string_view key, std::int64_t value) {
        // For "format":"json" that is 6 + 6 + 4 = 16.
        members += std::ssize(key) + value + 4;
    };
    // Two brackets and a comma between neighbours: n messages need n + 1 characters more.
    if (all.messages > 0) member("messages", 1 + all.runes + all.messages);
    if (!tools.empty()) member("tools", RuneCount(sdk::String(tools)));
    if (const auto written = formatForEstimate(format); !written.empty()) member("format", RuneCount(written));
    return TokensOf(1 + members) + imageTokens;
}

std::int64_t EstimateRequestTokens(std::string_view systemPrompt, MessageSpan messages, const sdk::Tools& tools,
                                   std::string_view format) {
    RequestSize size;
    for (const auto& message : AsSent(messages)) size.Add(message);
    return size.Tokens(systemPrompt, tools, format);
}

}  // namespace assistant
