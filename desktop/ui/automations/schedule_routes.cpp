#include "desktop/ui/automations/schedule_routes.h"

#include <fmt/format.h>

#include "assistant/prompt/scratch.h"
#include "base/files/folders.h"
#include "base/text.h"
#include "desktop/store/store.h"
#include "desktop/ui/automations/access_check.h"
#include "desktop/ui/automations/automations.h"
#include "desktop/ui/automations/schedule_records.h"
#include "desktop/ui/automations/wording.h"
#include "desktop/ui/runs/chat_state.h"
#include "desktop/ui/runs/title.h"

namespace ui {
namespace {

constexpr BodyOptions scheduleBody{.Limit = 16 << 10, .OnlyKnownKeys = true};
constexpr std::size_t maxPrompt = 8 << 10, maxTriggerBody = 1 << 20;

// What the scheduler and the checks refuse, in the page's words.
template <typename T>
base::Result<T> told(base::Result<T> result) {
    if (result) return result;
    const auto& error = result.error();
    if (error.Is(ErrNoScheduledTask)) return Refusal(404, "That schedule no longer exists.");
    if (error.Is(ErrAlreadyRunning))
        return Refusal(409, "This schedule is running now. Wait for it to finish.");
    if (error.Is(ErrQueueFull) || error.Is(ErrQuitting)) return error;
    if (error.Is(ErrNotSaved)) return Refusal(500, ScheduleProblem(error));
    const bool conflict = error.Is(ErrScheduleLimit) || error.Is(ErrNotWebhook) || error.Is(ErrNotRunning);
    return Refusal(conflict ? 409 : 400, ScheduleProblem(error));
}

base::Result<std::string> checkedPrompt(std::string_view prompt) {
    if (text::Trim(prompt).empty()) return Refusal(400, "Say what Palvo should do.");
    if (prompt.size() > maxPrompt) return Refusal(400, "The instructions are too long: keep them under 8 KB.");
    return std::string(text::Trim(prompt));
}

base::Result<std::string> checkScheduleFolder(std::string_view given) {
    const std::string folder(text::Trim(given));
    if (folder.starts_with('/') && files::IsFolder(folder)) return folder;
    return Refusal(400,
                   fmt::format("Palvo cannot work in {}: choose a folder that exists.", text::Quote(folder)));
}

base::Result<std::string> checkedChat(store::Store& store, std::string_view given) {
    const std::string id(text::Trim(given));
    if (id.empty()) return id;
    const auto chat = store.ChatSummary(id);
    if (chat) return id;
    return chat.error().Is(store::ErrChatNotFound) ? Refusal(404, "That task no longer exists.") : chat.error();
}

base::Result<std::string> modelOrSelected(store::Store& store, std::string model) {
    if (text::Trim(model).empty()) model = TRY(store.Settings()).SelectedModel;
    if (text::Trim(model).empty())
        return Refusal(400, "Choose a model in Palvo first, then schedule the task.");
    return model;
}

base::Result<> checkAccess(AccessCheck access, ScheduleChange& change, const ScheduledTask& existing) {
    const auto folder = change.Workspace.value_or(existing.Workspace);
    if (change.Connectors) change.Connectors = TRY(CleanAccessList(AccessKind::Connector, *change.Connectors));
    if (change.Skills) change.Skills = TRY(CleanAccessList(AccessKind::Skill, *change.Skills));
    TRY(access.CheckNewNames(folder, AccessKind::Connector, change.Connectors.value_or(std::nullopt),
                             existing.Connectors));
    return access.CheckNewNames(folder, AccessKind::Skill, change.Skills.value_or(std::nullopt),
                                existing.Skills);
}

base::Result<ScheduleChange> specOf(store::Store& store, const ScheduleCreateRequest& asked) {
    ScheduleChange spec{.Connectors = asked.Connectors, .Skills = asked.Skills};
    spec.Prompt = TRY(checkedPrompt(asked.Prompt));
    spec.Schedule = TRY(told(TriggerSpec(asked.Trigger, asked.Schedule)));
    TRY(told(ParseSchedule(*spec.Schedule, base::Time::Now())));
    spec.Mode = TRY(told(CheckScheduleMode(asked.Mode)));
    spec.Name = TRY(told(CleanScheduleName(asked.Name)));
    const bool unsaid = text::Trim(asked.Context).empty() && text::Trim(asked.ChatID).empty();
    spec.Context = TRY(told(CheckScheduleContext(unsaid ? run_context::Fresh : asked.Context)));
    if (spec.Context == run_context::Continue) spec.ChatID = TRY(checkedChat(store, asked.ChatID));
    spec.Model = TRY(modelOrSelected(store, asked.Model));
    spec.Workspace = TRY(checkScheduleFolder(text::Trim(asked.Workspace).empty() ? assistant::DefaultWorkspace()
                                                                                 : asked.Workspace));
    if (TriggerOf(*spec.Schedule) == trigger::Folder && !text::Trim(asked.Watch).empty())
        spec.Watch = TRY(checkScheduleFolder(asked.Watch));
    return spec;
}

base::Error unreadableChange() {
    return Refusal(400,
                   R"(Send the change as JSON, for example {"paused": true} or {"name": "Inbox summary"}.)");
}

base::Result<> readList(const json::Raw& given, std::optional<AccessList>& list) {
    if (given.Text.empty() || json::ReadInto(given.Text, list.emplace())) return {};
    return unreadableChange();
}

base::Result<ScheduleChange> changeOf(store::Store& store, const ScheduleUpdateRequest& asked) {
    ScheduleChange change{.Name = asked.Name,
                          .Schedule = asked.Schedule,
                          .Model = asked.Model,
                          .Mode = asked.Mode,
                          .Context = asked.Context,
                          .Watch = asked.Watch,
                          .Paused = asked.Paused};
    TRY(readList(asked.Connectors, change.Connectors));
    TRY(readList(asked.Skills, change.Skills));
    if (asked.Prompt) change.Prompt = TRY(checkedPrompt(*asked.Prompt));
    if (asked.Workspace) change.Workspace = TRY(checkScheduleFolder(*asked.Workspace));
    if (asked.Model && text::Trim(*asked.Model).empty())
        return Refusal(400, "Choose a model for this schedule.");
    if (asked.Watch && !text::Trim(*asked.Watch).empty()) TRY(checkScheduleFolder(*asked.Watch));
    if (asked.ChatID && asked.Context && text::Trim(*asked.Context) == run_context::Fresh)
        return Refusal(400, "A new task each run cannot also continue a task; choose one.");
    if (asked.ChatID) change.ChatID = TRY(checkedChat(store, *asked.ChatID));
    return change;
}

// Naming the trigger that it has must not plan its next run anew.
base::Result<> applyTrigger(ScheduleChange& change, std::string_view word, const ScheduledTask& task) {
    const bool keepsTime = text::Trim(word) == trigger::Schedule && task.Trigger() == trigger::Schedule;
    const auto schedule = TRY(TriggerSpec(word, change.Schedule.value_or(keepsTime ? task.Schedule : "")));
    if (change.Schedule || schedule != task.Schedule) change.Schedule = schedule;
    return {};
}

// The views of one answer.
class viewer {
public:
    viewer(base::Context& ctx, Automations& automations, RunServices& services)
        : automations(automations), store(services.Store), access(ctx, services) {
        for (const auto& group : store.ChatGroups().value_or(std::vector<store::ChatGroup>()))
            groupNames[group.ID] = group.Name;
    }

    ScheduleView Of(const ScheduleState& task) {
        ScheduleView view{.ID = task.ID,
                          .ChatID = task.ChatID,
                          .ChatTitle = titleOf(task.ChatID),
                          .Name = task.Name,
                          .Prompt = task.Prompt,
                          .Trigger = std::string(task.Trigger()),
                          .Schedule = task.Schedule,
                          .Context = task.Context,
                          .Recurring = task.Recurring,
                          .NextRun = task.NextRun,
                          .LastRun = task.LastRun,
                          .LastNote = task.LastNote,
                          .Paused = task.Paused,
                          .Done = task.Done,
                          .Running = task.Running,
                          .Queued = task.Queued,
                          .TaskBusy = task.TaskBusy,
                          .Model = task.Model,
                          .Mode = task.Mode,
                          .Workspace = task.Workspace,
                          .Connectors = task.Connectors,
                          .Skills = task.Skills,
                          .Runs = {task.Runs.rbegin(), task.Runs.rend()}};
        if (const auto group = groupNames.find(task.GroupID); group != groupNames.end())
            std::tie(view.GroupID, view.GroupName) = *group;
        if (task.Trigger() == trigger::Folder)
            view.Folder = {task.WatchedFolder(), automations.Folders.Status(task.ID)};
        if (task.Trigger() == trigger::Webhook) {
            const auto url = automations.Hooks.URLFor(task.ID);
            view.Webhook = {url, task.Secret, url + "/" + task.Secret, automations.Hooks.CurlFor(task)};
        }
        for (const auto& gap : access.Gaps(task))
            view.Missing.push_back(
                {std::string(String(gap.Kind)), gap.Name, std::string(String(gap.Reason)), GapMessage(gap)});
        return view;
    }

private:
    std::string titleOf(const std::string& chatID) const {
        if (chatID.empty()) return "";
        const auto page = store.ListChats({.IDs = std::vector{chatID}, .Limit = 1});
        return page && !page->Chats.empty() ? ChatTitle(page->Chats[0].Title, page->Chats[0].FirstMessage) : "";
    }

    Automations& automations;
    store::Store& store;
    AccessCheck access;
    std::map<std::string, std::string> groupNames;
};

}  // namespace

base::Result<> ScheduleRoutes::ListSchedules(Call& call) {
    viewer views(call.Ctx, automations, services);
    ScheduleList list{.MaxActive = MaxActiveSchedules,
                      .MaxRunning = MaxRunningSchedules,
                      .Hooks = automations.Hooks.Status()};
    for (const auto& state : automations.Scheduler.States()) list.Schedules.push_back(views.Of(state));
    return call.Answer(list);
}

base::Result<> ScheduleRoutes::CreateSchedule(Call& call) {
    const auto asked = call.Body<ScheduleCreateRequest>(scheduleBody);
    if (!asked)
        return Refusal(400, R"(Send the schedule as JSON, for example {"prompt": "Check my inbox", )"
                            R"("schedule": "@daily 09:00"}.)");
    auto spec = TRY(specOf(services.Store, *asked));
    TRY(told(checkAccess({call.Ctx, services}, spec, {})));
    return answer(call, TRY(told(automations.Scheduler.Add(spec))), 201);
}

base::Result<> ScheduleRoutes::UpdateSchedule(Call& call) {
    const auto asked = call.Body<ScheduleUpdateRequest>(scheduleBody);
    if (!asked) return unreadableChange();
    auto change = TRY(changeOf(services.Store, *asked));
    const auto task = TRY(told(automations.Scheduler.State(call.PathValue)));
    TRY(told(checkAccess({call.Ctx, services}, change, task)));
    if (asked->Trigger) TRY(told(applyTrigger(change, *asked->Trigger, task)));
    return answer(call, TRY(told(automations.Scheduler.Update(task.ID, change))));
}

base::Result<> ScheduleRoutes::DeleteSchedule(Call& call) {
    TRY(told(automations.Scheduler.Delete(call.PathValue)));
    return call.AnswerEmpty();
}

base::Result<> ScheduleRoutes::RunScheduleNow(Call& call) {
    return answer(call, TRY(told(automations.Folders.RunNow(call.PathValue))), 202);
}

base::Result<> ScheduleRoutes::StopScheduleRun(Call& call) {
    return answer(call, TRY(told(automations.Scheduler.StopRun(call.PathValue))));
}

base::Result<> ScheduleRoutes::RegenerateWebhookSecret(Call& call) {
    return answer(call, TRY(told(automations.Scheduler.RegenerateSecret(call.PathValue))));
}

base::Result<> ScheduleRoutes::AgentTrigger(Call& call) {
    const auto asked = call.Body<TriggerRequest>({.Limit = maxTriggerBody});
    if (!asked) return PlainRefusal(400, "invalid request body");
    const std::string prompt(text::Trim(asked->Prompt));
    if (prompt.empty()) return PlainRefusal(400, "a prompt is required");
    const auto id = automations.StartTriggeredTask(asked->Workspace, asked->Model, prompt);
    if (!id) return PlainRefusal(503, id.error().Text());
    return call.Answer(TriggerResponse{*id, *id}, 202);
}

base::Result<> ScheduleRoutes::answer(Call& call, const ScheduleState& state, int status) {
    return call.Answer(viewer(call.Ctx, automations, services).Of(state), status);
}

}  // namespace ui
