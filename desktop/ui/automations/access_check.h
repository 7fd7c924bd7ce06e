// Holds an automation's chosen names against what its folder really has.
#pragma once
#include <map>

#include "desktop/ui/automations/task.h"
#include "desktop/ui/runs/setup/services.h"

namespace assistant {
class Policy;
class Registry;
}  // namespace assistant
namespace mcp {
class Manager;
}

namespace ui {

// For one request: it reads each folder once, and never connects to a server.
class AccessCheck {
public:
    AccessCheck(base::Context& ctx, RunServices& services) : ctx(ctx), services(services) {}

    AccessGaps Gaps(const ScheduledTask& task);
    // Names that `known` has already are not looked at: an automation keeps one whose connection has gone.
    base::Result<> CheckNewNames(const std::string& folder, AccessKind kind, const AccessList& names,
                                 const AccessList& known);

private:
    const mcp::ServerConfig* serverOf(const std::string& folder, const std::string& name);  // null: none
    const base::Result<assistant::SkillCatalog>& skillsOf(const std::string& folder);
    std::optional<GapReason> connectorProblem(const mcp::ServerConfig* server);

    base::Context& ctx;
    RunServices& services;
    std::map<std::string, std::vector<mcp::ServerConfig>> servers;
    std::map<std::string, base::Result<assistant::SkillCatalog>> skills;
};

// For a run, once its servers are connected.
AccessGaps ConnectorGaps(base::Context& ctx, RunServices& services, const mcp::Manager& connected,
                         const AccessList& chosen);
AccessGaps LimitSkills(base::Result<assistant::SkillCatalog>& skills, const AccessList& chosen);
// Choosing a connection approves its tools, but never a destructive one, and none in plan mode.
void GrantConnectors(assistant::Policy& policy, const assistant::Registry& registry, const AccessList& chosen);

}  // namespace ui
