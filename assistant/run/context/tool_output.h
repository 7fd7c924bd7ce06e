// How much of a tool's output enters the conversation. Lengths are characters.
#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "assistant/tool_output.h"
#include "sdk/message.h"

namespace assistant {

// The room that is left in the context, in tokens.
struct ToolOutputRoom {
    std::int64_t Window = 0;  // a small one has a lower limit for each output
    std::int64_t Budget = 0;  // that the prompt has to stay below; 0: none
    std::int64_t Used = 0;
    std::int64_t Least = 0;  // characters: of a longer output it is all omitted rather than cut to fewer
    std::int64_t Kept = 0;   // characters of the batch's other outputs
};

// As much of the output as there is room for; none: not worth keeping.
std::optional<std::string> WithinRoom(ToolOutput& output, const sdk::ToolCall& call,
                                      const ToolOutputRoom& room);

// The answer to a call.
sdk::Message ToolMessage(const sdk::ToolCall& call, std::string content);
std::string OmittedToolOutput(std::string_view output);  // stands for all of it

// The beginning and the end of any text, around a marker.
std::string TruncateToolOutput(std::string_view output, std::int64_t runes);
// For messages from anywhere, such as a stored conversation. Others than a tool's stay as they are.
void LimitToolOutput(sdk::Message& message);

}  // namespace assistant
