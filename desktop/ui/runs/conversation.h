// Stored messages as the model gets them, and the other way round.
#pragma once
#include <string>
#include <vector>

#include "assistant/tools/plan/todo_list.h"
#include "desktop/store/chat.h"
#include "sdk/message.h"

namespace ui {

// Roles of stored messages that no conversation with a model has (schema.sql).
inline constexpr auto SummaryRole = "summary", RemarkRole = "remark", StopRole = "stop";

// What a stop says that isn't the person's: the program was quit, say, or has crashed.
inline constexpr auto CutOff = "This was cut off here, before it was finished.";

// Around what a message tells the model of the plan that the last run has left.
inline constexpr std::string_view SavedPlanOpening = "<saved_plan>", SavedPlanClosing = "</saved_plan>";

struct Conversation {
    std::vector<sdk::Message> Messages;
    std::vector<tools::TodoItem> Shelved;  // the last finished plan, which can still be extended
};
// From the latest summary on, and without the calls that wrote earlier plans: the model would take those for
// work that is still to do. Pictures are references, as KeepImages makes them (step_media.h).
Conversation ConversationOf(const std::vector<store::Message>& stored);

store::ToolCall StoredToolCall(const sdk::ToolCall& call);

// The plan that the conversation's own calls of todo_write lead to; none when none of them worked.
std::optional<std::vector<tools::TodoItem>> LastTodoWrite(const std::vector<sdk::Message>& messages);

}  // namespace ui
