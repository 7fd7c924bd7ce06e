#include "desktop/ui/automations/task.h"

#include <fmt/format.h>

#include "base/files/state_file.h"
#include "base/log.h"
#include "base/random.h"
#include "base/text.h"
#include "base/text_forms.h"

namespace ui {
namespace {

constexpr std::size_t maxName = 80;
constexpr std::string_view modes[] = {"acceptEdits", "plan", "bypassPermissions"};

base::Result<std::string> needed(std::string_view text, std::string_view what) {
    if (text::Trim(text).empty()) return base::Error(fmt::format("a scheduled task needs {}", what));
    return std::string(text);
}

base::Result<> changeChat(ScheduledTask& task, const ScheduleChange& change) {
    if (change.Context) {
        task.Context = TRY(CheckScheduleContext(*change.Context));
        if (task.Context == run_context::Fresh && change.ChatID)
            return base::Error("a new task each run cannot also continue a task; choose one");
    }
    if (change.ChatID) {
        task.Context = run_context::Continue;
        task.ChatID = text::Trim(*change.ChatID);
    }
    if (task.Context == run_context::Fresh)
        task.ChatID.clear();
    else if (task.ChatID.empty())
        task.ChatID = base::NewUuid();
    return {};
}

base::Result<> changeTime(ScheduledTask& task, const ScheduleChange& change, base::Time now) {
    if (change.Schedule) {
        const auto next = TRY(ParseSchedule(*change.Schedule, now));
        task.Schedule = text::Trim(*change.Schedule);
        task.Recurring = next.Recurring;
        task.NextRun = next.At;
        task.Done = false;
    } else if (task.Paused && change.Paused == false && task.Recurring) {
        task.NextRun = TRY(ParseSchedule(task.Schedule, now)).At;  // what it missed is not made up for
    }
    task.Paused = change.Paused.value_or(task.Paused);
    return {};
}

// A list that makes no sense allows nothing: no list at all would allow everything.
void cleanStoredList(const ScheduledTask& task, AccessKind kind, AccessList& list) {
    auto cleaned = CleanAccessList(kind, list);
    if (!cleaned)
        base::log::Warn("a scheduled task's access list is damaged; it allows nothing now",
                        {{"task", task.ID}, {"error", cleaned.error()}});
    list = cleaned.value_or(std::vector<std::string>());
}

}  // namespace

base::Result<ScheduledTask> NewScheduledTask(const ScheduleChange& spec, base::Time now) {
    auto whole = spec;
    for (auto* field : {&whole.Prompt, &whole.Schedule, &whole.Mode, &whole.Context})
        *field = field->value_or("");
    if (text::Trim(*whole.Context) == run_context::Fresh) whole.ChatID.reset();
    TRY(ParseSchedule(*whole.Schedule, now));  // of several faults, this one is told
    return Changed({.ID = NewShortID("c")}, whole, now);
}

base::Result<ScheduledTask> Changed(ScheduledTask task, const ScheduleChange& change, base::Time now) {
    if (change.Name) task.Name = TRY(CleanScheduleName(*change.Name));
    if (change.Prompt) task.Prompt = TRY(needed(*change.Prompt, "a prompt"));
    if (change.Model) task.Model = TRY(needed(text::Trim(*change.Model), "a model"));
    if (change.Mode) task.Mode = TRY(CheckScheduleMode(*change.Mode));
    if (change.Workspace) task.Workspace = TRY(needed(text::Trim(*change.Workspace), "a folder"));
    TRY(changeChat(task, change));
    TRY(changeTime(task, change, now));
    if (change.Watch) task.Watch = text::Trim(*change.Watch);
    if (change.Connectors) task.Connectors = TRY(CleanAccessList(AccessKind::Connector, *change.Connectors));
    if (change.Skills) task.Skills = TRY(CleanAccessList(AccessKind::Skill, *change.Skills));

    if (task.Trigger() != trigger::Folder) task.Watch.clear();
    if (task.Trigger() != trigger::Webhook)
        task.Secret.clear();
    else if (task.Secret.empty())
        task.Secret = NewHookSecret();
    return task;
}

base::Result<std::string> CheckScheduleMode(std::string_view mode) {
    mode = text::Trim(mode);
    if (mode.empty() || text::IsOneOf(mode, modes)) return std::string(mode.empty() ? modes[0] : mode);
    return base::Error(R"(the mode must be "acceptEdits" (edit files in its folder), "plan" (read only) or )"
                       R"-("bypassPermissions" (full access))-");
}

base::Result<std::string> CheckScheduleContext(std::string_view context) {
    context = text::Trim(context);
    if (context.empty() || context == run_context::Continue) return std::string(run_context::Continue);
    if (context == run_context::Fresh) return std::string(context);
    return base::Error(
        R"-(the context must be "continue" (each run sees the task so far) or "fresh" (a new task each run))-");
}

base::Result<std::string> CleanScheduleName(std::string_view name) {
    auto folded = text::OneLine(name);
    if (text::CountRunes(folded) > maxName)
        return base::Error(fmt::format("keep the name under {} characters", maxName));
    return folded;
}

std::string NewShortID(std::string_view prefix) { return std::string(prefix) + base::NewUuid().substr(0, 8); }

std::string NewHookSecret() { return base::ToBase64(base::RandomBytes(32), base::Base64::Url); }

std::string ScheduleTitleOf(const ScheduledTask& task) {
    if (!task.Name.empty()) return task.Name;
    const auto prompt = text::Trim(task.Prompt);
    return prompt.empty() ? "Scheduled task" : text::OneLine(prompt.substr(0, prompt.find('\n')));
}

std::vector<ScheduledTask> LoadScheduledTasks(const std::string& path) {
    using list = std::vector<ScheduledTask>;
    const auto text = files::ReadRegular(path);
    if (!text && text.error().Is(base::ErrNotExist)) return {};
    auto tasks = text ? json::Read<list>(*text) : text.error();
    if (!tasks) {
        base::log::Warn("could not read scheduled tasks; set the file aside",
                        {{"path", path}, {"error", tasks.error()}});
        (void)files::SetAside(path, tasks.error());  // where it can't be renamed, it can't be replaced either
        return {};
    }
    std::erase_if(*tasks, [](const ScheduledTask& task) { return task.ID.empty(); });
    for (auto& task : *tasks) {
        task.Mode = CheckScheduleMode(task.Mode).value_or(std::string(modes[0]));
        task.Context = CheckScheduleContext(task.Context).value_or(std::string(run_context::Continue));
        if (task.Trigger() == trigger::Webhook && task.Secret.empty()) task.Secret = NewHookSecret();
        cleanStoredList(task, AccessKind::Connector, task.Connectors);
        cleanStoredList(task, AccessKind::Skill, task.Skills);
    }
    return *std::move(tasks);
}

}  // namespace ui
