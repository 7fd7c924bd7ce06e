// What a Session is asked when it hands work to agents of its own. Those never hand it on.
#pragma once
#include <functional>
#include <string>
#include <vector>

#include "assistant/event.h"
#include "assistant/run/context/window.h"
#include "assistant/settings/agent_definitions.h"
#include "sdk/think.h"

namespace assistant {

struct SubagentRequest {
    std::string Description;  // a few words; the agent's events carry them
    std::string Prompt;
    AgentDefinition Definition;
    std::string Model;  // instead of the definition's
    ModelOptions Options;
    sdk::ThinkValue Think;

    // StartSubagent sets these three.
    bool Background = false;  // the agent goes on when its parent's sinks fail
    std::function<std::vector<std::string>()> MessageSource;
    std::function<void(const Event&)> OnEvent;  // sees each event before the parent's sinks
};

struct SubagentResult {
    std::string Report;
    std::int64_t ToolCalls = 0;
};

struct TeammateRequest {
    std::string Name;
    AgentDefinition Definition;  // of an agent that only reads
    ModelOptions Options;
    sdk::ThinkValue Think;
};

}  // namespace assistant
