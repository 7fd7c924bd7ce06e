// Admits runs, and records how they end.
#include <fmt/format.h>

#include <algorithm>

#include "base/log.h"
#include "base/random.h"
#include "base/thrown.h"
#include "desktop/ui/automations/scheduler.h"
#include "desktop/ui/runs/stops.h"
#include "net/server/server.h"

namespace ui {
namespace {

constexpr std::chrono::seconds lookEvery{30};
constexpr std::size_t keptDone = 20;

RunCause prepared(const ScheduledTask& task, RunCause cause, base::Time now) {
    if (cause.RunID.empty()) cause.RunID = NewShortID("r");
    if (cause.ChatID.empty()) cause.ChatID = task.Context == run_context::Fresh ? base::NewUuid() : task.ChatID;
    if (cause.At.IsZero()) cause.At = now;
    if (cause.Kind.empty()) cause.Kind = trigger::Schedule;
    return cause;
}

}  // namespace

void Scheduler::Start() {
    if (loop.joinable()) return;
    loop = std::jthread([this] {
        while (!life.Cancelled()) {
            base::Context tick(life, lookEvery);
            (void)wake.Pop(tick);  // woken or not, it is time to look
            FireDue();
        }
    });
}

// By the wall clock: a machine that slept past several times runs the automation once, and plans from there.
void Scheduler::FireDue() {
    std::lock_guard lock(mu);
    if (life.Cancelled()) return;
    const auto now = options.Now();
    std::vector<std::pair<ScheduledTask*, RunCause>> candidates;
    for (auto& [id, task] : tasks)
        if (auto cause = dueLocked(task, now)) candidates.emplace_back(&task, *std::move(cause));
    std::ranges::stable_sort(candidates, {}, [](const auto& candidate) { return candidate.second.At; });
    for (const auto& [task, cause] : candidates)
        if (std::ssize(running) < MaxRunningSchedules && !chatBusyLocked(*task))
            startLocked(*task, prepared(*task, cause, now));
    catchUpLocked();
}

std::optional<RunCause> Scheduler::dueLocked(ScheduledTask& task, base::Time now) const {
    if (running.contains(task.ID)) return std::nullopt;
    if (const auto waiting = pending.find(task.ID); waiting != pending.end())
        if (task.IsActive() || waiting->second.Manual) return waiting->second;
    if (!task.IsActive() || task.Trigger() != trigger::Schedule) return std::nullopt;
    task.NextRun = PlannedAnew(task.Schedule, task.NextRun, task.LastRun, now);
    if (task.NextRun > now) return std::nullopt;
    if (const auto idle = IdleTime(task.Schedule); idle && options.LastActivity() + *idle > now) {
        task.NextRun = options.LastActivity() + *idle;
        return std::nullopt;
    }
    return RunCause{.At = task.NextRun};
}

base::Result<ScheduleState> Scheduler::RunNow(const std::string& id, RunCause cause) {
    std::lock_guard lock(mu);
    if (life.Cancelled()) return ErrQuitting;
    auto& task = *TRY(findLocked(id));
    if (running.contains(id)) return ErrAlreadyRunning;
    if (std::ssize(running) >= MaxRunningSchedules)
        return base::Error(ErrScheduleLimit,
                           fmt::format("{} scheduled tasks are running now, the most at once; run this one "
                                       "when one of them finishes",
                                       MaxRunningSchedules));
    cause.Kind = task.Trigger() == trigger::Schedule ? trigger::Schedule : trigger::Manual;
    cause.Manual = true;
    TRY(admitLocked(task, std::move(cause)));
    return stateLocked(task);
}

base::Result<RunCause> Scheduler::Trigger(const std::string& id, RunCause cause) {
    std::lock_guard lock(mu);
    if (life.Cancelled()) return ErrQuitting;
    auto& task = *TRY(findLocked(id));
    if (task.Paused) return ErrPaused;
    return admitLocked(task, std::move(cause));
}

base::Result<RunCause> Scheduler::admitLocked(ScheduledTask& task, RunCause cause) {
    const auto mayStart = [&] {
        return !running.contains(task.ID) && std::ssize(running) < MaxRunningSchedules && !chatBusyLocked(task);
    };
    cause = prepared(task, std::move(cause), options.Now());
    // One that waits goes first: its caller was told that it will run.
    if (const auto waiting = pending.find(task.ID); waiting != pending.end() && !cause.Manual && mayStart())
        startLocked(task, prepared(task, waiting->second, cause.At));
    if (mayStart())
        startLocked(task, cause);
    else if (!pending.emplace(task.ID, cause).second)
        return ErrQueueFull;
    return cause;
}

void Scheduler::startLocked(ScheduledTask& task, const RunCause& cause) {
    pending.erase(task.ID);
    task.Unfinished = ScheduleRun{.ID = cause.RunID,
                                  .ChatID = cause.ChatID,
                                  .StartedAt = options.Now(),
                                  .Manual = cause.Manual,
                                  .Trigger = cause.Kind,
                                  .Detail = cause.Detail};
    const auto saved = persistLocked();
    auto snapshot = task;
    snapshot.ChatID = cause.ChatID;
    // The file still has it as due: after a kill it would run again. Nothing repeats the other causes.
    if (!saved && cause.Kind == trigger::Schedule && !cause.Manual)
        return finishLocked(snapshot, RunEnd::Returned, saved.error().Wrap("it was not started"), {});
    const auto ctx = std::make_shared<base::Context>(life);
    running[task.ID] = {cause.ChatID, ctx};
    const auto started = runs.Start([this, ctx, snapshot, cause] { run(*ctx, snapshot, cause); });
    if (!started) finishLocked(snapshot, RunEnd::Returned, started, {});
}

void Scheduler::run(base::Context& ctx, const ScheduledTask& snapshot, const RunCause& cause) {
    RunReport report;
    base::Result<> result;
    try {
        result = options.Runner(ctx, snapshot, cause, report);
    } catch (...) {  // or it would count as running for ever
        result = base::Error(base::ThrownText());
    }
    const auto end = !ctx.Cancelled()   ? RunEnd::Returned
                     : life.Cancelled() ? RunEnd::Quit
                                        : RunEnd::StoppedByPerson;
    std::lock_guard lock(mu);
    finishLocked(snapshot, end, result, report);
    pruneDoneLocked();
    catchUpLocked();
    Wake();
}

void Scheduler::finishLocked(const ScheduledTask& snapshot, RunEnd end, const base::Result<>& result,
                             const RunReport& report) {
    running.erase(snapshot.ID);
    runEnded.notify_all();
    const auto found = tasks.find(snapshot.ID);
    if (found == tasks.end()) return;
    auto& task = found->second;
    auto record = *snapshot.Unfinished;
    record.FinishedAt = options.Now();
    auto lastNote = Conclude(record, end, result, report);
    Record(task, record, std::move(lastNote));
    task.LastWork = report.Work;
    if (!report.GroupID.empty()) task.GroupID = report.GroupID;
    if (task.Schedule == snapshot.Schedule) MoveOn(task, record);
    if (task.Done) pending.erase(task.ID);
    unsaved = true;
    if (!life.Cancelled()) options.OnChange();  // who listens ends before the last runs do
}

void Scheduler::pruneDoneLocked() {
    std::vector<std::pair<base::Time, std::string>> done;
    for (const auto& [id, task] : tasks)
        if (task.Done && !running.contains(id) && !pending.contains(id)) done.emplace_back(task.LastRun, id);
    std::ranges::sort(done, std::greater());
    for (auto i = keptDone; i < done.size(); i++) tasks.erase(done[i].second);
}

base::Result<ScheduleState> Scheduler::StopRun(const std::string& id) {
    std::unique_lock lock(mu);
    const auto state = stateLocked(*TRY(findLocked(id)));
    if (!state.Running) return ErrNotRunning;
    const auto ctx = running[id].Ctx;
    lock.unlock();
    ctx->Cancel(ErrStopped);
    return state;
}

void Scheduler::Quit() {
    life.Cancel(net::ErrServerClosed);
    std::lock_guard lock(mu);
    catchUpLocked();
}

bool Scheduler::WaitForRuns(base::Context::Clock::time_point until) {
    std::unique_lock lock(mu);
    if (runEnded.wait_until(lock, until, [&] { return running.empty(); })) return true;
    base::log::Warn("scheduled runs were still stopping when the app quit", {{"runs", running.size()}});
    return false;
}

}  // namespace ui
