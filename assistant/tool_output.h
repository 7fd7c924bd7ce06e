// What a tool has said, until it is known how much of it the conversation takes. Nobody else cuts an output.
// Lengths are characters.
#pragma once
#include <cstdint>
#include <string>
#include <string_view>

#include "assistant/tool.h"

namespace assistant {

inline constexpr std::int64_t ToolOutputLimit = 50'000;

class ToolOutput {
public:
    // `saveIn`: where the whole is kept once it is cut (saved_outputs.h); empty: nowhere.
    ToolOutput(std::string tool, ToolResult result, std::string saveIn = {});

    void Add(std::string_view paragraph);  // behind the output, and never cut
    std::string Within(std::int64_t runes);

private:
    std::string shorten(const Passage& passage, std::string_view text, std::int64_t runes);
    std::string savedHint();

    std::string tool;
    ToolResult result;
    std::string saveIn;
    std::string after;
};

inline constexpr std::string_view NarrowerHint =
    "Use a narrower command, line range, or search query if more detail is needed.";

}  // namespace assistant
