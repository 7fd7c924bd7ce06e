// The tools that reach the person's tool servers (mcp/manager.h).
#pragma once
#include <functional>
#include <memory>
#include <optional>
#include <set>
#include <string>

#include "assistant/registry.h"

namespace mcp {
class Manager;
}

namespace tools {

// Shared, since an agent in the background keeps its tools when the run has ended.
using MCPManager = std::shared_ptr<mcp::Manager>;

// The tools of the servers that are connected now. Those of small servers are in every prompt while there is
// room, and so are all of `alwaysAdvertise`; the others wait to be searched for. Gives their number.
std::size_t RegisterMCPTools(assistant::Registry& registry, const MCPManager& manager,
                             const std::set<std::string>& alwaysAdvertise);
// "mcp__server__tool", in the characters and the length that every provider takes.
std::string MCPToolName(std::string_view server, std::string_view tool);
std::optional<std::string> MCPServerOf(const assistant::Tool& tool);  // none: it is one of our own
// What the servers say about themselves, for the system prompt. Empty: nothing.
std::string MCPInstructionsContext(const mcp::Manager* manager);

std::shared_ptr<assistant::Tool> NewListMCPResourcesTool(MCPManager manager);
std::shared_ptr<assistant::Tool> NewReadMCPResourceTool(MCPManager manager);
std::shared_ptr<assistant::Tool> NewMCPPromptTool(MCPManager manager);
std::shared_ptr<assistant::Tool> NewMCPAuthTool(
    MCPManager manager, std::function<base::Result<>(const std::string& url)> openBrowser);

}  // namespace tools
