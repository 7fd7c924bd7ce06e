#include "desktop/ui/automations/unattended_run.h"

#include <fmt/format.h>

#include <algorithm>

#include "assistant/registry.h"
#include "assistant/run/run_work.h"
#include "assistant/tools/protocol/tools.h"
#include "assistant/tools/shell/background_shells.h"
#include "base/files/folders.h"
#include "base/log.h"
#include "base/text.h"
#include "desktop/ui/automations/access_check.h"
#include "desktop/ui/automations/texts.h"
#include "desktop/ui/automations/wording.h"
#include "desktop/ui/runs/registry.h"
#include "desktop/ui/runs/setup/agent_run.h"
#include "desktop/ui/runs/sleep.h"
#include "desktop/ui/runs/stops.h"
#include "desktop/ui/runs/turn_notes.h"

namespace ui {
namespace {

constexpr std::size_t maxGroupName = 60;

// Shared with the run's sub-agents, whose calls count too.
class unattendedPrompter : public assistant::ApprovalPrompter {
public:
    base::Result<assistant::Approval> PromptApproval(base::Context&,
                                                     const assistant::ApprovalRequest& request) override {
        std::lock_guard lock(mu);
        count += std::ssize(request.Calls);
        for (const auto& call : request.Calls) {
            if (const auto connection = connections.find(call.ToolName); connection != connections.end())
                unticked.insert(connection->second);
            if (asked.empty()) asked = text::Trim(call.Summary);
            if (asked.empty() && !call.ToolName.empty()) asked = "use " + call.ToolName;
        }
        return assistant::Approval{.Reason = std::string(texts::nobody_approves)};
    }

    void KnowConnections(const assistant::Registry& tools) {
        std::lock_guard lock(mu);
        for (const auto& name : tools.Names())
            if (auto connection = tools::MCPServerOf(*tools.Get(name)); connection)
                connections[name] = *std::move(connection);
    }

    void Tell(RunReport& report) {
        std::lock_guard lock(mu);
        report.Unticked = unticked;
        report.Skipped = count;
        report.SkippedFirst = asked.empty() ? "take an action" : asked;
    }

private:
    std::mutex mu;
    std::string asked;
    std::int64_t count = 0;
    std::map<std::string, std::string> connections;  // by their tools
    std::set<std::string> unticked;
};

std::string runHeading(const ScheduledTask& task, const RunCause& cause) {
    auto detail = text::ReplaceAll(cause.Detail, "\n", " ");
    std::ranges::replace(detail, '[', '(');
    std::ranges::replace(detail, ']', ')');
    if (cause.Kind == trigger::Folder) return fmt::format("[Folder run {}, {}]", task.ID, detail);
    if (cause.Kind == trigger::Webhook) return fmt::format("[Webhook run {}, {}]", task.ID, detail);
    if (cause.Kind == trigger::Manual) return fmt::format("[Manual run {}]", task.ID);
    return fmt::format("[Scheduled run {}, per schedule {}]", task.ID, text::Quote(task.Schedule));
}

// Gives the group that it had to make.
std::string fileFreshRun(store::Store& store, const ScheduledTask& task) {
    const auto warn = [&](const char* what, const base::Error& why) {
        base::log::Warn(what, {{"task", task.ID}, {"error", why}});
    };
    std::string made;
    base::Result<> filed = store::ErrChatGroupNotFound;
    if (!task.GroupID.empty()) filed = store.SetChatGroup(task.ChatID, task.GroupID);
    if (!filed && filed.error().Is(store::ErrChatGroupNotFound)) {
        const auto group = store.CreateChatGroup(Clip(ScheduleTitleOf(task), maxGroupName));
        if (!group) {
            warn("could not make a group for a scheduled task", group.error());
            return "";
        }
        made = group->ID;
        filed = store.SetChatGroup(task.ChatID, made);
    }
    if (!filed) warn("could not file a scheduled run in its group", filed.error());
    return made;
}

void loadChosen(base::Context& ctx, RunServices& services, AgentRun& run, const ScheduledTask& task,
                RunReport& report) {
    run.Load();
    if (!run.Skills)
        base::log::Warn("scheduled run without skills", {{"task", task.ID}, {"error", run.Skills.error()}});
    report.Missing = ConnectorGaps(ctx, services, *run.Servers(), task.Connectors);
    const auto toldAsGaps = std::ranges::count(report.Missing, GapReason::NeedsApproval, &AccessGap::Reason);
    report.WaitsForConsent = std::ssize(run.Waiting()) > toldAsGaps;
    std::ranges::move(LimitSkills(run.Skills, task.Skills), std::back_inserter(report.Missing));
}

// Gives the conversation before it.
std::vector<sdk::Message> recordTurn(store::Store& store, AgentRun& run, const ScheduledTask& task,
                                     const std::string& prompt, RunReport& report) {
    auto& history = run.History();
    auto before = run.LoadConversation().Messages;
    const auto plan = SavedChatState(store, task.ChatID).Plan;
    ArchiveFinishedPlan(store, task.ChatID, history, plan);
    history.RecordUser(prompt);
    SaveChatWorkspace(store, task.ChatID, task.Workspace);
    report.ChatStored = true;
    if (task.Context == run_context::Fresh) report.GroupID = fileFreshRun(store, task);
    return before;
}

assistant::PromptOptions promptFor(const ScheduledTask& task, const RunCause& cause, const AccessGaps& gaps) {
    const bool wasDue = cause.Kind == trigger::Schedule && !cause.Manual;
    const auto lateness = wasDue ? LatenessNote(task.Schedule, cause.At, base::Time::Now()) : "";
    const auto ongoing =
        task.Context == run_context::Continue ? fmt::format("\n\n{}", texts::ongoing_task) : "";
    return {
        .Closing = std::string(texts::scheduled_run),
        .Context = lateness + ongoing + GivenGuide(task.Connectors, task.Skills, gaps) + MissingGuide(gaps)};
}

std::string finalReply(const std::vector<sdk::Message>& messages) {
    for (auto message = messages.rbegin(); message != messages.rend(); message++)
        if (message->Role == "assistant" && !text::Trim(message->Content).empty()) return message->Content;
    return "";
}

}  // namespace

std::string RunPrompt(const ScheduledTask& task, const RunCause& cause) {
    return runHeading(task, cause) + "\n\n" + task.Prompt + (cause.Data.empty() ? "" : "\n\n" + cause.Data);
}

base::Result<> UnattendedRunner::Run(base::Context& ctx, const ScheduledTask& task, const RunCause& cause,
                                     RunReport& report) const {
    TRY(CheckNoUpdateRequired(UpdateRequired));
    if (!files::IsFolder(task.Workspace))
        return base::Error(fmt::format("its folder {} is not available", task.Workspace));
    const auto counted = Runs.Begin(task.ChatID);
    const auto stoppable = Stops.Register(task.ChatID, ctx);
    // The person may have written in the moment in which this was begun.
    while (!Stops.IsFirst(task.ChatID, ctx)) TRY(ctx.Sleep(std::chrono::milliseconds(100)));
    const auto awake = AcquireSleepInhibitor("scheduled agent run");

    const auto shells = std::make_shared<tools::BackgroundShells>();
    AgentRun run(Services, ctx,
                 {.ChatID = task.ChatID,
                  .Model = task.Model,
                  .Workspace = task.Workspace,
                  .Mode = task.Mode,
                  .SessionID = task.ChatID,
                  .Request = task.Prompt,
                  .Connectors = task.Connectors});
    loadChosen(ctx, Services, run, task, report);
    TRY(ctx.Check());
    // It could change nothing, and nobody is there to whom it could say so.
    if (const auto unclear = run.Policy()->Unclear(); !unclear.empty())
        return base::Error(fmt::format("the settings can't be read, so nothing may be changed: {}", unclear));
    const auto prompt = RunPrompt(task, cause);
    auto before = recordTurn(Services.Store, run, task, prompt, report);

    const auto nobody = std::make_shared<unattendedPrompter>();
    const auto work = std::make_shared<assistant::RunWork>();
    const auto began = base::Time::Now();
    report.Work = work;
    run.Open({.Session = {.ApprovalPrompter = nobody, .Unattended = true, .Work = work},
              .Tools = [&] { return tools::RegistryOptions{.Shells = shells}; },
              .AdjustTools =
                  [&](assistant::Registry& tools) {
                      GrantConnectors(*run.Policy(), tools, task.Connectors);
                      if (!task.Connectors) nobody->KnowConnections(tools);
                  }});
    base::log::Info("scheduled agent run starting", {{"task", task.ID},
                                                     {"chat", task.ChatID},
                                                     {"model", task.Model},
                                                     {"mode", String(run.Policy()->Mode())}});
    const sdk::Message request{
        .Role = "user", .Content = WithSkillNote(run.Skills ? &*run.Skills : nullptr, task.Prompt, prompt)};
    const auto outcome = run.Run({.Messages = std::move(before), .NewMessages = {request}},
                                 promptFor(task, cause, report.Missing));

    nobody->Tell(report);
    if (!shells->List().empty()) work->NoteCommand(began);  // who knows when it was at work
    run.CloseHistory();
    // Its chat is all that the person has of the run: one that could not be written is no success.
    if (const auto failure = outcome.Error ? outcome.Error : run.History().TakeFailure()) {
        base::log::Warn("scheduled agent run failed", {{"task", task.ID}, {"error", *failure}});
        return *failure;
    }
    if (outcome.Result) report.Reply = finalReply(outcome.Result->Messages);
    return {};
}

}  // namespace ui
