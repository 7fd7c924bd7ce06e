/*
 * Turns stored messages into entries and closes the entry of a call. EntriesFromMessages remembers
 * the calls by id until their results come; resultEntry then takes the arguments from the call and
 * the outcome from the result. Stored and live calls both end in Finish, which settles the status.
 */
#include "cli/tui/chat/transcript/entry.h"

#include <map>
#include <utility>

#include "assistant/run/context/compactor.h"
#include "base/text.h"
#include "cli/tui/chat/transcript/tool_text.h"

namespace cli::tui::chat {
namespace {

// `call` may be null.
Entry resultEntry(const sdk::Message& result, const sdk::ToolCall* call) {
    Entry entry{.Role = Role::Tool, .Tool = result.ToolName, .ToolID = result.ToolCallID};
    if (call) {
        // Set before Finish, which needs the tool's name to know whether the result is a shell's.
        entry.Tool = call->Function.Name;
        entry.Args = assistant::ArgumentsOf(*call);
    }
    auto status = IsDeniedToolResult(result.Content) ? ToolStatus::Denied : ToolStatus::Done;
    if (result.Content.starts_with("Tool execution disabled")) status = ToolStatus::Disabled;
    entry.Finish(status, result.Content, "");
    return entry;
}

}  // namespace

void Entry::Finish(ToolStatus status, std::string result, std::string error) {
    Open = InFull = false;
    Status = status;
    Content = std::move(result);
    Err = std::move(error);
    // Only Done is looked at again, so a denied or disabled call keeps its status.
    if (const auto failure = ShellFailure(Tool, Content); Status == ToolStatus::Done && !failure.empty()) {
        Status = ToolStatus::Error;
        Err = failure;
    }
}

std::string_view String(Role role) {
    // Indexed by the enum's value: the order must be the same, and Report shares its name with
    // Slash.
    constexpr std::string_view names[] = {"user",  "assistant", "thinking", "tool",  "tool_group",
                                          "error", "system",    "slash",    "slash", "compaction_summary"};
    return names[std::to_underlying(role)];
}

std::vector<Entry> EntriesFromMessages(const std::vector<sdk::Message>& messages) {
    std::vector<Entry> entries;
    const auto add = [&](Role role, const std::string& content) {
        if (!text::Trim(content).empty()) entries.push_back({.Role = role, .Content = content});
    };
    // Points into `messages`. An id that comes again replaces the earlier call, so a result gets
    // the latest one before it.
    std::map<std::string, const sdk::ToolCall*> calls;
    for (const auto& message : messages) {
        if (auto summary = assistant::CompactionSummaryContent(message)) {
            entries.push_back({.Role = Role::CompactionSummary, .Content = *std::move(summary)});
        } else if (message.Role == "assistant") {
            add(Role::Thinking, message.Thinking);
            add(Role::Assistant, message.Content);
            for (const auto& call : message.ToolCalls) calls[call.ID] = &call;
        } else if (message.Role == "tool") {
            // For an unknown id the map adds a null, and the entry has just what the result tells.
            entries.push_back(resultEntry(message, calls[message.ToolCallID]));
        } else {
            add(message.Role == "user" ? Role::User : Role::System, message.Content);
        }
    }
    return entries;
}

// The pointers hold only as long as `entries` is not changed.
std::vector<const Entry*> Unfolded(const std::vector<Entry>& entries) {
    std::vector<const Entry*> all;
    for (const auto& entry : entries) {
        if (entry.Role != Role::ToolGroup) all.push_back(&entry);
        for (const auto& call : entry.Tools) all.push_back(&call);
    }
    return all;
}

}  // namespace cli::tui::chat
