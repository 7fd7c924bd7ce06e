// An automation: saved instructions for the agent, what starts them, and how their last runs went.
#pragma once
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "base/json/json.h"
#include "desktop/ui/automations/access.h"
#include "desktop/ui/automations/schedule.h"

namespace assistant {
class RunWork;
}

namespace ui {

namespace run_context {
inline constexpr std::string_view Continue = "continue";  // every run lands in one chat
inline constexpr std::string_view Fresh = "fresh";        // each in a new one
}  // namespace run_context

struct ScheduleRun {
    std::string ID;
    std::string ChatID;  // empty: it failed before it had one
    base::Time StartedAt;
    base::Time FinishedAt;
    bool OK = false;
    bool Stopped = false;
    bool Quit = false;     // stopped by the end of the application, not by the person
    bool Skipped = false;  // it did its work but for steps that nobody was there to approve
    std::string Note;
    bool Manual = false;  // started with "Run now"
    std::string Trigger;
    std::string Detail;
};
constexpr auto JsonFields(const ScheduleRun&) {
    return json::Fields{
        json::Field("id", &ScheduleRun::ID, json::WhenSet),
        json::Field("chatId", &ScheduleRun::ChatID, json::WhenSet),
        json::Field("startedAt", &ScheduleRun::StartedAt),
        json::Field("finishedAt", &ScheduleRun::FinishedAt),
        json::Field("ok", &ScheduleRun::OK),
        json::Field("stopped", &ScheduleRun::Stopped, json::WhenSet),
        json::Field("quit", &ScheduleRun::Quit, json::WhenSet),
        json::Field("skipped", &ScheduleRun::Skipped, json::WhenSet),
        json::Field("note", &ScheduleRun::Note, json::WhenSet),
        json::Field("manual", &ScheduleRun::Manual, json::WhenSet),
        json::Field("trigger", &ScheduleRun::Trigger, json::WhenSet),
        json::Field("detail", &ScheduleRun::Detail, json::WhenSet),
    };
}

struct ScheduledTask {
    std::string ID;
    std::string ChatID;  // of the context "continue"
    std::string Name;
    std::string Model;
    std::string Mode;
    std::string Prompt;
    std::string Workspace;
    std::string Schedule;
    bool Recurring = false;
    base::Time NextRun;
    base::Time LastRun;
    std::string LastNote;
    bool Paused = false;
    bool Done = false;              // it was to run once, and has
    std::vector<ScheduleRun> Runs;  // the oldest first
    std::string Context;
    std::string GroupID;  // where the chats of the context "fresh" are filed
    std::string Secret;   // of its webhook
    std::string Watch;
    AccessList Connectors;
    AccessList Skills;
    std::optional<ScheduleRun> Unfinished;  // saved before it begins, so that a kill does not repeat it
    std::shared_ptr<const assistant::RunWork> LastWork;  // of the last run; null: not known. Never saved

    std::string_view Trigger() const { return TriggerOf(Schedule); }
    bool IsActive() const { return !Paused && !Done; }
    const std::string& WatchedFolder() const { return Watch.empty() ? Workspace : Watch; }
};
constexpr auto JsonFields(const ScheduledTask&) {
    return json::Fields{
        json::Field("id", &ScheduledTask::ID),
        json::Field("chatId", &ScheduledTask::ChatID, json::WhenSet),
        json::Field("name", &ScheduledTask::Name, json::WhenSet),
        json::Field("model", &ScheduledTask::Model),
        json::Field("mode", &ScheduledTask::Mode, json::WhenSet),
        json::Field("prompt", &ScheduledTask::Prompt),
        json::Field("workspace", &ScheduledTask::Workspace),
        json::Field("schedule", &ScheduledTask::Schedule),
        json::Field("recurring", &ScheduledTask::Recurring),
        json::Field("nextRun", &ScheduledTask::NextRun),
        json::Field("lastRun", &ScheduledTask::LastRun),
        json::Field("lastNote", &ScheduledTask::LastNote, json::WhenSet),
        json::Field("paused", &ScheduledTask::Paused, json::WhenSet),
        json::Field("done", &ScheduledTask::Done, json::WhenSet),
        json::Field("runs", &ScheduledTask::Runs, json::WhenSet),
        json::Field("context", &ScheduledTask::Context, json::WhenSet),
        json::Field("groupId", &ScheduledTask::GroupID, json::WhenSet),
        json::Field("secret", &ScheduledTask::Secret, json::WhenSet),
        json::Field("watch", &ScheduledTask::Watch, json::WhenSet),
        json::Field("connectors", &ScheduledTask::Connectors, json::WhenSet),
        json::Field("skills", &ScheduledTask::Skills, json::WhenSet),
        json::Field("unfinished", &ScheduledTask::Unfinished, json::WhenSet),
    };
}

// What to make one of, or what to change in one: a field that is not set stays.
struct ScheduleChange {
    std::optional<std::string> Name, Prompt, Schedule, Model, Mode, Workspace, Context, Watch, ChatID;
    std::optional<bool> Paused;
    std::optional<AccessList> Connectors, Skills;
};
base::Result<ScheduledTask> NewScheduledTask(const ScheduleChange& spec, base::Time now);
base::Result<ScheduledTask> Changed(ScheduledTask task, const ScheduleChange& change, base::Time now);

// Each gives what is to be stored; for a blank text, the usual value.
base::Result<std::string> CheckScheduleMode(std::string_view mode);
base::Result<std::string> CheckScheduleContext(std::string_view context);
base::Result<std::string> CleanScheduleName(std::string_view name);

std::string NewShortID(std::string_view prefix);
std::string NewHookSecret();
std::string ScheduleTitleOf(const ScheduledTask& task);

// Never fails: a file that can't be read is set aside, and what is wrong in an entry is put right.
std::vector<ScheduledTask> LoadScheduledTasks(const std::string& path);

}  // namespace ui
