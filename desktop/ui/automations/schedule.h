// The text that says when an automation runs: "@daily 09:00", "@every 30m", "+45m", "@webhook". The page reads
// the same grammar, and both are held to schedule_cases.json.
#pragma once
#include <chrono>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/time.h"

namespace ui {

// What starts a run. All but the first are a whole schedule with "@" before them.
namespace trigger {
inline constexpr std::string_view Schedule = "schedule", Webhook = "webhook", Folder = "folder",
                                  Manual = "manual";
}
std::string_view TriggerOf(std::string_view schedule);
// The schedule that a trigger word and a time stand for together. An empty word leaves it to the text.
base::Result<std::string> TriggerSpec(std::string_view trigger, std::string_view schedule);

struct NextRun {
    base::Time At;  // zero: only a trigger starts it
    bool Recurring = true;
};
// The first one after `now`. Times of day are this machine's, whatever summer time does.
base::Result<NextRun> ParseSchedule(std::string_view schedule, base::Time now);
// What the next run is planned for now, where it was planned by a clock that has been put back since, or in
// another time zone. Not after `now`: it is due.
base::Time PlannedAnew(std::string_view schedule, base::Time planned, base::Time lastRun, base::Time now);
std::optional<std::chrono::nanoseconds> IdleTime(std::string_view schedule);  // of "@idle 2h"

// For the model, of a run that was due then and begins only now: "what I did today" would else be taken for the
// day on which the computer is opened again. Empty for one in time.
std::string LatenessNote(std::string_view schedule, base::Time due, base::Time now);

std::string ScheduleSummary(std::string_view schedule);        // in words; the text itself when it is none
std::string JoinWords(const std::vector<std::string>& words);  // "a, b and c"

}  // namespace ui
