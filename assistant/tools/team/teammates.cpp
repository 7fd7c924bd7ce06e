// team_create, team_delete and send_message: agents with a name, which keep their conversation from one message
// to the next.
#include <fmt/format.h>

#include "assistant/run/session.h"
#include "assistant/tools/args/arguments.h"
#include "assistant/tools/args/scoped.h"
#include "assistant/tools/team/team.h"
#include "base/text.h"

namespace tools {
namespace {

using assistant::TaskManager;

std::vector<Property> createParameters(const AgentList& agents) {
    std::vector<std::string> types;
    for (const auto& agent : agents)
        if (agent.ReadOnly) types.push_back(agent.Type);
    return {
        {"name",
         schema::String("The teammate's name, used to address it with send_message. Short and unique, e.g. "
                        "\"auth-reviewer\".")},
        {"agent",
         schema::OneOf("Which read-only agent definition the teammate uses. Defaults to explore.", types)},
        {"first_message", schema::String("Optional first message to send immediately, e.g. its standing "
                                         "instructions plus its first task.")},
    };
}

class createTool : public Described, public ScopedClassifier, public NeverConcurrent {
public:
    explicit createTool(const Delegation& delegation)
        : Described(
              "team_create",
              "Create a named, persistent teammate agent. Unlike a one-shot task, a teammate keeps its "
              "transcript across messages: send it work with send_message (by name or id), and its replies "
              "arrive as <teammate_message> notifications. Only read-only agents can be teammates. Dismiss "
              "with team_delete or task_stop. Use teammates when a conversation with the worker matters; use "
              "task for fire-and-forget work.",
              {"name"}, createParameters(delegation.Agents)),
          delegation(delegation) {}

    Classification Classify(const ToolContext&, const Arguments& arguments) const override {
        const auto name = OptionalString(arguments, "name", "a teammate");
        return {.Summary = "create teammate " + name, .Scope = name};
    }

    base::Result<ToolResult> Execute(base::Context& ctx, const ToolContext&,
                                     const Arguments& arguments) override {
        auto* const session = delegation.Session;
        if (!session || !session->Tasks()) return base::Error("teammates are not available in this session");
        TRY(CheckAgent(delegation.Agents, OptionalString(arguments, "agent")));
        const auto name = TRY(RequiredString(arguments, "name"));
        const assistant::TeammateRequest request{
            .Name = std::string(text::Trim(name)),
            .Definition = ResolveAgent(delegation.Agents, OptionalString(arguments, "agent")),
            .Options = delegation.Options,
            .Think = delegation.Think,
        };
        const auto id = TRY(session->StartTeammate(ctx, request));
        auto said = fmt::format(
            "Created teammate {} ({} agent) as task {}. Message it with send_message; replies arrive as "
            "<teammate_message> notifications; dismiss it with team_delete.",
            text::Quote(name), request.Definition.Type, id);
        const auto first = OptionalString(arguments, "first_message");
        if (!first.empty() && session->Tasks()->SendMessage(id, first)) said += " Its first message is queued.";
        return ToolResult{.Content = said};
    }

private:
    const Delegation delegation;
};

class deleteTool : public Described, public ScopedClassifier, public NeverConcurrent {
public:
    explicit deleteTool(TaskManager& tasks)
        : Described("team_delete",
                    "Dismiss a teammate by name or task id. Its transcript ends; messages already queued are "
                    "dropped.",
                    {"name"}, {{"name", schema::String("The teammate's name or task id.")}}),
          tasks(tasks) {}

    Classification Classify(const ToolContext&, const Arguments& arguments) const override {
        const auto name = OptionalString(arguments, "name");
        return {.Summary = "dismiss teammate " + name, .Scope = name};
    }

    base::Result<ToolResult> Execute(base::Context&, const ToolContext&, const Arguments& arguments) override {
        const auto name = TRY(RequiredTrimmed(arguments, "name"));
        const auto id = TRY(tasks.Resolve(name));
        TRY(tasks.Kill(id));
        return ToolResult{.Content = fmt::format("Dismissed teammate {} ({}).", name, id)};
    }

private:
    TaskManager& tasks;
};

class sendTool : public Described, public ScopedClassifier, public NeverConcurrent {
public:
    explicit sendTool(TaskManager& tasks)
        : Described(
              "send_message",
              "Send a message to a running background task or a teammate (by task id or teammate name). A "
              "running task reads it at its next step and adjusts course; a teammate runs a turn on it and "
              "replies with a <teammate_message> notification. The message must stand alone: the recipient "
              "cannot see this conversation.",
              {"id", "message"},
              {
                  {"id", schema::String("The background task id, or a teammate's name.")},
                  {"message", schema::String("What to tell the agent. Self-contained: include any paths, "
                                             "names or constraints it needs.")},
              }),
          tasks(tasks) {}

    Classification Classify(const ToolContext&, const Arguments& arguments) const override {
        const auto id = OptionalString(arguments, "id");
        return {.Summary = "message background task " + id, .Scope = id};
    }

    base::Result<ToolResult> Execute(base::Context&, const ToolContext&, const Arguments& arguments) override {
        const auto recipient = TRY(RequiredString(arguments, "id"));
        const auto message = TRY(RequiredString(arguments, "message"));
        const auto id = TRY(tasks.Resolve(recipient));
        TRY(tasks.SendMessage(id, message));
        return ToolResult{.Content =
                              fmt::format("Message queued for {}; it will read it at its next step.", id)};
    }

private:
    TaskManager& tasks;
};

}  // namespace

std::shared_ptr<Tool> NewTeamCreateTool(Delegation delegation) {
    if (delegation.Agents.empty()) delegation.Agents = BuiltInAgents();
    return std::make_shared<createTool>(delegation);
}

std::shared_ptr<Tool> NewTeamDeleteTool(TaskManager& tasks) { return std::make_shared<deleteTool>(tasks); }
std::shared_ptr<Tool> NewSendMessageTool(TaskManager& tasks) { return std::make_shared<sendTool>(tasks); }

}  // namespace tools
