// How much of a tool's output enters the conversation. What is left out stays in a temporary file, where the
// model can read it. Lengths are characters.
#pragma once
#include <cstdint>
#include <string>
#include <string_view>

#include "sdk/message.h"

namespace assistant {

inline constexpr std::int64_t ToolOutputLimit = 60'000;

// Its beginning and its end, around a marker.
std::string TruncateToolOutput(std::string_view output, std::int64_t runes);
// For messages from anywhere, such as a stored conversation. Others than a tool's stay as they are.
void LimitToolOutput(sdk::Message& message);

// The answer to a call. An output that is longer than the limit is cut and saved.
sdk::Message ToolMessage(const sdk::ToolCall& call, std::string_view output,
                         std::int64_t limit = ToolOutputLimit);

// The room that is left in the context, in tokens.
struct ToolOutputBudget {
    std::int64_t Window = 0;  // a small one has a lower limit for each output
    std::int64_t Budget = 0;  // that the prompt has to stay below; 0: none
    std::int64_t Used = 0;
    std::int64_t Least = 0;  // characters: of a longer output it is all omitted rather than cut to fewer
};
sdk::Message ToolMessageWithBudget(const sdk::ToolCall& call, std::string_view output,
                                   const ToolOutputBudget& room);
// There was no room for any of it.
bool ToolOutputFullyOmitted(const sdk::Message& message);

// Whether an output is set aside, after a batch has kept so many characters of its other outputs.
bool TooLargeToKeep(std::int64_t runes, std::int64_t kept);
// Sets it aside, and gives what stands for it; the output itself when it can't be saved.
std::string PersistToolResult(std::string_view runID, const sdk::ToolCall& call, std::string output);

}  // namespace assistant
