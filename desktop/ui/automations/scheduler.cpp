// The list of automations. Their runs: scheduler_runs.cpp.
#include "desktop/ui/automations/scheduler.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/files/files.h"
#include "base/log.h"
#include "base/text.h"

namespace ui {

Scheduler::Scheduler(SchedulerOptions given) : options(std::move(given)) {
    for (auto& task : LoadScheduledTasks(options.Path)) {
        unsaved = unsaved || task.Unfinished;
        RecordUnfinished(task);
        tasks[task.ID] = task;
    }
}

Scheduler::~Scheduler() { Quit(); }

base::Result<ScheduleState> Scheduler::Add(const ScheduleChange& spec) {
    std::lock_guard lock(mu);
    auto task = TRY(NewScheduledTask(spec, options.Now()));
    if (std::ssize(tasks) >= MaxSchedules)
        return base::Error(
            ErrScheduleLimit,
            fmt::format("there are already {} schedules; delete some you no longer need first", MaxSchedules));
    TRY(roomForActiveLocked());
    tasks[task.ID] = task;
    if (const auto saved = persistLocked(); !saved) {
        tasks.erase(task.ID);
        return saved.error();
    }
    options.OnChange();
    return ScheduleState{task};
}

base::Result<ScheduleState> Scheduler::Update(const std::string& id, const ScheduleChange& change) {
    std::lock_guard lock(mu);
    auto& task = *TRY(findLocked(id));
    auto changed = TRY(Changed(task, change, options.Now()));
    if (changed.IsActive() && !task.IsActive()) TRY(roomForActiveLocked());
    if (changed.Paused && !task.Paused) pending.erase(id);
    // A cause that waits goes where the automation's runs go now.
    if (const auto waiting = pending.find(id); waiting != pending.end() && changed.ChatID != task.ChatID)
        waiting->second.ChatID = changed.ChatID;
    task = std::move(changed);
    options.OnChange();
    TRY(persistChangeLocked());
    return stateLocked(task);
}

base::Result<ScheduleState> Scheduler::RegenerateSecret(const std::string& id) {
    std::lock_guard lock(mu);
    auto& task = *TRY(findLocked(id));
    if (task.Trigger() != trigger::Webhook) return ErrNotWebhook;
    task.Secret = NewHookSecret();
    TRY(persistChangeLocked());
    return stateLocked(task);
}

base::Result<> Scheduler::Delete(const std::string& id) {
    if (TRY(remove([&](const ScheduledTask& task) { return task.ID == id; })) == 0) TRY(State(id));
    return {};
}

void Scheduler::DeleteForChat(const std::string& chatID) {
    if (chatID.empty()) return;
    (void)remove([&](const ScheduledTask& task) { return task.ChatID == chatID; });  // saved later, then
}

base::Result<std::size_t> Scheduler::remove(const std::function<bool(const ScheduledTask&)>& matches) {
    std::vector<std::shared_ptr<base::Context>> toCancel;
    std::unique_lock lock(mu);
    const auto count = std::erase_if(tasks, [&](const auto& entry) {
        if (!matches(entry.second)) return false;
        pending.erase(entry.first);
        if (const auto run = running.find(entry.first); run != running.end())
            toCancel.push_back(run->second.Ctx);
        return true;
    });
    const auto saved = count > 0 ? persistChangeLocked() : base::Result<>();
    lock.unlock();
    for (const auto& run : toCancel) run->Cancel();
    TRY(saved);
    return count;
}

base::Result<ScheduleState> Scheduler::State(const std::string& id) {
    std::lock_guard lock(mu);
    return stateLocked(*TRY(findLocked(id)));
}

std::vector<ScheduleState> Scheduler::States() {
    std::vector<ScheduleState> states;
    {
        std::lock_guard lock(mu);
        for (const auto& [id, task] : tasks) states.push_back(stateLocked(task));
    }
    std::ranges::stable_sort(states, [](const ScheduledTask& a, const ScheduledTask& b) {
        if (a.Done || b.Done) return a.Done == b.Done ? a.LastRun > b.LastRun : b.Done;
        return a.Paused == b.Paused ? SoonestFirst(a, b) : b.Paused;
    });
    return states;
}

base::Result<ScheduledTask*> Scheduler::findLocked(const std::string& id) {
    if (const auto found = tasks.find(id); found != tasks.end()) return &found->second;
    return base::Error(ErrNoScheduledTask, fmt::format("{} {}", ErrNoScheduledTask.Text, text::Quote(id)));
}

ScheduleState Scheduler::stateLocked(const ScheduledTask& task) const {
    const bool runs = running.contains(task.ID);
    return {task, runs, pending.contains(task.ID), !runs && chatBusyLocked(task)};
}

base::Result<> Scheduler::roomForActiveLocked() const {
    if (std::ranges::count_if(tasks, [](const auto& entry) { return entry.second.IsActive(); }) <
        MaxActiveSchedules)
        return {};
    return base::Error(ErrScheduleLimit,
                       fmt::format("there are already {} active schedules, the most Kovo Wenlo "
                                   "keeps; pause or delete one first",
                                   MaxActiveSchedules));
}

// A run that we have admitted takes a while until the others know of it.
bool Scheduler::chatBusyLocked(const ScheduledTask& task) const {
    if (task.Context != run_context::Continue || task.ChatID.empty()) return false;
    return std::ranges::any_of(running, [&](const auto& run) { return run.second.ChatID == task.ChatID; }) ||
           options.ChatBusy(task.ChatID);
}

base::Result<> Scheduler::persistLocked() {
    std::vector<ScheduledTask> list;
    for (const auto& [id, task] : tasks) list.push_back(task);
    const auto saved =
        files::WriteAtomic(options.Path, json::Write(list, {.Indent = 2}), {.Mode = 0600, .FolderMode = 0700});
    unsaved = !saved;
    if (saved) return {};
    base::log::Warn("could not persist scheduled tasks", {{"error", saved.error()}});
    return saved.error().Wrap(ErrNotSaved.Text).WithKind(ErrNotSaved);
}

base::Result<> Scheduler::persistChangeLocked() {
    TRY(persistLocked(), "the change holds for now, but may be lost when Kovo Wenlo quits");
    return {};
}

// The list in memory holds. What could not be saved is tried again with each look for due automations.
void Scheduler::catchUpLocked() {
    if (unsaved) (void)persistLocked();
}

bool SoonestFirst(const ScheduledTask& a, const ScheduledTask& b) {
    const auto key = [](const ScheduledTask& task) {
        return std::tuple(task.NextRun.IsZero(), task.NextRun, std::string_view(task.ID));
    };
    return key(a) < key(b);
}

}  // namespace ui
