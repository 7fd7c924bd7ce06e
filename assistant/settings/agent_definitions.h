// Agent definitions: Markdown files that describe further types of sub-agents.
#pragma once
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "assistant/registry.h"
#include "assistant/settings/loaded.h"

namespace assistant {

struct AgentDefinition {
    std::string Type;       // its name: letters, digits, "-" and "_"
    std::string WhenToUse;  // what the model decides by
    std::string SystemPrompt;
    std::vector<std::string> AllowTools;  // empty: all of its parent's
    std::vector<std::string> DenyTools;
    std::string Model;               // empty or "inherit": its parent's
    std::int64_t MaxToolRounds = 0;  // 0: 30
    bool ReadOnly = false;           // its Gate refuses every call that does more than read
    std::string Source;              // "plugin", "user", "project"
};

// By type. A project's definition replaces the person's, which replaces a plugin's.
Loaded<std::vector<AgentDefinition>> LoadAgentDefinitions(const std::string& workspace);
// `name`: the file's, without ".md".
base::Result<AgentDefinition> ParseAgentDefinition(std::string_view text, std::string_view name,
                                                   std::string_view source);

// What the agent may use of its parent's tools. None can start or steer further agents.
Registry ToolsFor(const AgentDefinition& agent, const Registry& parent);

}  // namespace assistant
