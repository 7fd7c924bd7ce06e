/*
 * Decides how much of a tool's output a message may carry. WithinRoom takes the limit for the
 * window and the batch, tries the output at that length, and cuts it further or gives it up when
 * the prompt would reach its budget. LimitToolOutput does the simpler job for messages that
 * already exist.
 */
#include "assistant/run/context/tool_output.h"

#include <fmt/format.h>

#include <algorithm>

#include "assistant/run/context/estimate.h"
#include "base/text.h"

namespace assistant {
namespace {

constexpr std::int64_t longestStored =
    61'500;  // conversations of earlier versions hold cut outputs of that size
constexpr std::int64_t mostOfABatch = 200'000, leastOfEach = 5'000;
constexpr std::int64_t marginTokens = 64;

std::string cut(std::string_view output, std::int64_t runes, std::string_view hint) {
    return Truncate(output,
                    {.MaxRunes = runes,
                     .KeepTail = true,
                     .HeadPercent = 75,
                     .Label = "tool output",
                     .HintText = hint,
                     .OmittedText = "[tool output truncated: output omitted because the context is full;"});
}

// The bytes come first, as they are known without a walk through the text.
bool longerThan(std::string_view output, std::int64_t runes) {
    return std::ssize(output) > runes && RuneCount(output) > runes;
}

std::int64_t limitFor(const ToolOutputRoom& room) {
    const auto usual = room.Window < 1 || room.Window > 8'192 ? ToolOutputLimit
                       : room.Window <= 4'096                 ? 3'200
                                                              : 6'000;
    // With 180,000 characters kept, the next output may have 20,000. From 195,000 on each still
    // gets 5,000, unless a small window allows less.
    return std::min(usual, std::max(mostOfABatch - room.Kept, leastOfEach));
}

}  // namespace

std::optional<std::string> WithinRoom(ToolOutput& output, const sdk::ToolCall& call,
                                      const ToolOutputRoom& room) {
    const auto limit = limitFor(room);
    auto whole = output.Within(limit);
    if (room.Budget <= 0 || room.Used + EstimateMessageTokens(ToolMessage(call, whole)) < room.Budget)
        return whole;
    // The message costs tokens even when empty, so those and a margin come off first. The result
    // can be negative.
    const auto tokens = room.Budget - room.Used - EstimateMessageTokens(ToolMessage(call, "")) - marginTokens;
    const auto runes = std::min(limit, tokens * RunesPerToken);
    // `Least` counts only up to the limit, or a large one would reject every output. At least one
    // character is needed, so a room of nothing gives none.
    if (runes < std::max<std::int64_t>(std::min(limit, room.Least), 1)) return std::nullopt;
    return output.Within(runes);
}

sdk::Message ToolMessage(const sdk::ToolCall& call, std::string content) {
    return {
        .Role = "tool", .Content = std::move(content), .ToolName = call.Function.Name, .ToolCallID = call.ID};
}

std::string OmittedToolOutput(std::string_view output) { return cut(output, 0, NarrowerHint); }

std::string TruncateToolOutput(std::string_view output, std::int64_t runes) {
    return cut(output, runes, NarrowerHint);
}

void LimitToolOutput(sdk::Message& message) {
    // The threshold lies above the limit, so an output that was cut here, with its marker, is not
    // cut again.
    if (message.Role == "tool" && longerThan(message.Content, longestStored))
        message.Content = TruncateToolOutput(message.Content, ToolOutputLimit);
}

}  // namespace assistant
