#include "assistant/tools/registry.h"

#include "assistant/run/session.h"
#include "assistant/skills/catalog.h"
#include "assistant/tools/code/checkpoint_tool.h"
#include "assistant/tools/code/code.h"
#include "assistant/tools/files/tools.h"
#include "assistant/tools/groups.h"
#include "assistant/tools/office/pdf_tool.h"
#include "assistant/tools/office/spreadsheet.h"
#include "assistant/tools/screen/tools.h"
#include "assistant/tools/service/knowledge.h"
#include "assistant/tools/service/schedules.h"
#include "assistant/tools/service/service.h"
#include "assistant/tools/service/web.h"
#include "assistant/tools/shell/tools.h"
#include "base/log.h"
#include "base/text.h"

namespace tools {
namespace {

using assistant::Registry;

void addFileTools(Registry& registry, const RegistryOptions& options) {
    registry.Register(NewListTool());
    registry.Register(NewSearchTool());
    registry.Register(NewReadTool());
    registry.Register(NewReadFilesTool());
    registry.Register(NewReadPDFTool(options.Browser.Pdf));
    registry.Register(NewSpreadsheetTool());
    registry.Register(NewWriteTool());
    registry.Register(NewEditTool());
    registry.Register(NewMoveTool());
    registry.Register(NewCopyTool());
    registry.Register(NewDeleteTool());
    registry.Register(NewNotebookEditTool());
    registry.Register(NewRememberTool());
    registry.Register(NewForgetTool());
    if (options.Screen) RegisterScreenTools(registry, *options.Screen);
    if (options.Browser.Register) options.Browser.Register(registry, options.Skills, options.Ask);
    if (options.Checkpoints) registry.Register(NewCheckpointTool(options.Checkpoints));
    if (!options.OutputSchema.empty())
        registry.Register(NewStructuredOutputTool(options.OutputSchema, options.StructuredResult));
    if (HasRemoteMachines()) registry.Register(NewRemoteTriggerTool());
    registry.Register(NewConfigTool());
    if (options.LSP) registry.Register(NewLSPTool(options.LSP));
}

void addShellTools(Registry& registry, const RegistryOptions& options) {
    registry.Register(NewBashTool({.Shells = options.Shells}));
    if (options.Shells) {
        registry.Register(NewBashOutputTool(options.Shells));
        registry.Register(NewBashInputTool(options.Shells));
        registry.Register(NewBashKillTool(options.Shells));
    }
    registry.Register(NewReplTool());
    registry.Register(NewEnterWorktreeTool());
    registry.Register(NewExitWorktreeTool());
}

void addWebTools(Registry& registry, Browsing browsing) {
    registry.Register(NewWebSearchTool(browsing));
    registry.Register(NewWebFetchTool());
}

void addSkillTools(Registry& registry, const RegistryOptions& options) {
    if (options.Skills->List().empty()) return;
    registry.Register(NewSkillTool(options.Skills, options.Browser.Register
                                                       ? assistant::SiteRecipes::Run
                                                       : assistant::SiteRecipes::DoNotRun));
    if (options.Skills->Undescribed() > 0) registry.Register(NewSkillSearchTool(options.Skills));
}

void addPlanTools(Registry& registry, const RegistryOptions& options) {
    if (options.TodoList)
        registry.Register(NewTodoWriteTool(options.TodoList, options.OnPlanChange, options.OnPlanArchive));
    if (options.Asker) registry.Register(NewAskUserQuestionTool(options.Asker));
    if (options.Policy) {
        const PlanModeOptions mode{options.Policy, options.PlanApprover, options.RestoreMode,
                                   options.OnModeChange};
        registry.Register(NewEnterPlanModeTool(mode));
        registry.Register(NewExitPlanModeTool(mode));
    }
}

AgentList agentsOf(const RegistryOptions& options) {
    if (!options.Agents.empty() || text::Trim(options.AgentsDir).empty()) return options.Agents;
    auto loaded = AvailableAgents(options.AgentsDir);
    for (const auto& error : loaded.Errors)
        base::log::Warn("an agent definition could not be loaded", {{"error", error}});
    return std::move(loaded.Value);
}

void addTeamTools(Registry& registry, const RegistryOptions& options) {
    const Delegation delegation{options.Session, agentsOf(options), options.AgentOptions, options.AgentThink};
    registry.Register(NewTaskTool(delegation));
    auto* const tasks = options.Session->Tasks();
    if (!tasks) return;
    registry.Register(NewTaskOutputTool(*tasks));
    registry.Register(NewTaskStopTool(*tasks));
    registry.Register(NewTaskListTool(*tasks));
    registry.Register(NewSendMessageTool(*tasks));
    registry.Register(NewSleepTool());
    registry.Register(NewTeamCreateTool(delegation));
    registry.Register(NewTeamDeleteTool(*tasks));
    registry.Register(NewMonitorTool(tasks));
    if (options.SharedTasks) {
        registry.Register(NewTaskAddTool(options.SharedTasks));
        registry.Register(NewTaskGetTool(options.SharedTasks));
        registry.Register(NewTaskUpdateTool(options.SharedTasks));
    }
}

void addScheduleTools(Registry& registry, const RegistryOptions& options) {
    registry.Register(NewCronCreateTool(options.CronStore));
    registry.Register(NewCronListTool(options.CronStore));
    registry.Register(NewCronDeleteTool(options.CronStore));
}

void addProtocolTools(Registry& registry, const RegistryOptions& options) {
    RegisterMCPTools(registry, options.MCP, options.AlwaysAdvertise);
    registry.Register(NewListMCPResourcesTool(options.MCP));
    registry.Register(NewReadMCPResourceTool(options.MCP));
    registry.Register(NewMCPPromptTool(options.MCP));
    if (options.OpenBrowser) registry.Register(NewMCPAuthTool(options.MCP, options.OpenBrowser));
}

bool holdsToolsBack(const Registry& registry) { return registry.OfferedNames({}, {}) != registry.Names(); }

}  // namespace

Registry Default(const RegistryOptions& options) {
    Registry registry;
    if (!options.NoFiles) addFileTools(registry, options);
    if (!options.NoShell) addShellTools(registry, options);
    if (!options.NoWeb) addWebTools(registry, options.Browser.Register ? Browsing::Yes : Browsing::No);
    if (options.Skills) addSkillTools(registry, options);
    addPlanTools(registry, options);
    if (options.Viewer) registry.Register(NewViewTool(options.Viewer));
    if (options.Permissions) RegisterPermissionTool(registry, options.Permissions);
    if (options.Session) addTeamTools(registry, options);
    if (options.CronStore) addScheduleTools(registry, options);
    if (options.MCP) addProtocolTools(registry, options);
    DefineToolGroups(registry);
    // Last: it finds only what is there by now.
    if (options.Reveal && holdsToolsBack(registry)) registry.Register(NewToolSearchTool(registry));
    return registry;
}

}  // namespace tools
