// Keeps the automations and their file, and decides when each runs. Begin with Scheduler.
#pragma once
#include <condition_variable>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <thread>

#include "base/queue.h"
#include "base/threads.h"
#include "desktop/ui/automations/outcome.h"

namespace ui {

inline constexpr std::int64_t MaxSchedules = 200, MaxActiveSchedules = 50, MaxRunningSchedules = 3;

inline constexpr base::ErrorKind ErrNoScheduledTask{"no scheduled task"};
inline constexpr base::ErrorKind ErrAlreadyRunning{"this scheduled task is already running"};
inline constexpr base::ErrorKind ErrPaused{"this automation is paused"};
inline constexpr base::ErrorKind ErrQueueFull{"this automation already has a run going and one waiting"};
inline constexpr base::ErrorKind ErrNotWebhook{"this automation is not started by a webhook"};
inline constexpr base::ErrorKind ErrQuitting{"Kovo Wenlo is quitting; this runs when it is open again"};
inline constexpr base::ErrorKind ErrNotRunning{"this automation is not running"};
inline constexpr base::ErrorKind ErrScheduleLimit{"too many schedules"};  // the text tells which limit
inline constexpr base::ErrorKind ErrNotSaved{"the automations could not be saved"};

struct ScheduleState : ScheduledTask {
    bool Running = false;
    bool Queued = false;    // a cause waits
    bool TaskBusy = false;  // its chat has another run going
};

struct SchedulerOptions {
    std::string Path;
    // One run, in the chat that `task.ChatID` names. Cancelling its Context counts as the person's stop.
    std::function<base::Result<>(base::Context&, const ScheduledTask& task, const RunCause&, RunReport&)>
        Runner;
    // The next three are called under the scheduler's lock.
    std::function<bool(const std::string& chatID)> ChatBusy = [](const std::string&) { return false; };
    std::function<base::Time()> Now = [] { return base::Time::Now().Local(); };
    std::function<base::Time()> LastActivity = Now;  // of the person, for "@idle"
    std::function<void()> OnChange = [] {};          // an automation was made or changed, or has run
};

// Safe to use from several threads.
class Scheduler {
public:
    explicit Scheduler(SchedulerOptions options);  // loads the file
    ~Scheduler();

    void Start();  // from now on it looks for due automations every 30 s, and when woken
    void Wake() { wake.TryPush(true); }
    void FireDue();
    void Quit();                                               // ends every run and starts none
    bool WaitForRuns(base::Context::Clock::time_point until);  // false: some are still going

    // With ErrNotSaved nothing was added. The other changes hold all the same, and are saved later: a full
    // disk must not keep the person from pausing what fills it.
    base::Result<ScheduleState> Add(const ScheduleChange& spec);
    base::Result<ScheduleState> Update(const std::string& id, const ScheduleChange& change);
    base::Result<ScheduleState> RegenerateSecret(const std::string& id);
    base::Result<> Delete(const std::string& id);
    void DeleteForChat(const std::string& chatID);

    base::Result<ScheduleState> State(const std::string& id);
    std::vector<ScheduleState> States();  // the active ones, the paused, the done

    base::Result<ScheduleState> RunNow(const std::string& id,
                                       RunCause cause = {});                // also a paused or finished one
    base::Result<RunCause> Trigger(const std::string& id, RunCause cause);  // as it was admitted or queued
    base::Result<ScheduleState> StopRun(const std::string& id);

private:
    struct admitted {
        std::string ChatID;
        std::shared_ptr<base::Context> Ctx;  // shared: it is cancelled outside the lock
    };

    base::Result<std::size_t> remove(const std::function<bool(const ScheduledTask&)>& matches);
    base::Result<ScheduledTask*> findLocked(const std::string& id);
    ScheduleState stateLocked(const ScheduledTask& task) const;
    base::Result<> roomForActiveLocked() const;
    bool chatBusyLocked(const ScheduledTask& task) const;
    base::Result<> persistLocked();
    base::Result<> persistChangeLocked();
    void catchUpLocked();

    // scheduler_runs.cpp
    std::optional<RunCause> dueLocked(ScheduledTask& task, base::Time now) const;
    base::Result<RunCause> admitLocked(ScheduledTask& task, RunCause cause);
    void startLocked(ScheduledTask& task, const RunCause& cause);
    void run(base::Context& ctx, const ScheduledTask& snapshot, const RunCause& cause);
    void finishLocked(const ScheduledTask& snapshot, RunEnd end, const base::Result<>& result,
                      const RunReport& report);
    void pruneDoneLocked();

    const SchedulerOptions options;
    base::Context life;
    base::Queue<bool> wake{1};

    // Guarded by mu.
    std::mutex mu;
    std::condition_variable runEnded;
    std::map<std::string, ScheduledTask> tasks;
    std::map<std::string, admitted> running;
    std::map<std::string, RunCause> pending;
    bool unsaved = false;

    base::Threads runs;
    std::jthread loop;
};

bool SoonestFirst(const ScheduledTask& a, const ScheduledTask& b);  // those without a time come last

}  // namespace ui
