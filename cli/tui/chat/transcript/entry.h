// One thing that the transcript shows.
#pragma once
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "assistant/tool.h"

namespace cli::tui::chat {

enum class Role {
    User,
    Assistant,
    Thinking,
    Tool,
    ToolGroup,  // finished calls, folded
    Error,
    System,  // a notice
    Slash,   // a command's output, as Markdown
    Report,  // the same, laid out with blanks
    CompactionSummary,
};
std::string_view String(Role role);  // "user", "compaction_summary"

enum class ToolStatus { Queued, Approval, Running, Done, Error, Denied, Disabled };

struct Entry {
    chat::Role Role = Role::System;
    std::string Content;  // of a call: its result
    bool Open = false;    // it still changes: text streams, or a call has no result yet

    std::int64_t Tokens = 0;  // of thinking

    // A call.
    std::string Tool;
    std::string ToolID;
    assistant::Arguments Args;
    ToolStatus Status = ToolStatus::Done;
    std::string Err;
    bool InFull = false;  // it waits for approval with others, so the prompt does not show it

    std::vector<Entry> Tools;  // of a group

    void Finish(ToolStatus status, std::string result, std::string error);  // a call
};

std::vector<Entry> EntriesFromMessages(const std::vector<sdk::Message>& messages);
// With the calls of each group in its place.
std::vector<const Entry*> Unfolded(const std::vector<Entry>& entries);

}  // namespace cli::tui::chat
