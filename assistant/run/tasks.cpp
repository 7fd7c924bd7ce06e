/*
 * Keeps the list of background tasks, runs their work on worker threads and holds the messages
 * that go to and from them. A task is begun, which lists it and gives out its id and context, and
 * then started; it ends through finish, where the first ending stands. The run learns of endings
 * and teammates' notes by draining them. One mutex guards the list, and one condition variable
 * wakes those who wait for an end or for a message. Contexts are cancelled and events emitted
 * without the lock, because both lead to code that takes it.
 */
#include "assistant/run/tasks.h"

#include <fmt/format.h>

#include <algorithm>
#include <array>

#include "base/random_text.h"
#include "base/text.h"
#include "base/thrown.h"

namespace assistant {
namespace {

// RecentActivities holds no more than this; the total is in ToolCalls.
constexpr std::size_t keptActivities = 5;

// Gives nine characters, the first of which tells the kind of task. It may repeat an id, so begin
// tries again until the id is free.
std::string newAgentTaskID(char prefix) {
    return prefix + base::RandomText("0123456789abcdefghijklmnopqrstuvwxyz", 8);
}

base::Error unknownTask(std::string_view id) { return base::Error("no background task " + text::Quote(id)); }

// The last line stands for whatever is neither failed nor completed. Only ended tasks are
// announced, so there it means killed.
std::string summaryOf(const AgentTaskSnapshot& task) {
    const auto name = text::Quote(task.Description);
    if (task.Status == AgentTaskStatus::Failed)
        return fmt::format("Agent {} failed: {}", name, task.Err.empty() ? "unknown error" : task.Err);
    if (task.Status == AgentTaskStatus::Completed) return fmt::format("Agent {} completed", name);
    return fmt::format("Agent {} was stopped", name);
}

std::string formatTaskNotification(const AgentTaskSnapshot& task) {
    auto out = fmt::format("<task_notification>\n<task_id>{}</task_id>\n<status>{}</status>\n", task.ID,
                           String(task.Status));
    out += fmt::format("<summary>{}</summary>\n", summaryOf(task));
    if (!task.Report.empty()) out += fmt::format("<result>{}</result>\n", task.Report);
    // The duration is told only together with tool calls, and relies on Ended being set, as it is
    // once finish has run.
    if (task.ToolCalls > 0)
        out += fmt::format("<usage><tool_uses>{}</tool_uses><duration_ms>{}</duration_ms></usage>\n",
                           task.ToolCalls, (task.Ended - task.Started) / std::chrono::milliseconds(1));
    return out + "</task_notification>";
}

Event taskEvent(const char* type, const AgentTaskSnapshot& task) {
    return {.Type = type, .AgentType = task.AgentType, .AgentDescription = task.Description, .TaskID = task.ID};
}

}  // namespace

// The status is the index, so the names must stay in the order of the enum, and a new status needs
// its name here. The views point to literals and stay valid after the return.
std::string_view String(AgentTaskStatus status) {
    constexpr std::array<std::string_view, 4> names{"running", "completed", "failed", "killed"};
    return names[static_cast<std::size_t>(status)];
}

struct TaskManager::agentTask {
    AgentTaskSnapshot State;
    bool Notified = false;  // the run knows of its end
    std::vector<std::string> PendingMessages;
    base::Context Ctx;  // cancelled only without the lock: that calls whoever waits on it

    bool Ended() const { return State.Status != AgentTaskStatus::Running; }
};

TaskManager::TaskManager() = default;
// Cancels the contexts, so that work still running is told to return.
TaskManager::~TaskManager() { Close(); }

// After the swap the old sink is in the parameter, which is destroyed after the guard. Its
// destructor, if this was the last share, runs without the lock.
void TaskManager::SetEvents(std::shared_ptr<EventSink> sink) {
    std::lock_guard lock(mutex);
    events.swap(sink);
}

base::Result<BegunTask> TaskManager::Begin(std::string description, std::string agentType) {
    return begin(
        'a',
        {.Kind = task_kind::Agent, .Description = std::move(description), .AgentType = std::move(agentType)});
}

base::Result<BegunTask> TaskManager::BeginMonitor(std::string description) {
    return begin('m',
                 {.Kind = task_kind::Monitor, .Description = std::move(description), .AgentType = "monitor"});
}

base::Result<BegunTask> TaskManager::BeginTeammate(std::string_view given, std::string agentType) {
    // The trimmed name is also the description, so "Ada " and "Ada" are one teammate.
    const std::string name(text::Trim(given));
    if (name.empty()) return base::Error("a teammate needs a name");
    return begin(
        't',
        {.Kind = task_kind::Teammate, .Name = name, .Description = name, .AgentType = std::move(agentType)});
}

// Lists the task as running before there is work for it. The checks and the insertion happen under
// one lock, so two teammates cannot take the same name at once, and no task slips in after Close
// has gathered the contexts.
base::Result<BegunTask> TaskManager::begin(char prefix, AgentTaskSnapshot state) {
    std::unique_lock lock(mutex);
    // Agents and monitors come with an empty name, which no teammate can have, so this stops
    // teammates only.
    if (liveTeammateLocked(state.Name))
        return base::Error("a teammate named " + text::Quote(state.Name) + " already exists");
    if (closed) return base::Error("the session is closing; no new background tasks can start");
    while (state.ID.empty() || findLocked(state.ID)) state.ID = newAgentTaskID(prefix);
    state.Started = base::Time::Now();
    // Each task has its own allocation, and tasks are not taken off the list. So the pointer to
    // its context in BegunTask stays valid while the list grows, for as long as the manager lives.
    auto& task = *tasks.emplace_back(std::make_unique<agentTask>());
    task.State = state;
    // emit locks the mutex itself. The event is made from the local state, not from the task,
    // which others may change from now on.
    lock.unlock();

    emit(taskEvent(event::TaskStarted, state));
    return BegunTask{state.ID, &task.Ctx};
}

// Makes sure that the task ends, however its work does. An exception becomes a failure; work that
// returns without a word is marked as killed. The last Kill changes nothing if the work has
// already called Complete or Fail.
void TaskManager::Start(const BegunTask& task, std::function<void(base::Context& ctx)> work) {
    const auto started = workers.Start([this, task, work = std::move(work)] {
        try {
            work(*task.Ctx);
        } catch (...) {
            Fail(task.ID, "panic: " + base::ThrownText());
        }
        (void)Kill(task.ID);  // it exists
    });
    // No worker took the work, so nobody else would end the task.
    if (!started) Fail(task.ID, started.error().Text());
}

void TaskManager::Complete(std::string_view id, std::int64_t toolCalls, std::string report) {
    finish(id, AgentTaskStatus::Completed, toolCalls, std::move(report), "");
}

// The zero keeps the number of calls that RecordActivity has counted.
void TaskManager::Fail(std::string_view id, std::string error) {
    finish(id, AgentTaskStatus::Failed, 0, "", std::move(error));
}

// Sets the status at once, though the work may need a while to notice the cancelled context. For a
// task that has ended, it returns the state as it was; for an unknown id, the error from Get.
base::Result<AgentTaskSnapshot> TaskManager::Kill(std::string_view id) {
    finish(id, AgentTaskStatus::Killed, 0, "", "killed by request");
    return Get(id);
}

void TaskManager::finish(std::string_view id, AgentTaskStatus status, std::int64_t toolCalls,
                         std::string report, std::string error) {
    std::unique_lock lock(mutex);
    auto* task = findLocked(id);
    // The first ending stands. When a killed agent's work returns later, its own result does not
    // overwrite Killed.
    if (!task || task->Ended()) return;
    auto& state = task->State;
    state.Status = status;
    state.Ended = base::Time::Now();
    // A number from the work replaces the running count; zero means that there is none to report.
    if (toolCalls > 0) state.ToolCalls = toolCalls;
    state.Report = std::move(report);
    state.Err = std::move(error);
    auto finished = taskEvent(event::TaskFinished, state);
    finished.Content = String(status);
    finished.Error = state.Err;
    // Cancelling calls wakeAll for those who wait on this context, and that takes the mutex: with
    // the lock still held, this would deadlock.
    lock.unlock();

    // Comes after the status is set, so that work returning because of it finds the task already
    // ended.
    task->Ctx.Cancel();
    changed.notify_all();
    emit(finished);
}

// Refuses new tasks and cancels the contexts, but sets no status and does not wait. Start marks a
// task as killed when its work has returned.
void TaskManager::Close() {
    std::unique_lock lock(mutex);
    closed = true;
    std::vector<base::Context*> contexts;
    for (const auto& task : tasks) contexts.push_back(&task->Ctx);
    lock.unlock();
    for (auto* ctx : contexts) ctx->Cancel();
}

// Feeds the count and the short list that a snapshot shows while the task runs. Blank names and
// calls after the end are ignored.
void TaskManager::RecordActivity(std::string_view id, std::string activity) {
    std::lock_guard lock(mutex);
    auto* task = findLocked(id);
    if (!task || task->Ended() || text::Trim(activity).empty()) return;
    task->State.ToolCalls++;
    auto& recent = task->State.RecentActivities;
    recent.push_back(std::move(activity));
    // The sixth activity pushes out the first, so the five newest remain, oldest first.
    if (recent.size() > keptActivities) recent.erase(recent.begin());
}

base::Result<std::string> TaskManager::Resolve(std::string_view idOrName) const {
    idOrName = text::Trim(idOrName);
    std::lock_guard lock(mutex);
    // An id goes before a name, and a name finds only a teammate that still runs; an ended one is
    // reached by its id.
    if (auto* task = findLocked(idOrName)) return task->State.ID;
    if (auto* task = liveTeammateLocked(idOrName)) return task->State.ID;
    return base::Error("no background task or teammate " + text::Quote(idOrName));
}

base::Result<AgentTaskSnapshot> TaskManager::Get(std::string_view id) const {
    std::lock_guard lock(mutex);
    if (auto* task = findLocked(id)) return task->State;
    return unknownTask(id);
}

std::vector<AgentTaskSnapshot> TaskManager::List() const {
    std::lock_guard lock(mutex);
    std::vector<AgentTaskSnapshot> out;
    for (const auto& task : tasks) out.push_back(task->State);
    // Tasks are listed in the order in which they began, so this puts the newest first.
    std::ranges::reverse(out);
    return out;
}

int TaskManager::Running() const {
    std::lock_guard lock(mutex);
    return static_cast<int>(std::ranges::count_if(tasks, [](const auto& task) { return !task->Ended(); }));
}

// Returns the state as it is when the task ends, the limit is over or the parent is cancelled.
// Only an unknown id is an error, so the caller has to look at the status.
base::Result<AgentTaskSnapshot> TaskManager::Wait(base::Context& parent, std::string_view id,
                                                  base::Context::Clock::duration limit) {
    // A limit of zero or less means no limit of its own; the parent can still cancel.
    base::Context ctx(parent, limit > limit.zero() ? limit : limit.max());
    // The condition variable knows nothing of contexts, so a cancellation has to wake it. Set up
    // before the lock is taken, because the callback takes the same mutex.
    auto wake = ctx.OnCancel([this] { wakeAll(); });
    std::unique_lock lock(mutex);
    auto* task = findLocked(id);
    if (!task) return unknownTask(id);
    changed.wait_until(lock, ctx.Deadline(), [&] { return task->Ended() || ctx.Cancelled(); });
    return task->State;
}

base::Result<> TaskManager::SendMessage(std::string_view id, std::string message) {
    std::lock_guard lock(mutex);
    auto* task = findLocked(id);
    if (!task) return unknownTask(id);
    // After the end nobody would read the message, so the sender is told instead of it being kept.
    if (task->Ended())
        return base::Error(
            fmt::format("task {} already {}; its work cannot be redirected", id, String(task->State.Status)));
    task->PendingMessages.push_back(std::move(message));
    // Wakes a teammate in WaitForMessages. Other agents fetch their messages with DrainMessages
    // when they come to it.
    changed.notify_all();
    return {};
}

std::vector<std::string> TaskManager::DrainMessages(std::string_view id) {
    std::lock_guard lock(mutex);
    auto* task = findLocked(id);
    return task ? std::exchange(task->PendingMessages, {}) : std::vector<std::string>();
}

// An empty result means that the task was cancelled; messages still waiting then are not handed
// out. The task must have been begun here, since it is looked up without a check.
std::vector<std::string> TaskManager::WaitForMessages(const BegunTask& begun) {
    auto wake = begun.Ctx->OnCancel([this] { wakeAll(); });
    std::unique_lock lock(mutex);
    auto& pending = findLocked(begun.ID)->PendingMessages;
    changed.wait(lock, [&] { return begun.Ctx->Cancelled() || !pending.empty(); });
    if (begun.Ctx->Cancelled()) return {};
    return std::exchange(pending, {});
}

// For words that are no ending: DrainNotifications hands them out after the finished tasks.
void TaskManager::EnqueueNote(std::string note) {
    std::lock_guard lock(mutex);
    notes.push_back(std::move(note));
}

// Drops the notes, whatever their age, and stops the tasks that began at the given time or later,
// without a word to the run about them.
void TaskManager::ForgetSince(base::Time time) {
    std::vector<std::string> running;
    std::unique_lock lock(mutex);
    notes.clear();  // teammates' words, which nobody would understand
    for (const auto& task : tasks) {
        if (task->State.Started < time) continue;
        // Set before the kill, so that its ending is not announced. For a task that ended
        // unannounced, it drops that news too.
        task->Notified = true;
        if (!task->Ended()) running.push_back(task->State.ID);
    }
    // Kill takes the mutex itself, hence the ids gathered first.
    lock.unlock();
    for (const auto& id : running) (void)Kill(id);  // it may have ended by itself
}

// Announces each ended task once: exchange marks it in the same step as it tests it, and a running
// task is not marked, because the test for its end comes first.
std::vector<std::string> TaskManager::DrainNotifications() {
    std::lock_guard lock(mutex);
    std::vector<std::string> out;
    for (const auto& task : tasks)
        if (task->Ended() && !std::exchange(task->Notified, true))
            out.push_back(formatTaskNotification(task->State));
    std::ranges::move(std::exchange(notes, {}), std::back_inserter(out));
    return out;
}

// The caller holds the mutex. The pointer stays valid after unlocking, as tasks are not removed,
// but the state behind it must be read under the lock.
TaskManager::agentTask* TaskManager::findLocked(std::string_view id) const {
    for (const auto& task : tasks)
        if (task->State.ID == id) return task.get();
    return nullptr;
}

// Names are compared without regard to case, so "ada" finds "Ada". Once a teammate has ended, its
// name is free again.
TaskManager::agentTask* TaskManager::liveTeammateLocked(std::string_view name) const {
    for (const auto& task : tasks)
        if (task->State.Kind == task_kind::Teammate && !task->Ended() &&
            text::EqualFold(task->State.Name, name))
            return task.get();
    return nullptr;
}

void TaskManager::wakeAll() {
    std::lock_guard lock(mutex);  // a waiter that has just tested its condition must not miss this
    changed.notify_all();
}

// To be called without the lock. The copy keeps the sink alive during Emit even if SetEvents
// replaces it meanwhile, and Emit runs unlocked, so a sink may ask the manager about its tasks.
void TaskManager::emit(const Event& event) {
    std::unique_lock lock(mutex);
    const auto sink = events;
    lock.unlock();
    if (sink) (void)sink->Emit(event);  // the task goes on, whoever listens
}

}  // namespace assistant
