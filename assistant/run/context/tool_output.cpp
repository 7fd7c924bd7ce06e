#include "assistant/run/context/tool_output.h"

#include <fmt/format.h>

#include <algorithm>

#include "assistant/run/context/estimate.h"
#include "base/files/files.h"
#include "base/files/folders.h"
#include "base/random.h"
#include "base/text.h"
#include "base/text_forms.h"

namespace assistant {
namespace {

constexpr std::string_view narrowerHint =
    "Use a narrower command, line range, or search query if more detail is needed.";
constexpr std::string_view omittedOpening =
    "[tool output truncated: output omitted because the context is full;";
constexpr std::string_view markerOpening = "\n\n[tool output truncated: showing first ~";
constexpr std::int64_t longestMarker = 1'500;  // with a saved file's path
constexpr std::int64_t marginTokens = 64;

constexpr std::int64_t longestKept = 50'000, longestBatch = 200'000;
constexpr std::int64_t keptAtEachEnd = 2'500;  // of an output that is set aside

std::string cut(std::string_view output, std::int64_t runes, std::string_view hint) {
    return Truncate(output, {.MaxRunes = runes,
                             .KeepTail = true,
                             .HeadPercent = 75,
                             .Label = "tool output",
                             .HintText = hint,
                             .OmittedText = omittedOpening});
}

bool longerThan(std::string_view output, std::int64_t runes) {
    return std::ssize(output) > runes && RuneCount(output) > runes;
}

std::int64_t limitFor(std::int64_t window) {
    if (window < 1 || window > 8'192) return ToolOutputLimit;
    return window <= 4'096 ? 3'200 : 6'000;
}

// The model chooses these names.
std::string sanitizePathComponent(std::string_view name) {
    return name.empty() ? "result" : text::PlainName(name);
}

base::Result<std::string> spillToolOutput(std::string_view tool, std::string_view output) {
    const auto name =
        fmt::format("kovowenlo-{}-output-{}", text::PlainName(tool, '-'), base::Hex(base::RandomBytes(6)));
    return files::WriteUnderFreeName(files::Join(files::TemporaryFolder(), name), ".txt", output, 0600);
}

base::Result<std::string> saveToolResult(std::string_view runID, std::string_view callID,
                                         std::string_view output) {
    const auto folder =
        files::Join(files::TemporaryFolder(), "kovowenlo-tool-results/" + sanitizePathComponent(runID));
    TRY(files::MakeFolders(folder, 0700));
    // Some models give every call the same id, and an earlier message still names the earlier file.
    return files::WriteUnderFreeName(files::Join(folder, sanitizePathComponent(callID)), ".txt", output, 0600);
}

sdk::Message answerTo(const sdk::ToolCall& call, std::string content) {
    return {
        .Role = "tool", .Content = std::move(content), .ToolName = call.Function.Name, .ToolCallID = call.ID};
}

}  // namespace

std::string TruncateToolOutput(std::string_view output, std::int64_t runes) {
    return cut(output, runes, narrowerHint);
}

void LimitToolOutput(sdk::Message& message) {
    if (message.Role != "tool" || !longerThan(message.Content, ToolOutputLimit)) return;
    // An output that was cut is longer than the limit by its marker. A second cut would take out just that
    // marker, and tell the model that next to nothing is missing.
    if (message.Content.contains(markerOpening) &&
        !longerThan(message.Content, ToolOutputLimit + longestMarker))
        return;
    message.Content = TruncateToolOutput(message.Content, ToolOutputLimit);
}

sdk::Message ToolMessage(const sdk::ToolCall& call, std::string_view output, std::int64_t limit) {
    std::string hint(narrowerHint);
    if (limit > 0 && longerThan(output, limit))
        if (const auto path = spillToolOutput(call.Function.Name, output))
            hint += " The full output was saved to " + *path +
                    "; read or search that file if the omitted part matters.";
    return answerTo(call, cut(output, limit, hint));
}

sdk::Message ToolMessageWithBudget(const sdk::ToolCall& call, std::string_view output,
                                   const ToolOutputBudget& room) {
    const auto limit = limitFor(room.Window);
    auto message = ToolMessage(call, output, limit);
    if (room.Budget <= 0 || room.Used + EstimateMessageTokens(message) < room.Budget) return message;
    const auto tokens = room.Budget - room.Used - EstimateMessageTokens(answerTo(call, "")) - marginTokens;
    const auto runes = std::min(limit, tokens * RunesPerToken);
    return answerTo(call, TruncateToolOutput(output, runes < std::min(limit, room.Least) ? 0 : runes));
}

bool ToolOutputFullyOmitted(const sdk::Message& message) { return message.Content.starts_with(omittedOpening); }

bool TooLargeToKeep(std::int64_t runes, std::int64_t kept) {
    return runes > longestKept || (runes > 2 * keptAtEachEnd && runes + kept > longestBatch);
}

std::string PersistToolResult(std::string_view runID, const sdk::ToolCall& call, std::string output) {
    const auto path = saveToolResult(runID, call.ID, output);
    if (!path) return output;
    const auto runes = RuneCount(output);
    auto note = fmt::format(
        "[The {} output was {} characters — too large to keep in context. The COMPLETE output is saved at {}; "
        "read that file (or search it) if you need the elided middle.]\n\n{}",
        call.Function.Name, runes, *path, text::CutRunes(output, keptAtEachEnd));
    if (runes > 2 * keptAtEachEnd)
        note += fmt::format("\n\n[... {} characters elided; full output at {} ...]\n\n{}",
                            runes - 2 * keptAtEachEnd, *path, LastRunes(output, keptAtEachEnd));
    return note;
}

}  // namespace assistant
