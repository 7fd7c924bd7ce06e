/*
 * Shortens a stored chat on request: the conversation is loaded, a model summarises it, and the
 * result is recorded in the chat's history. The inner function does this work and returns the
 * summary or an error; the outer one turns that into events for the page. Progress goes out
 * through the same callback, which stamps each event with chat and model. A failure ends in an
 * error event, without the finishing event that a success sends last.
 */
#include "desktop/ui/agent/compaction.h"

#include "base/log.h"
#include "desktop/ui/runs/setup/agent_run.h"

namespace ui {
namespace {

using assistant::Event;
using assistant::compaction_trigger::Force;
namespace event = assistant::event;

// Gives the summary.
base::Result<std::string> compact(base::Context& ctx, const RunServices& services,
                                  const AgentChatClientMsg& start, const std::function<void(Event)>& tell) {
    AgentHistory history(services.Store, start.ChatID, start.Model);
    const auto stored = history.LoadConversation(SightOf(ctx, services, start.Model, start.Vision)).Messages;
    // Checked before the start is announced, so an empty chat yields an error alone.
    if (stored.empty()) return base::Error("There is no stored conversation to compact yet.");

    tell({.Type = event::CompactionStarted, .CompactionTrigger = Force});
    const assistant::CompactionRequest request{
        .ChatID = start.ChatID,
        .Model = start.Model,
        .Messages = stored,
        .Force = true,
        .KeepUserTurns = start.KeepUserTurns,
        .Progress =
            [&](const auto& soFar) { tell({.Type = event::CompactionProgress, .Tokens = soFar.Tokens}); },
    };
    auto result =
        TRY(NewCompactor(ctx, services, start.Model)->MaybeCompact(ctx, request), "Compaction failed");
    // Declining to compact is no failure of the compactor, yet it must end here, or the history
    // would be recorded anew without a summary.
    if (!result.Compacted)
        return base::Error(result.Reason.empty() ? "nothing to compact" : result.Reason)
            .Wrap("Compaction did not run");
    TRY(history.RecordSummary(std::move(result.Messages)), "The summary was produced but could not be stored");
    return std::move(result.Summary);
}

}  // namespace

void RunManualCompaction(base::Context& ctx, const RunServices& services, AgentChatConn& page,
                         const AgentChatClientMsg& start) {
    if (!page.Send({.Type = "ready", .Workspace = start.Workspace})) return;
    const auto tell = [&](Event told) {
        told.ChatID = start.ChatID;
        told.Model = start.Model;
        page.TellEvent(told);
    };
    const auto summary = compact(ctx, services, start, tell);
    if (!summary) return tell({.Type = event::Error, .Error = summary.error().Text()});

    const Event compacted{.Type = event::Compacted, .CompactionTrigger = Force, .Content = *summary};
    tell(compacted);
    // Counted only after the summary has been stored, so failed attempts don't show in the chat's
    // usage.
    if (const auto usage = RecordChatUsage(services.Store, start.ChatID, compacted))
        page.Tell({.Type = "task_usage", .Usage = usage});
    tell({.Type = event::RunFinished, .Status = assistant::run_status::Done});
    base::log::Info("manual compaction completed", {{"chat", start.ChatID}, {"model", start.Model}});
}

}  // namespace ui
