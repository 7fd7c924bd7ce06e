// The types of agents that work can be handed to: three of our own, and those of the person's files.
#pragma once
#include <string>
#include <string_view>
#include <vector>

#include "assistant/settings/agent_definitions.h"

namespace tools {

using AgentList = std::vector<assistant::AgentDefinition>;

AgentList BuiltInAgents();  // explore, plan, general
// The built-in ones, each replaced where it stands by a file's of its type; then the files' other ones.
assistant::Loaded<AgentList> AvailableAgents(const std::string& workspace);
// Fails when none is of that type; a blank one is anybody's.
base::Result<> CheckAgent(const AgentList& agents, std::string_view type);
// The one of that type, in any letter case; else the first that only reads; else the first. There must be one.
const assistant::AgentDefinition& ResolveAgent(const AgentList& agents, std::string_view type);

}  // namespace tools
