/*
 * Keeps a team's tasks in one vector behind one mutex. The public methods take the lock and hand
 * back copies, while the helpers ending in Locked expect it to be held already; std::mutex is not
 * recursive, so a helper must not call a public method. Add and Update both build the changed task
 * in changedLocked and store it once every check has passed. Blockers are held as ids and looked
 * up again when needed, so a blocker's new status counts at once.
 */
#include "assistant/tools/team/shared_task_list.h"

#include <algorithm>
#include <set>

#include "base/text.h"

namespace tools {
namespace {

using namespace shared_task_status;

constexpr std::string_view statuses[] = {Pending, InProgress, Completed, Cancelled};

// A blank value can't clear a field, so a task that has an assignee can be handed to another but
// not made unclaimed.
void setUnlessBlank(std::string& field, std::string_view value) {
    if (!text::Trim(value).empty()) field = text::Trim(value);
}

}  // namespace

base::Result<SharedTask> SharedTaskList::Add(const SharedTaskChange& fields) {
    if (text::Trim(fields.Subject).empty()) return base::Error("a task needs a subject");
    std::lock_guard lock(mutex);
    // The new task still has an empty ID here, so its blockers must be older tasks: the first task
    // can't name "t1".
    auto task = TRY(changedLocked({.Status = Pending}, fields));
    // Counting gives unique ids because the list doesn't shrink: after two tasks the next is "t3".
    task.ID = "t" + std::to_string(tasks.size() + 1);
    tasks.push_back(task);
    return task;
}

base::Result<SharedTask> SharedTaskList::Update(std::string_view id, const SharedTaskChange& change) {
    std::lock_guard lock(mutex);
    const auto index = indexLocked(id);
    if (!index) return base::Error("no task " + text::Quote(id));
    const auto task = TRY(changedLocked(tasks[*index], change));
    tasks[*index] = task;
    return task;
}

std::optional<SharedTaskView> SharedTaskList::Get(std::string_view id) const {
    std::lock_guard lock(mutex);
    const auto index = indexLocked(id);
    if (!index) return std::nullopt;
    SharedTaskView view{.Task = tasks[*index], .Unresolved = unresolvedLocked(tasks[*index])};
    for (const auto& other : tasks)
        if (std::ranges::count(other.BlockedBy, view.Task.ID)) view.Blocks.push_back(other.ID);
    return view;
}

std::vector<SharedTask> SharedTaskList::Tasks() const {
    std::lock_guard lock(mutex);
    return tasks;
}

std::vector<SharedTask> SharedTaskList::Startable() const {
    std::lock_guard lock(mutex);
    std::vector<SharedTask> startable;
    for (const auto& task : tasks)
        if (task.Status == Pending && unresolvedLocked(task).empty()) startable.push_back(task);
    return startable;
}

std::optional<std::size_t> SharedTaskList::indexLocked(std::string_view id) const {
    const auto found = std::ranges::find(tasks, text::Trim(id), &SharedTask::ID);
    if (found == tasks.end()) return std::nullopt;
    return static_cast<std::size_t>(found - tasks.begin());
}

base::Result<SharedTask> SharedTaskList::changedLocked(SharedTask task, const SharedTaskChange& change) const {
    setUnlessBlank(task.Status, change.Status);
    if (!text::IsOneOf(task.Status, statuses))
        return base::Error("status must be pending, in_progress, completed or cancelled");
    setUnlessBlank(task.Subject, change.Subject);
    setUnlessBlank(task.Description, change.Description);
    setUnlessBlank(task.Assignee, change.Assignee);
    // An absent list keeps the old blockers, an empty one removes them, and any other replaces
    // them whole.
    if (change.BlockedBy) task.BlockedBy = TRY(blockersLocked(task.ID, *change.BlockedBy));
    return task;
}

// Checked, sorted, and each once.
base::Result<std::vector<std::string>> SharedTaskList::blockersLocked(
    const std::string& id, const std::vector<std::string>& given) const {
    std::set<std::string> ids;
    for (const auto& entry : given) {
        const auto index = indexLocked(entry);
        if (!index) return base::Error("no task " + text::Quote(entry) + " to depend on");
        if (tasks[*index].ID == id) return base::Error("a task cannot block itself");
        // The stored ID goes in rather than the text given, so "t2" and " t2 " become one entry.
        // The set sorts as text, which puts "t10" before "t2".
        ids.insert(tasks[*index].ID);
    }
    std::vector<std::string> blockers(ids.begin(), ids.end());
    if (leadsToLocked(blockers, id)) return base::Error("that dependency would create a cycle");
    return blockers;
}

// Whether `goal` is among these tasks, their blockers, or theirs in turn.
bool SharedTaskList::leadsToLocked(std::vector<std::string> ids, const std::string& goal) const {
    std::set<std::string> seen;
    while (!ids.empty()) {
        // The lookup is dereferenced unchecked, so callers must pass ids that exist. Marking tasks
        // as seen keeps shared blockers from being walked twice.
        const auto& task = tasks[*indexLocked(ids.back())];
        ids.pop_back();
        if (seen.insert(task.ID).second) ids.insert(ids.end(), task.BlockedBy.begin(), task.BlockedBy.end());
    }
    return seen.contains(goal);
}

std::vector<std::string> SharedTaskList::unresolvedLocked(const SharedTask& task) const {
    auto blockers = task.BlockedBy;
    std::erase_if(blockers, [&](const std::string& id) {
        const auto& status = tasks[*indexLocked(id)].Status;
        return status == Completed || status == Cancelled;
    });
    return blockers;
}

}  // namespace tools
