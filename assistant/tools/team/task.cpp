// task: hands a piece of work to a sub-agent, and waits for its report or lets it work in the background.
#include <fmt/format.h>

#include "assistant/run/session.h"
#include "assistant/tools/args/arguments.h"
#include "assistant/tools/args/scoped.h"
#include "assistant/tools/team/team.h"
#include "base/text.h"

namespace tools {
namespace {

// The description, the schema and startInBackground all ask this, so what the model is offered
// matches what a call will accept. The session is tested first because it may be null.
bool backgroundAvailable(const Delegation& delegation) {
    return delegation.Session && delegation.Session->Tasks();
}

std::string description(const Delegation& delegation) {
    std::string said =
        "Delegate a self-contained piece of work to a subagent, which runs on its own and returns only its "
        "conclusion. Use this to keep a large investigation out of your own context: the subagent may read "
        "dozens of files, and you receive just the findings. The subagent cannot see this conversation, so its "
        "prompt must contain everything it needs.";
    if (backgroundAvailable(delegation))
        said +=
            "\n\nSet run_in_background to true to keep working while a read-only agent runs. You get a task id "
            "back immediately, a <task_notification> message when it finishes, and "
            "task_output/task_stop/task_list to check, wait for, or stop it. Fire several background tasks in "
            "a row to run independent investigations in parallel, then wait with task_output.";
    said += "\n\nAvailable agents:";
    // Listed in the order given, the same order as the choices in the schema.
    for (const auto& agent : delegation.Agents) said += fmt::format("\n- {}: {}", agent.Type, agent.WhenToUse);
    return std::string(text::Trim(said));
}

std::vector<Property> parameters(const Delegation& delegation) {
    std::vector<std::string> types;
    for (const auto& agent : delegation.Agents) types.push_back(agent.Type);
    std::vector<Property> all{
        {"description", schema::String("A three-to-five word label for this task, shown to the user.")},
        {"prompt",
         schema::String("The task, written so an agent with no knowledge of this conversation can carry "
                        "it out. Include the paths, names and constraints it needs.")},
        {"agent", schema::OneOf("Which agent to use. Defaults to explore, which is read-only.", types)},
    };
    if (backgroundAvailable(delegation))
        all.push_back(
            {"run_in_background",
             schema::Boolean("Run the agent in the background and return a task id immediately. Only "
                             "read-only agents can run in the background. You will be notified when it "
                             "finishes.")});
    return all;
}

// Execute has two ways out: in the foreground it blocks until the sub-agent's report is there, and
// in the background it returns a task id at once. Both use the same request.
class taskTool : public Described, public ScopedClassifier, public NeverConcurrent {
public:
    // The description and parameters are worked out once, here, so agents or a task manager that
    // turn up later would not appear in them. The base class is built before the field, so both
    // read from the parameter.
    explicit taskTool(const Delegation& delegation)
        : Described("task", description(delegation), {"description", "prompt"}, parameters(delegation)),
          delegation(delegation) {}

    // The risk follows the chosen agent, not the prompt: a read-only agent is ReadOnly, any other
    // is Write and carries a warning. An unknown name is not refused here, since agentOf still
    // returns some agent; Execute does the refusing. The agent's type is also the scope.
    Classification Classify(const ToolContext&, const Arguments& arguments) const override {
        const auto& agent = agentOf(arguments);
        return {
            .Risk = agent.ReadOnly ? Risk::ReadOnly : Risk::Write,
            .Summary = fmt::format("delegate to the {} agent: {}", agent.Type,
                                   OptionalString(arguments, "description", "a task")),
            .Warning = agent.ReadOnly
                           ? ""
                           : "The agent works on its own; each change it makes will still ask for approval.",
            .Scope = agent.Type,
        };
    }

    base::Result<ToolResult> Execute(base::Context& ctx, const ToolContext&,
                                     const Arguments& arguments) override {
        if (!delegation.Session) return base::Error("delegation is not available in this session");
        // Has to come before agentOf, which would quietly put another agent in place of an unknown
        // name. Here a wrong name ends in an error that lists the valid ones.
        TRY(CheckAgent(delegation.Agents, OptionalString(arguments, "agent")));
        const auto label = TRY(RequiredString(arguments, "description"));
        const auto prompt = TRY(RequiredString(arguments, "prompt"));
        const assistant::SubagentRequest request{
            .Description = label,
            .Prompt = prompt,
            .Definition = agentOf(arguments),
            .Options = delegation.Options,
            .Think = delegation.Think,
        };
        // Branches after the shared checks, so a background call needs a known agent, a
        // description and a prompt as well.
        if (OptionalBool(arguments, "run_in_background")) return startInBackground(ctx, request);
        const auto result = TRY(delegation.Session->Subagent(ctx, request));
        return ToolResult{.Content = fmt::format(
                              "The {} agent finished ({} tool call(s)). Its report follows; it could not see "
                              "this conversation, so check the findings answer what you actually needed.\n\n{}",
                              request.Definition.Type, result.ToolCalls, result.Report)};
    }

private:
    // Classify and Execute both choose through here, so the agent shown in the summary is the one
    // that runs.
    const assistant::AgentDefinition& agentOf(const Arguments& arguments) const {
        return ResolveAgent(delegation.Agents, OptionalString(arguments, "agent"));
    }

    base::Result<ToolResult> startInBackground(base::Context& ctx,
                                               const assistant::SubagentRequest& request) const {
        const auto& agent = request.Definition;
        // Checked again although the schema leaves run_in_background out in this case, because a
        // call can still contain it. It comes before the read-only check, so without a task
        // manager even an agent that writes gets this answer.
        if (!backgroundAvailable(delegation))
            return base::Error(
                "background tasks are not available in this session; run the agent in the foreground");
        if (!agent.ReadOnly)
            return base::Error(
                fmt::format("the {} agent can make changes, so it must run in the foreground where its "
                            "approval prompts stay attached to the work; drop run_in_background or use a "
                            "read-only agent",
                            agent.Type));
        // Returns once the agent has been started; its findings are not part of this result, hence
        // the hints on how to get them.
        const auto id = TRY(delegation.Session->StartSubagent(ctx, request));
        return ToolResult{
            .Content = fmt::format(
                "Started the {} agent in the background as task {}. Keep working. {} Use task_output to "
                "check on it or wait for it, task_stop to stop it, and task_list to see every background "
                "task.",
                agent.Type, id, assistant::HowTasksReport)};
    }

    // The tool's own copy, but the session inside it is held by pointer and must outlive the tool.
    const Delegation delegation;
};

}  // namespace

// The built-in agents have to be filled in before the tool is made, because its constructor writes
// the agent list into the description and schema.
std::shared_ptr<Tool> NewTaskTool(Delegation delegation) {
    if (delegation.Agents.empty()) delegation.Agents = BuiltInAgents();
    return std::make_shared<taskTool>(delegation);
}

}  // namespace tools
