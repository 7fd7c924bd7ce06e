// The background work of one conversation: sub-agents, monitors and teammates.
//
//   auto task = TRY(tasks.BeginMonitor("the build"));
//   tasks.Start(task, [&tasks, id = task.ID](base::Context& ctx) { …; tasks.Complete(id, 0, "it passed"); });
#pragma once
#include <condition_variable>
#include <functional>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "assistant/event.h"
#include "base/context.h"
#include "base/threads.h"
#include "base/time.h"

namespace assistant {

// For the model, after a task has begun: nobody wakes it.
inline constexpr std::string_view HowTasksReport =
    "While you work, its end is told to you before your next step. Once you have given your answer, you hear "
    "of it "
    "only with the user's next message, so don't promise to report it later: when the user waits for it, wait "
    "with task_output first.";

// For callers that have no TaskManager.
inline constexpr base::ErrorKind ErrNoTasks{"background tasks are not available in this session"};

enum class AgentTaskStatus { Running, Completed, Failed, Killed };
std::string_view String(AgentTaskStatus status);  // "running", "completed", "failed", "killed"

namespace task_kind {
inline constexpr auto Agent = "agent", Monitor = "monitor", Teammate = "teammate";
}

struct AgentTaskSnapshot {
    std::string ID;
    std::string Kind;
    std::string Name;  // a teammate's
    std::string Description;
    std::string AgentType;
    AgentTaskStatus Status = AgentTaskStatus::Running;  // any other never changes again
    base::Time Started;
    base::Time Ended;
    std::int64_t ToolCalls = 0;
    std::string Report;
    std::string Err;                            // why it failed or was stopped
    std::vector<std::string> RecentActivities;  // the last five, the oldest first
};

struct BegunTask {
    std::string ID;
    // Belongs to no run: it ends with the task or the manager, and lives as long as the manager.
    base::Context* Ctx = nullptr;
};

// Outlives the conversation's runs. Safe to use from several threads.
class TaskManager {
public:
    TaskManager();
    ~TaskManager();  // closes, and waits for the threads of Start

    void SetEvents(std::shared_ptr<EventSink> sink);  // null: they are dropped

    // Each enters a running task. Whoever does the work reports its end.
    base::Result<BegunTask> Begin(std::string description, std::string agentType);
    base::Result<BegunTask> BeginMonitor(std::string description);
    base::Result<BegunTask> BeginTeammate(std::string_view name, std::string agentType);
    // Does the task's work on a thread of the manager's, so `work` may borrow the manager and must not own it.
    // When it returns without having reported an end, the task is killed; when it throws, failed.
    void Start(const BegunTask& task, std::function<void(base::Context& ctx)> work);

    // The first end counts.
    void Complete(std::string_view id, std::int64_t toolCalls, std::string report);
    void Fail(std::string_view id, std::string error);
    base::Result<AgentTaskSnapshot> Kill(std::string_view id);
    // The conversation has been cut there: what began since is stopped, and nothing of it is reported any more.
    void ForgetSince(base::Time time);
    // Refuses new tasks and cancels all. Their workers report the end.
    void Close();

    void RecordActivity(std::string_view id, std::string activity);  // counts as a tool call
    base::Result<std::string> Resolve(std::string_view idOrName) const;
    base::Result<AgentTaskSnapshot> Get(std::string_view id) const;
    std::vector<AgentTaskSnapshot> List() const;  // the newest first
    int Running() const;
    // Until the task has ended, the limit (0: none) has passed or the Context ends: the status tells which.
    base::Result<AgentTaskSnapshot> Wait(base::Context& ctx, std::string_view id,
                                         base::Context::Clock::duration limit = {});

    // To a task.
    base::Result<> SendMessage(std::string_view id, std::string message);
    std::vector<std::string> DrainMessages(std::string_view id);
    // The same, waiting for the first one. None: the task's Context has ended.
    std::vector<std::string> WaitForMessages(const BegunTask& task);

    // To the run, which drains them before each round: the ends that it doesn't know of yet, then the notes.
    void EnqueueNote(std::string note);
    std::vector<std::string> DrainNotifications();

private:
    struct agentTask;

    base::Result<BegunTask> begin(char prefix, AgentTaskSnapshot task);
    void finish(std::string_view id, AgentTaskStatus status, std::int64_t toolCalls, std::string report,
                std::string error);
    agentTask* findLocked(std::string_view id) const;
    agentTask* liveTeammateLocked(std::string_view name) const;
    void wakeAll();
    void emit(const Event& event);

    // Guarded by mutex.
    mutable std::mutex mutex;
    std::condition_variable changed;                // a task has ended or got a message
    std::vector<std::unique_ptr<agentTask>> tasks;  // the oldest first; none is ever removed
    std::vector<std::string> notes;
    std::shared_ptr<EventSink> events;
    bool closed = false;

    base::Threads workers;  // last: they use the rest
};

}  // namespace assistant
