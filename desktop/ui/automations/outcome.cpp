#include "desktop/ui/automations/outcome.h"

#include <fmt/format.h>

#include "base/text.h"
#include "desktop/ui/automations/wording.h"

namespace ui {
namespace {

constexpr std::size_t maxNote = 300, keptRuns = 20;

// What a completed run lacked, each beginning in lower case and without a full stop.
std::vector<std::string> remarksOn(const RunReport& report) {
    std::vector<std::string> remarks;
    if (const auto note = RanWithoutNote(report.Missing); !note.empty())
        remarks.push_back("r" + note.substr(1, note.size() - 2));
    if (report.WaitsForConsent) remarks.push_back("the folder's settings wait for your consent");
    if (report.Skipped == 1)
        remarks.push_back(fmt::format("skipped 1 step that needed your approval ({})", report.SkippedFirst));
    if (report.Skipped > 1)
        remarks.push_back(fmt::format("skipped {} steps that needed your approval (first: {})", report.Skipped,
                                      report.SkippedFirst));
    if (!report.Unticked.empty())
        remarks.push_back(fmt::format("tick {} under its connections to let its runs use it",
                                      JoinWords({report.Unticked.begin(), report.Unticked.end()})));
    return remarks;
}

}  // namespace

std::string Conclude(ScheduleRun& run, RunEnd end, const base::Result<>& result, const RunReport& report) {
    run.Stopped = end != RunEnd::Returned;
    run.Quit = end == RunEnd::Quit;
    run.Skipped = result && !run.Stopped && report.Skipped > 0;
    run.OK = result && !run.Stopped && !run.Skipped;  // what was skipped may be all that it is for
    if (!result && !report.ChatStored) run.ChatID.clear();
    if (end == RunEnd::Quit) {
        run.Note = "Stopped: Kovo Wenlo quit while this ran.";
        return "stopped: Kovo Wenlo quit";
    }
    if (end == RunEnd::StoppedByPerson) {
        run.Note = "Stopped by you.";
        return "stopped by you";
    }
    if (!result) {
        run.Note = Clip(ScheduleProblem(result.error()), maxNote);
        return Clip("failed: " + result.error().Text(), maxNote);
    }
    std::string note, lastNote = "completed";
    for (const auto& remark : remarksOn(report)) {
        note += Sentence(remark) + " ";
        lastNote += " · " + remark;
    }
    run.Note = Clip(note + report.Reply, maxNote);
    return Clip(lastNote, maxNote);
}

void Record(ScheduledTask& task, ScheduleRun run, std::string lastNote) {
    task.Unfinished.reset();
    task.LastRun = run.FinishedAt;
    task.LastNote = std::move(lastNote);
    task.Runs.push_back(std::move(run));
    if (task.Runs.size() > keptRuns) task.Runs.erase(task.Runs.begin(), task.Runs.end() - keptRuns);
}

void MoveOn(ScheduledTask& task, const ScheduleRun& run) {
    if (task.Trigger() != trigger::Schedule) return;
    task.Done = !task.Recurring;
    if (task.Done || (run.Manual && task.NextRun > run.FinishedAt)) return;
    if (const auto next = ParseSchedule(task.Schedule, run.FinishedAt)) {
        task.NextRun = next->At;
    } else {
        task.Paused = true;
        task.LastNote += "; paused: " + next.error().Text();
    }
}

void RecordUnfinished(ScheduledTask& task) {
    if (!task.Unfinished) return;
    auto run = *task.Unfinished;
    run.FinishedAt = run.StartedAt;  // the last that is known of it
    auto lastNote = Conclude(run, RunEnd::Quit, {}, {});
    Record(task, run, std::move(lastNote));
    // A time that lies behind the start of a run that was due comes from a new schedule.
    if (run.Manual || task.NextRun <= run.StartedAt) MoveOn(task, run);
}

}  // namespace ui
