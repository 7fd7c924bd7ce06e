// Why a run starts, how it went, and what that does to its automation.
#pragma once
#include <set>

#include "desktop/ui/automations/task.h"

namespace ui {

struct RunCause {
    std::string Kind;     // a trigger; empty: the schedule
    std::string Detail;   // for the heading and the record: "3 files changed"
    std::string Data;     // for the prompt, already fenced
    bool Manual = false;  // "Run now"

    // Filled when it is admitted or queued.
    std::string RunID, ChatID;
    base::Time At;
};

// What a run tells, also one that fails.
struct RunReport {
    std::string Reply;
    std::int64_t Skipped = 0;  // calls that needed an approval
    std::string SkippedFirst;
    std::set<std::string> Unticked;  // connections that such a call wanted to use
    bool ChatStored = false;
    std::string GroupID;  // a new one, for this chat and those of later runs
    AccessGaps Missing;
    bool WaitsForConsent = false;  // it ran without something that the folder's settings ask for
    std::shared_ptr<const assistant::RunWork> Work;  // null: not known
};

enum class RunEnd { Returned, StoppedByPerson, Quit };

// Completes the record of a run, and gives the short note for its automation.
std::string Conclude(ScheduleRun& run, RunEnd end, const base::Result<>& result, const RunReport& report);

void Record(ScheduledTask& task, ScheduleRun run, std::string lastNote);
// Plans what follows that run: the next time, or none.
void MoveOn(ScheduledTask& task, const ScheduleRun& run);
// For a task just loaded: the run that it was in when the application was killed counts as stopped.
void RecordUnfinished(ScheduledTask& task);

}  // namespace ui
