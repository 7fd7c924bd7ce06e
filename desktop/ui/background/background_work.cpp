#include "desktop/ui/background/background_work.h"

#include "base/text.h"
#include "base/text_forms.h"
#include "desktop/ui/http/asked.h"
#include "desktop/ui/http/whole_seconds.h"

namespace ui {
namespace {

constexpr std::size_t tailBytes = 64'000, reportRunes = 400;

base::Result<ShellRequest> shellRequestOf(const Call& call) {
    auto asked = call.Body<ShellRequest>();
    if (!asked) return PlainRefusal(400, "that request could not be read");
    return asked;
}

base::Result<std::shared_ptr<tools::BackgroundShells>> shellsOf(const KeptChats& chats,
                                                                std::string_view chatID) {
    auto shells = chats.PeekAgentShells(chatID);
    if (!shells) return PlainRefusal(404, "no shells for this chat");
    return shells;
}

base::Result<std::shared_ptr<assistant::TaskManager>> tasksOf(const KeptChats& chats,
                                                              const AgentTaskActionRequest& asked) {
    if (text::Trim(asked.ChatID).empty() || text::Trim(asked.ID).empty())
        return PlainRefusal(400, "chatId and id are required");
    auto tasks = chats.PeekAgentTasks(asked.ChatID);
    if (!tasks) return PlainRefusal(404, "this chat has no background tasks");
    return tasks;
}

AgentTaskView agentTaskViewFromSnapshot(const assistant::AgentTaskSnapshot& task) {
    const bool running = task.Status == assistant::AgentTaskStatus::Running;
    const auto age = std::chrono::round<std::chrono::seconds>(base::Time::Now() - task.Started);
    auto report = text::Abridge(task.Report, reportRunes);
    return {
        .ID = task.ID,
        .Kind = task.Kind,
        .Name = task.Name,
        .Description = task.Description,
        .AgentType = task.AgentType,
        .Status = std::string(String(task.Status)),
        .StartedAt = WholeSeconds(task.Started).Local(),
        .RunningFor = running ? base::DurationText(age) : "",
        .ToolCalls = task.ToolCalls,
        .Recent = task.RecentActivities,
        .Report = std::move(report),
        .Error = task.Err,
    };
}

base::Result<> answerTask(Call& call, base::Result<assistant::AgentTaskSnapshot> task) {
    return call.Answer(AgentTaskResponse{agentTaskViewFromSnapshot(TRY(OrRefuse(400, std::move(task))))});
}

}  // namespace

base::Result<> BackgroundWork::AgentShellsRoute(Call& call) const {
    const auto shells = Chats.PeekAgentShells(call.TrimmedQuery("chatId"));
    return call.Answer(shells ? ShellsResponse{shells->Describe()} : ShellsResponse());
}

base::Result<> BackgroundWork::AgentShellTailRoute(Call& call) const {
    const auto shells = TRY(shellsOf(Chats, call.TrimmedQuery("chatId")));
    const auto tail = TRY(OrRefuse(404, shells->Tail(call.TrimmedQuery("id"), tailBytes)));
    return call.Answer(ShellTailResponse{tail.Text, tail.State});
}

base::Result<> BackgroundWork::AgentShellInputRoute(Call& call) const {
    const auto asked = TRY(shellRequestOf(call));
    const auto shells = TRY(shellsOf(Chats, asked.ChatID));
    TRY(OrRefuse(400, shells->SendInput(call.Ctx, asked.ID, asked.Input)));
    return call.Answer(ShellActionResponse{.Sent = true});
}

base::Result<> BackgroundWork::AgentShellKillRoute(Call& call) const {
    const auto asked = TRY(shellRequestOf(call));
    const auto shells = TRY(shellsOf(Chats, asked.ChatID));
    TRY(OrRefuse(400, shells->Kill(asked.ID)));
    return call.Answer(ShellActionResponse{.Killed = true});
}

base::Result<> BackgroundWork::AgentTasksRoute(Call& call) const {
    const auto chatID = call.TrimmedQuery("chatId");
    if (chatID.empty()) return PlainRefusal(400, "chatId is required");
    AgentTasksResponse answer;
    if (const auto tasks = Chats.PeekAgentTasks(chatID))
        for (const auto& task : tasks->List()) answer.Tasks.push_back(agentTaskViewFromSnapshot(task));
    return call.Answer(answer);
}

base::Result<> BackgroundWork::AgentTaskStopRoute(Call& call) const {
    const auto asked = TRY(Asked<AgentTaskActionRequest>(call));
    const auto tasks = TRY(tasksOf(Chats, asked));
    const auto id = TRY(OrRefuse(400, tasks->Resolve(asked.ID)));
    return answerTask(call, tasks->Kill(id));
}

base::Result<> BackgroundWork::AgentTaskMessageRoute(Call& call) const {
    const auto asked = TRY(Asked<AgentTaskActionRequest>(call));
    const auto tasks = TRY(tasksOf(Chats, asked));
    if (text::Trim(asked.Message).empty()) return PlainRefusal(400, "a message is required");
    const auto id = TRY(OrRefuse(400, tasks->Resolve(asked.ID)));
    TRY(OrRefuse(400, tasks->SendMessage(id, asked.Message)));
    return answerTask(call, tasks->Get(id));
}

}  // namespace ui
