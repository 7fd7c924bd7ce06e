/*
 * Puts together the list of agents and finds one in it by type. AvailableAgents lays the
 * definitions from files over the built-in ones; the other two functions take the finished list.
 * CheckAgent refuses an unknown type, while ResolveAgent quietly falls back to another agent, so a
 * mistyped name is reported only if CheckAgent is asked first.
 */
#include "assistant/tools/team/agents.h"

#include <fmt/format.h>

#include <algorithm>

#include "assistant/tools/team/texts.h"
#include "base/text.h"

namespace tools {

using assistant::AgentDefinition;

// The order counts: ResolveAgent falls back to the first read-only entry, which is explore as long
// as no file replaces it with one that may write.
AgentList BuiltInAgents() {
    return {
        {
            .Type = "explore",
            .WhenToUse =
                "Search and understand code. Use for questions like \"where is X handled\", \"how does Y "
                "work\", or \"find everything that touches Z\". Reads and searches only; it cannot change "
                "anything, so it never interrupts you for approval.",
            .SystemPrompt = std::string(texts::explore),
            .ReadOnly = true,
        },
        {
            .Type = "plan",
            .WhenToUse =
                "Work out how to do something before doing it. Use for a large or risky change where the "
                "approach matters. Investigates and returns a concrete plan; it cannot change anything.",
            .SystemPrompt = std::string(texts::plan),
            .ReadOnly = true,
        },
        {
            .Type = "general",
            .WhenToUse =
                "Carry out a self-contained piece of work end to end, including changes. Use only when the "
                "work is genuinely separable and you do not need to see the intermediate steps; otherwise "
                "do it yourself. Changes still require the usual approval.",
            .SystemPrompt = std::string(texts::general),
        },
    };
}

assistant::Loaded<AgentList> AvailableAgents(const std::string& workspace) {
    auto agents = BuiltInAgents();
    auto loaded = assistant::LoadAgentDefinitions(workspace);
    for (auto& definition : loaded.Value) {
        // The search covers the entries added by this loop too, so of two files with the same new
        // type the later one wins, in the earlier one's place.
        const auto known = std::ranges::find(agents, definition.Type, &AgentDefinition::Type);
        if (known == agents.end())
            agents.push_back(std::move(definition));
        else
            *known = std::move(definition);
    }
    return {std::move(agents), std::move(loaded.Errors)};
}

base::Result<> CheckAgent(const AgentList& agents, std::string_view type) {
    std::vector<std::string> types;
    for (const auto& agent : agents) types.push_back(agent.Type);
    const auto wanted = text::Trim(type);
    // A blank type passes because ResolveAgent has an answer for it.
    if (wanted.empty() ||
        std::ranges::any_of(types, [&](const auto& each) { return text::EqualFold(each, wanted); }))
        return {};
    return base::Error(
        fmt::format("there is no agent {}; use one of: {}", text::Quote(wanted), text::Join(types, ", ")));
}

// The result points into the list, so the list must outlive it and stay unchanged; don't pass a
// temporary one.
const AgentDefinition& ResolveAgent(const AgentList& agents, std::string_view type) {
    auto found = std::ranges::find_if(
        agents, [&](const auto& agent) { return text::EqualFold(agent.Type, text::Trim(type)); });
    if (found == agents.end()) found = std::ranges::find_if(agents, &AgentDefinition::ReadOnly);
    return found == agents.end() ? agents.front() : *found;
}

}  // namespace tools
