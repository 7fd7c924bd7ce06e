// The plan that is pinned under a chat: a few steps that the person watches being done.
#pragma once
#include <cstdint>
#include <mutex>
#include <string>
#include <vector>

#include "base/json/json.h"

namespace tools {

namespace todo_status {
inline constexpr auto Pending = "pending", InProgress = "in_progress", Completed = "completed";
}

struct TodoItem {
    std::string Content;       // "Run the tests"; names the step, in any letter case
    std::string ActiveForm{};  // "Running the tests"
    std::string Status{};      // in a change it may be empty: as it was, or pending
    bool operator==(const TodoItem&) const = default;
};
constexpr auto JsonFields(const TodoItem&) {
    return json::Fields{
        json::Field("content", &TodoItem::Content),
        json::Field("activeForm", &TodoItem::ActiveForm, json::WhenSet),
        json::Field("status", &TodoItem::Status),
    };
}

enum class PlanAction { New, Add, Update, Advance, Close, Replace };

struct PlanResult {
    std::vector<TodoItem> Items{};  // on screen after the change
    std::vector<TodoItem> Ended{};  // of a list that the change closed; none of them is in progress
    bool Reopened = false;          // a finished list came back onto the screen
    bool Changed = false;
};

// The plan of one run. Safe to use from several threads.
class TodoList {
public:
    std::vector<TodoItem> Items() const;
    // The last finished list, after it has left the screen. It can still be extended.
    std::vector<TodoItem> Shelved() const;
    std::int64_t Generation() const;  // how many lists the changes have begun

    // For the host, before a run: a chat's unfinished plan, or its finished one.
    void Replace(std::vector<TodoItem> steps);
    void Shelve(std::vector<TodoItem> steps);
    // Takes the list off the screen and gives it, if every step is completed.
    std::vector<TodoItem> ShelveFinished();

    // An error tells the model what to send instead; nothing has changed then.
    base::Result<PlanResult> Apply(PlanAction action, std::vector<TodoItem> steps);

private:
    base::Result<PlanResult> applyLocked(PlanAction action, std::vector<TodoItem> steps);
    base::Result<PlanResult> addLocked(const std::vector<TodoItem>& steps);
    base::Result<PlanResult> updateLocked(const std::vector<TodoItem>& steps);
    base::Result<PlanResult> advanceLocked();
    PlanResult replaceLocked(std::vector<TodoItem> steps);
    PlanResult beginLocked(std::vector<TodoItem> steps);
    PlanResult closeLocked();
    base::Error missingLocked(std::string_view action) const;

    // Guarded by mutex. One of the two lists is always empty.
    mutable std::mutex mutex;
    std::vector<TodoItem> items;
    std::vector<TodoItem> shelved;
    std::int64_t generation = 0;
};

}  // namespace tools
