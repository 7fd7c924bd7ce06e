// A team's board of work: tasks with an owner, and an order between them. Anybody may change any task.
#pragma once
#include <mutex>
#include <optional>
#include <string>
#include <vector>

#include "base/json/json.h"

namespace tools {

namespace shared_task_status {
inline constexpr auto Pending = "pending", InProgress = "in_progress", Completed = "completed",
                      Cancelled = "cancelled";
}

struct SharedTask {
    std::string ID;  // "t1", "t2"…
    std::string Subject;
    std::string Description;
    std::string Status;
    std::string Assignee;                // empty: unclaimed
    std::vector<std::string> BlockedBy;  // sorted ids of the tasks that must finish first
};
constexpr auto JsonFields(const SharedTask&) {
    return json::Fields{
        json::Field("id", &SharedTask::ID),
        json::Field("subject", &SharedTask::Subject),
        json::Field("description", &SharedTask::Description, json::WhenSet),
        json::Field("status", &SharedTask::Status),
        json::Field("assignee", &SharedTask::Assignee, json::WhenSet),
        json::Field("blockedBy", &SharedTask::BlockedBy, json::WhenSet),
    };
}

// What is blank or absent stays as it is.
struct SharedTaskChange {
    std::string Status{};
    std::string Subject{};
    std::string Description{};
    std::string Assignee{};
    std::optional<std::vector<std::string>> BlockedBy{};
};

// A task as it stands among the others.
struct SharedTaskView {
    SharedTask Task;
    std::vector<std::string> Blocks{};      // the tasks that name it
    std::vector<std::string> Unresolved{};  // of its blockers: neither completed nor cancelled
};

// Safe to use from several threads. After an error nothing has changed.
class SharedTaskList {
public:
    base::Result<SharedTask> Add(const SharedTaskChange& fields);  // needs a subject
    base::Result<SharedTask> Update(std::string_view id, const SharedTaskChange& change);

    std::optional<SharedTaskView> Get(std::string_view id) const;
    std::vector<SharedTask> Tasks() const;      // the oldest first
    std::vector<SharedTask> Startable() const;  // pending, and blocked by nothing unresolved

private:
    std::optional<std::size_t> indexLocked(std::string_view id) const;
    base::Result<SharedTask> changedLocked(SharedTask task, const SharedTaskChange& change) const;
    base::Result<std::vector<std::string>> blockersLocked(const std::string& id,
                                                          const std::vector<std::string>& given) const;
    bool leadsToLocked(std::vector<std::string> ids, const std::string& goal) const;
    std::vector<std::string> unresolvedLocked(const SharedTask& task) const;

    // Guarded by mutex.
    mutable std::mutex mutex;
    std::vector<SharedTask> tasks;  // "t1" first; none is ever removed, so every blocker is among them
};

}  // namespace tools
