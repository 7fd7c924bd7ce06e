// A tool call's arguments, from the text that the model wrote to the values the agent works with.
#pragma once
#include <string>
#include <string_view>
#include <vector>

#include "base/error.h"
#include "orchestrator/relay/chat_wire.h"
#include "sdk/message.h"

namespace orchestrator {

// The text was cut off; whatever is wrong with it otherwise is another error.
inline constexpr base::ErrorKind errArgumentsEndEarly{"the arguments end before the JSON value does"};
inline constexpr std::string_view tooLongForOneAnswer = "it was too long for one answer";

// Accepts raw line breaks and other control characters inside texts, which models write now and then. No text
// at all is how some of them call a tool that takes nothing.
base::Result<sdk::ToolCallFunctionArguments> unmarshalToolArguments(std::string_view text);

struct escapedText {
    std::string text;
    bool changed = false;
};
escapedText escapeControlCharsInStrings(std::string_view text);

// The calls of a single answer: all of them, or an error.
base::Result<std::vector<sdk::ToolCall>> fromOAIToolCalls(std::vector<oaiToolCall> calls);

}  // namespace orchestrator
