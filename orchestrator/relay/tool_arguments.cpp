#include "orchestrator/relay/tool_arguments.h"

#include <fmt/format.h>

#include "base/log.h"
#include "base/text.h"
#include "sdk/chat_failure.h"

namespace orchestrator {

base::Result<sdk::ToolCallFunctionArguments> unmarshalToolArguments(std::string_view text) {
    if (text::Trim(text).empty()) text = "{}";
    auto arguments = json::Read<sdk::ToolCallFunctionArguments>(text);
    if (arguments) return arguments;

    if (auto escaped = escapeControlCharsInStrings(text); escaped.changed) {
        if (auto repaired = json::Read<sdk::ToolCallFunctionArguments>(escaped.text)) {
            base::log::Info("repaired a tool call's arguments: control characters inside strings were escaped");
            return repaired;
        }
    }
    auto& why = arguments.error();
    if (!why.Is(json::ErrEndsEarly)) return why;
    return why.WithKind(errArgumentsEndEarly)
        .WithText(fmt::format("{}: {}", errArgumentsEndEarly.Text, why.Text()));
}

escapedText escapeControlCharsInStrings(std::string_view text) {
    escapedText out;
    out.text.reserve(text.size());
    bool inString = false, escaping = false;
    while (!text.empty()) {
        auto rune = text::FirstRune(text);
        text.remove_prefix(rune.Size);
        if (inString && !escaping && rune.Value < 0x20) {
            switch (rune.Value) {
            case '\t':
                out.text += "\\t";
                break;
            case '\n':
                out.text += "\\n";
                break;
            case '\r':
                out.text += "\\r";
                break;
            default:
                fmt::format_to(std::back_inserter(out.text), "\\u{:04x}", static_cast<unsigned>(rune.Value));
            }
            out.changed = true;
            continue;
        }
        text::AppendRune(out.text, rune.Value);
        if (escaping)
            escaping = false;
        else if (inString && rune.Value == '\\')
            escaping = true;
        else if (rune.Value == '"')
            inString = !inString;
    }
    return out;
}

base::Result<std::vector<sdk::ToolCall>> fromOAIToolCalls(std::vector<oaiToolCall> calls) {
    std::vector<sdk::ToolCall> out;
    for (auto& call : calls) {
        auto arguments = unmarshalToolArguments(call.function.arguments);
        if (!arguments)
            return arguments.error().WithText("invalid tool call arguments").WithKind(sdk::ErrAnswerCutOff);
        out.push_back(
            {.ID = std::move(call.id),
             .Function = {.Name = std::move(call.function.name), .Arguments = *std::move(arguments)}});
    }
    return out;
}

}  // namespace orchestrator
