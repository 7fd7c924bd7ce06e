// The Session's agents of its own: sub-agents, which do one task, and teammates, which answer messages.
#include <fmt/format.h>

#include <algorithm>
#include <ranges>

#include "assistant/prompt/system_prompt.h"
#include "assistant/run/dispatch.h"
#include "assistant/run/session.h"
#include "base/text.h"
#include "base/text_forms.h"

namespace assistant {
namespace {

// Applies when a definition leaves MaxToolRounds at zero or below; childSession makes the choice.
constexpr std::int64_t usualToolRounds = 30;
// Limits reports, teammates' replies and the list of what a stopped agent has done. The "[...
// truncated]" mark is added on top: 24,001 letters become 24,000 and the mark.
constexpr std::size_t longestReport = 24'000;
constexpr std::string_view teammateNote =
    "<teammate_message>\n<from>{}</from>\n<task_id>{}</task_id>\n<message>{}</message>\n</teammate_message>";

// For the wording of messages to the caller. Events carry the type as the definition has it, even
// when it is empty.
std::string typeOf(const AgentDefinition& agent) { return agent.Type.empty() ? "general-purpose" : agent.Type; }

std::string capped(std::string_view words, std::string_view what) {
    return text::Abridge(words, longestReport, fmt::format("\n\n[{} truncated]", what));
}

// An assistant message that holds nothing but tool calls or blanks does not count as something
// written.
bool isProse(const sdk::Message& message) {
    return message.Role == "assistant" && !text::Trim(message.Content).empty();
}

// What the agent wrote after its last tool result; without that, the last thing it wrote.
SubagentResult subagentReport(const Messages& messages) {
    // With "Looking", a tool result, "Three." and "Done.", the report is "Three.\n\nDone.". If the
    // messages end at the tool result, conclusion is empty and Report is still "Looking".
    SubagentResult result;
    std::vector<std::string> conclusion;
    for (const auto& message : messages) {
        // Counts what the model asked for, whether or not the call was carried out.
        result.ToolCalls += std::ssize(message.ToolCalls);
        if (message.Role == "tool") conclusion.clear();
        // Report gets a copy, so it outlives the clearing of conclusion at the next tool result.
        if (isProse(message)) result.Report = conclusion.emplace_back(text::Trim(message.Content));
    }
    if (!conclusion.empty()) result.Report = text::Join(conclusion, "\n\n");
    return result;
}

// Not from before the question: an earlier answer would pass for this one's.
std::string lastAssistantProse(const Messages& messages, const std::string& question) {
    // Goes backwards, so that the newest prose wins. The search ends at the question itself, which
    // is recognised by its exact text.
    for (const auto& message : messages | std::views::reverse) {
        if (isProse(message)) return message.Content;
        if (message.Role == "user" && message.Content == question) break;
    }
    return "(the teammate finished the turn without a written reply)";
}

// Has its own copy of the parent's sinks: a background agent outlives its parent.
std::shared_ptr<EventSink> newForwarder(const EventSinks& sinks, const SubagentRequest& request) {
    // The event is taken by value, so the marks that tell parent and child apart go on this copy.
    return std::make_shared<EventSinkFunc>([sinks, request](Event event) {
        event.AgentType = request.Definition.Type;
        event.AgentDescription = request.Description;
        if (request.OnEvent) request.OnEvent(event);
        auto delivered = Emit(sinks, event);
        // In the foreground a failing sink is reported back to the agent's run. In the background
        // the failure is dropped, since the agent has to go on when nobody listens any more.
        return request.Background ? base::Result<>() : delivered;
    });
}

// Keeps a reference to the TaskManager, which therefore has to outlive the agent whose events come
// here.
std::function<void(const Event&)> activityRecorder(TaskManager& tasks, const std::string& id) {
    return [&tasks, id](const Event& event) {
        if (event.Type == event::ToolStarted) tasks.RecordActivity(id, event.ToolName);
    };
}

}  // namespace

// An agent that is ready to run. It refers to nothing of its parent's Session.
struct Session::child {
    std::shared_ptr<Session> Agent;  // shared, so that a task's work can be copied
    // DoTask and ServeAsTeammate work on copies, so one task's messages do not get into this.
    RunOptions Turn;                 // what all its turns have in common

    base::Result<SubagentResult> DoTask(base::Context& ctx, const SubagentRequest& request) const;
    void ServeAsTeammate(TaskManager& tasks, const BegunTask& task, std::string_view name) const;

private:
    std::string changesIn(const Messages& messages) const;
};

// A line for each call that may have changed something: else nobody knows what an agent that was stopped has
// done.
std::string Session::child::changesIn(const Messages& messages) const {
    // One pass is enough because a call stands before the tool message that answers it: by then
    // the call is in the map. A call that got no answer yields no line.
    const auto tools = Agent->offered().Tools;
    std::map<std::string, std::string> calls;  // what each does, by its id
    std::string out;
    for (const auto& message : messages) {
        for (const auto& call : message.ToolCalls) {
            // A name that the agent's registry does not know cannot have run, so it is left out.
            const auto* tool = tools ? tools->Get(call.Function.Name) : nullptr;
            if (!tool) continue;
            const auto change = Classify(*tool, Agent->Place(), ArgumentsOf(call));
            if (change.Risk != Risk::ReadOnly)
                calls[call.ID] = change.PathsOnlyTighten ? change.Summary : tool->Name();
        }
        // Calls that only read are not in the map, and SkippedByCancel stands in place of a result
        // when the call was not run. Neither belongs in a list of what has been done.
        const auto call = message.Role == "tool" ? calls.find(message.ToolCallID) : calls.end();
        if (call == calls.end() || message.Content == SkippedByCancel) continue;
        // Only the first line of the result is told, cut to 200. Without a line break, find gives
        // npos and substr takes the whole text. For a tool "write" that answered "written\n3
        // lines", this adds "- write: written".
        const auto told = text::Trim(message.Content);
        out +=
            fmt::format("\n- {}: {}", call->second, text::Abridge(told.substr(0, told.find('\n')), 200, "…"));
    }
    return out;
}

// Turns the outcome of a run into a report or an error. The order of the checks matters: first
// cancellation, then failure, then an empty report.
base::Result<SubagentResult> Session::child::DoTask(base::Context& ctx, const SubagentRequest& request) const {
    auto run = Turn;
    run.NewMessages.push_back({"user", request.Prompt});
    const auto outcome = Agent->Run(ctx, std::move(run));
    const auto type = typeOf(request.Definition);
    // Asked before the outcome is looked at: once ctx is cancelled, the agent's words are not
    // passed off as a report. If it had changed something, the error lists that and is still
    // ErrCancelled; otherwise the cause goes back as it is.
    if (const auto cause = ctx.Cause()) {
        const auto done = outcome.Result ? changesIn(outcome.Result->Messages) : "";
        if (done.empty()) return *cause;
        return base::Error(base::ErrCancelled,
                           fmt::format("stopped. Until then the {} agent had done this, which stays:{}", type,
                                       capped(done, "list")));
    }
    // A run can also end as cancelled while ctx had no cause above. That is passed on without the
    // words "agent failed".
    if (outcome.Error && outcome.Error->Is(base::ErrCancelled)) return *outcome.Error;
    auto result = outcome.Result ? subagentReport(outcome.Result->Messages) : SubagentResult();
    if (outcome.Error) {
        // A failed run may still bring messages. If the agent wrote something, that is worth more
        // to the caller than a bare error, so it becomes a report that opens with the failure;
        // only without a word is the failure returned as an error.
        if (result.Report.empty()) return outcome.Error->Wrap(fmt::format("the {} agent failed", type));
        result.Report = fmt::format("[The agent did not finish: {}. This is the last that it wrote.]\n\n{}",
                                    outcome.Error->Text(), result.Report);
    }
    // Only a run without an error gets here with nothing written. The caller gets a sentence to
    // act on instead of an empty result.
    if (result.Report.empty())
        result.Report = fmt::format(
            "The {} agent finished without a written conclusion after {} tool call(s). Ask again with a more "
            "specific task, or do the work directly.",
            type, result.ToolCalls);
    // Comes last, so that the note on an unfinished run counts towards the limit too.
    result.Report = capped(result.Report, "report");
    return result;
}

// Runs one turn for each batch of messages until the task is cancelled. WaitForMessages returns
// nothing only in that case, so an empty batch ends the loop.
void Session::child::ServeAsTeammate(TaskManager& tasks, const BegunTask& task, std::string_view name) const {
    // Lives as long as the loop: its Messages are the teammate's memory from one turn to the next.
    auto run = Turn;
    for (auto said = tasks.WaitForMessages(task); !said.empty(); said = tasks.WaitForMessages(task)) {
        // The last batch is already in Messages; left here, it would be asked again.
        run.NewMessages.clear();
        // Whatever was sent during the previous turn is asked together and gets one reply.
        for (const auto& words : said) run.NewMessages.push_back({"user", words});
        // Run gets a copy, because a failed turn still needs NewMessages below.
        auto outcome = Agent->Run(*task.Ctx, run);
        if (task.Ctx->Cancelled()) return;

        std::string reply;
        if (outcome.Error) {
            reply = fmt::format("(the turn failed: {})", outcome.Error->Text());
            // The question stays in memory without an answer, so the next turn still sees it. What
            // the failed turn itself produced is dropped.
            run.Messages.insert(run.Messages.end(), run.NewMessages.begin(), run.NewMessages.end());
        } else {
            // The result holds the whole conversation, earlier turns included, so it replaces the
            // memory instead of being added to it.
            run.Messages = std::move(outcome.Result->Messages);
            reply = capped(lastAssistantProse(run.Messages, said.back()), "reply");
        }
        tasks.EnqueueNote(fmt::format(teammateNote, name, task.ID, reply));
    }
}

// Holds the caller until the agent is done; the child session is gone when this returns.
base::Result<SubagentResult> Session::Subagent(base::Context& ctx, const SubagentRequest& request) {
    TRY(mayDelegate(request));
    return TRY(childSession(ctx, request)).DoTask(ctx, request);
}

// Returns the task's id as soon as the work is handed over. The report comes later, through the
// TaskManager.
base::Result<std::string> Session::StartSubagent(base::Context& ctx, SubagentRequest request) {
    TRY(mayDelegate(request));
    if (!options.Tasks) return ErrNoTasks;
    auto& tasks = *options.Tasks;
    // Has to come before the agent is made, since the agent's callbacks carry the task's id. Hence
    // a failure from here on must also end the task, or it would count as running.
    const auto task = TRY(tasks.Begin(request.Description, request.Definition.Type));
    // These three are set before childSession, which copies the request into the agent's event
    // sink and takes MessageSource from it.
    request.Background = true;
    request.MessageSource = [&tasks, id = task.ID] { return tasks.DrainMessages(id); };
    request.OnEvent = activityRecorder(tasks, task.ID);
    auto agent = childSession(ctx, request);
    if (!agent) {
        tasks.Fail(task.ID, agent.error().Text());
        return agent.error();
    }
    // The ctx inside is the task's own and not the caller's, so the end of the turn that started
    // the agent does not stop it.
    tasks.Start(task, [&tasks, id = task.ID, agent = *std::move(agent), request](base::Context& ctx) {
        // After a cancellation nothing is recorded here: TaskManager::Start then marks the task as
        // killed, unless Kill has already done so.
        if (const auto result = agent.DoTask(ctx, request))
            tasks.Complete(id, result->ToolCalls, result->Report);
        else if (!ctx.Cancelled())
            tasks.Fail(id, result.error().Text());
    });
    return task.ID;
}

// Makes the checks itself instead of calling mayDelegate, which would refuse a request that has no
// prompt yet.
base::Result<std::string> Session::StartTeammate(base::Context& ctx, const TeammateRequest& request) {
    if (isSubagent) return base::Error("a subagent cannot create teammates");
    if (!options.Tasks) return base::Error("teammates are not available in this session");
    if (!request.Definition.ReadOnly)
        return base::Error(fmt::format(
            "the {} agent can make changes, so it cannot run as a teammate; use a read-only agent, or do the "
            "mutating work in the foreground",
            request.Definition.Type));

    auto& tasks = *options.Tasks;
    const auto task = TRY(tasks.BeginTeammate(request.Name, request.Definition.Type));
    // Without a MessageSource: ServeAsTeammate fetches the messages itself between turns, so words
    // sent during a turn wait for the next one.
    auto agent = childSession(ctx, {.Description = request.Name,
                                    .Definition = request.Definition,
                                    .Options = request.Options,
                                    .Think = request.Think,
                                    .Background = true,
                                    .OnEvent = activityRecorder(tasks, task.ID)});
    // The task is listed by now. Left running, it would also keep its name taken for good.
    if (!agent) {
        (void)tasks.Kill(task.ID);  // it exists
        return agent.error();
    }
    // The ignored parameter is the same context as task.Ctx, which ServeAsTeammate uses. When the
    // loop returns, Start ends the task.
    tasks.Start(task, [&tasks, task, agent = *std::move(agent), name = request.Name](base::Context&) {
        agent.ServeAsTeammate(tasks, task, name);
    });
    return task.ID;
}

// What both kinds of sub-agent need, checked before a task is listed or a session is made.
base::Result<> Session::mayDelegate(const SubagentRequest& request) const {
    if (isSubagent) return base::Error("a subagent cannot start another subagent");
    if (text::Trim(request.Prompt).empty()) return base::Error("a subagent needs a task");
    return {};
}

base::Result<Session::child> Session::childSession(base::Context& ctx, const SubagentRequest& request) const {
    const auto& definition = request.Definition;
    // The request goes before the definition, and "inherit" in any case, or nothing, means the
    // parent's current model. With no model in the request, "Inherit" in the definition and a
    // parent on "large:cloud", the agent gets "large:cloud".
    auto model = request.Model.empty() ? definition.Model : request.Model;
    if (model.empty() || text::EqualFold(model, "inherit")) model = CurrentModel();
    if (text::Trim(model).empty())
        return base::Error("no model is available for the subagent; the parent run has not started");

    const auto parent = offered();
    // Shares the parent's policy, so a grant for the session holds for both, and its checkpoints,
    // so the agent's changes can be undone from there. The tools are a registry of its own,
    // narrowed by the definition. Tasks is left out.
    const auto agent = std::make_shared<Session>(SessionOptions{
        .Client = options.Client,
        .EventSinks = {newForwarder(options.EventSinks, request)},
        .Tools = parent.Tools ? std::make_shared<Registry>(ToolsFor(definition, *parent.Tools)) : nullptr,
        .Skills = options.Skills,
        .Policy = options.Policy,
        .Hooks = options.Hooks,
        .Unattended = options.Unattended,
        .WorkingDir = Place().WorkingDir,
        .Compactor = options.Compactor,
        .Checkpoints = options.Checkpoints,
        .Work = options.Work,
        .MessageSource = request.MessageSource,
        .Wait = options.Wait,
    });
    // Makes mayDelegate and StartTeammate refuse, which keeps agents one level deep.
    agent->isSubagent = true;
    agent->place.Outputs = Place().Outputs;  // so that it can read what its task names
    // With this, pausing the parent holds its agents too.
    agent->pause = pause;
    agent->gate = gate.ForSubAgent(definition.ReadOnly);
    agent->revealedGroups = {parent.Groups.begin(), parent.Groups.end()};

    // A definition's own prompt is used as it is; no tool groups are selected then.
    std::string prompt(text::Trim(definition.SystemPrompt));
    if (prompt.empty()) {
        // Done before the prompt is built, since that is given the groups the agent offers. A
        // teammate has no prompt yet, so here the choice is made from an empty message.
        agent->runGroups = agent->SelectToolGroups({{"user", request.Prompt}});
        prompt = BuildSystemPrompt(ctx, {.Model = model,
                                         .WorkingDir = agent->options.WorkingDir,
                                         .Tools = agent->options.Tools.get(),
                                         .ToolGroups = agent->offered().Groups,
                                         .Mode = options.Policy ? options.Policy->Mode() : Mode::Default,
                                         .MicroCompaction = !options.DisableMicroCompaction});
    }
    return child{agent,
                 {.Model = model,
                  .SystemPrompt = prompt,
                  .Options = request.Options,
                  .Think = request.Think,
                  .MaxToolRounds = definition.MaxToolRounds > 0 ? definition.MaxToolRounds : usualToolRounds}};
}

}  // namespace assistant
