// What a chat keeps beside its messages: its folder, its plan and its usage. Nothing is kept for a blank id.
// What can't be read counts as absent, and what can't be saved is only logged.
#pragma once
#include <optional>
#include <string>
#include <vector>

#include "desktop/store/store.h"

namespace assistant {
struct Event;
}

namespace ui {

using Plan = std::vector<store::ChatPlanItem>;

// The ToolName of a user message that a background task wrote.
inline constexpr auto NoticeToolName = "task_notification";
// Whether the person wrote it. The page counts turns by the same rule.
bool IsUserTurn(const store::Message& message);

store::ChatTaskState SavedChatState(store::Store& store, const std::string& chatID);
void SaveChatPlan(store::Store& store, const std::string& chatID, const Plan& plan);
void SaveChatWorkspace(store::Store& store, const std::string& chatID, const std::string& folder);

// As the plan stands when no run works on it. False: no step was in progress.
bool MarkInterrupted(Plan& plan);

std::optional<store::ChatUsage> SavedChatUsage(store::Store& store, const std::string& chatID);
// The new usage; none for an event that doesn't count.
std::optional<store::ChatUsage> RecordChatUsage(store::Store& store, const std::string& chatID,
                                                const assistant::Event& event);

struct TaskFolder {
    std::string Folder;   // to show
    std::string Missing;  // the saved one, when it is gone
};
// For a folder that is gone: the nearest one above it, unless that is as wide as the home folder.
TaskFolder ResolveTaskFolder(std::string_view saved);

}  // namespace ui
