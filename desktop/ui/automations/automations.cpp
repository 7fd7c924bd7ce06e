#include "desktop/ui/automations/automations.h"

#include <algorithm>
#include <set>

#include "assistant/permissions/decision.h"
#include "assistant/tools/service/schedules.h"
#include "base/files/files.h"
#include "base/log.h"
#include "base/random.h"
#include "base/text.h"
#include "config/environment.h"
#include "desktop/store/store.h"
#include "desktop/ui/runs/registry.h"
#include "desktop/ui/runs/setup/services.h"

namespace ui {
namespace {

class chatCronStore : public tools::CronStore {
public:
    chatCronStore(Automations& automations, CronChat chat) : automations(automations), chat(std::move(chat)) {}

    base::Result<tools::CronEntry> Create(const tools::CronRequest& request) override {
        const auto schedule = TRY(TriggerSpec(request.Trigger, request.Schedule));
        return entryOf(TRY(automations.Scheduler.Add({
            .Name = request.Name,
            .Prompt = request.Prompt,
            .Schedule = schedule,
            .Model = chat.Model,
            .Mode = Mode(),
            .Workspace = chat.Workspace,
            .Context = request.Context,
            .ChatID = chat.ChatID,
        })));
    }

    // One that asks is of no use to a run that nobody watches.
    std::string Mode() const override {
        const auto usual = CheckScheduleMode("");
        return CheckScheduleMode(String(chat.Mode())).value_or(*usual);
    }

    base::Result<> Delete(const std::string& id) override { return automations.Scheduler.Delete(id); }

    std::vector<tools::CronEntry> List() const override {
        auto tasks = automations.Scheduler.States();
        std::ranges::sort(tasks, SoonestFirst);
        std::vector<tools::CronEntry> entries;
        for (const auto& task : tasks) entries.push_back(entryOf(task));
        return entries;
    }

private:
    tools::CronEntry entryOf(const ScheduledTask& task) const {
        const bool hooked = task.Trigger() == trigger::Webhook;
        return {.ID = task.ID,
                .Name = task.Name,
                .Prompt = task.Prompt,
                .Schedule = task.Schedule,
                .Summary = ScheduleSummary(task.Schedule),
                .Mode = task.Mode,
                .NextRun = task.NextRun,
                .LastRun = task.LastRun,
                .LastNote = task.LastNote,
                .Paused = task.Paused,
                .Done = task.Done,
                .Trigger = std::string(task.Trigger()),
                .Context = task.Context,
                .WebhookURL = hooked ? automations.Hooks.URLFor(task.ID) : "",
                .WebhookCurl = hooked ? automations.Hooks.CurlFor(task) : "",
                .Watch = task.Trigger() == trigger::Folder ? task.WatchedFolder() : ""};
    }

    Automations& automations;
    const CronChat chat;
};

std::vector<std::string> sortedChats(std::set<std::string> ids) {
    ids.erase("");
    return {ids.begin(), ids.end()};
}

}  // namespace

Automations::Automations(UnattendedRunner given)
    : runner(std::move(given)),
      Scheduler({
          .Path = runner.Services.Store.DataFile("scheduled-agent-tasks.json"),
          .Runner = std::bind_front(&UnattendedRunner::Run, &runner),
          .ChatBusy = [this](const std::string& chatID) { return runner.Runs.Running(chatID); },
          .LastActivity = [this] { return base::Time::Unix(lastActivity).Local(); },
          .OnChange = [this] { Folders.Wake(); },
      }),
      Folders(Scheduler, runner.Services.Store.DataFile("watched-folders.json")),
      Hooks(Scheduler, {.Address = config::Var("KOVOWENLO_HOOKS_ADDR")}) {}

void Automations::Start() {
    Hooks.Start();
    Scheduler.Start();
    Folders.Start();
}

void Automations::Quit() {
    Scheduler.Quit();
    oneOffs.Cancel();
    Hooks.Stop();
}

void Automations::NoteActivity() {
    lastActivity = base::Time::Now().UnixSeconds();
    Scheduler.Wake();
}

std::shared_ptr<tools::CronStore> Automations::CronStoreFor(CronChat chat) {
    return std::make_shared<chatCronStore>(*this, std::move(chat));
}

base::Result<std::string> Automations::StartTriggeredTask(std::string_view workspace, std::string model,
                                                          std::string prompt) {
    if (oneOffs.Cancelled()) return ErrQuitting;
    const auto folder = text::Trim(workspace).empty() ? files::Home() : std::string(text::Trim(workspace));
    if (!folder) return base::Error("no workspace was given and none could be inferred");
    if (text::Trim(model).empty())
        model = runner.Services.Store.Settings().value_or(store::Settings()).SelectedModel;
    if (text::Trim(model).empty())
        return base::Error(
            "no model was given and this machine has no selected model; name one in the request");

    const ScheduledTask task{.ID = NewShortID("trigger-"),
                             .ChatID = base::NewUuid(),
                             .Model = std::move(model),
                             .Prompt = std::move(prompt),
                             .Workspace = *folder,
                             .Schedule = "remote trigger"};
    TRY(oneOffRuns.Start([this, task] {
        base::Context ctx(oneOffs);
        RunReport unread;
        if (const auto ran = runner.Run(ctx, task, {}, unread); !ran)
            base::log::Warn("a triggered run failed", {{"task", task.ID}, {"error", ran.error()}});
    }));
    return task.ID;
}

std::vector<std::string> Automations::NewestRunChats() {
    std::set<std::string> ids;
    for (const auto& task : Scheduler.States()) {
        const auto newest = std::find_if(task.Runs.rbegin(), task.Runs.rend(),
                                         [](const auto& run) { return !run.ChatID.empty(); });
        if (task.Context == run_context::Fresh && newest != task.Runs.rend()) ids.insert(newest->ChatID);
    }
    return sortedChats(std::move(ids));
}

std::vector<std::string> Automations::RunChats() {
    std::set<std::string> ids;
    for (const auto& task : Scheduler.States()) {
        ids.insert(task.ChatID);
        for (const auto& run : task.Runs) ids.insert(run.ChatID);
    }
    return sortedChats(std::move(ids));
}

std::map<std::string, base::Time> Automations::NextRunByChat() {
    std::map<std::string, base::Time> next;
    for (const auto& task : Scheduler.States())  // the soonest first
        if (!task.ChatID.empty() && task.IsActive() && task.Trigger() == trigger::Schedule)
            next.emplace(task.ChatID, task.NextRun);
    return next;
}

}  // namespace ui
