#include "assistant/tools/registry.h"

#include "assistant/skills/catalog.h"
#include "assistant/tools/code/checkpoint_tool.h"
#include "assistant/tools/files/tools.h"
#include "assistant/tools/groups.h"
#include "assistant/tools/service/knowledge.h"
#include "assistant/tools/service/web.h"
#include "assistant/tools/shell/tools.h"

namespace tools {
namespace {

using assistant::Registry;

void addFileTools(Registry& registry, const RegistryOptions& options) {
    registry.Register(NewListTool());
    registry.Register(NewSearchTool());
    registry.Register(NewReadTool());
    registry.Register(NewReadFilesTool());
    registry.Register(NewWriteTool());
    registry.Register(NewEditTool());
    registry.Register(NewMoveTool());
    registry.Register(NewCopyTool());
    registry.Register(NewDeleteTool());
    registry.Register(NewRememberTool());
    registry.Register(NewForgetTool());
    if (options.Checkpoints) registry.Register(NewCheckpointTool(options.Checkpoints));
}

void addShellTools(Registry& registry, const RegistryOptions& options) {
    registry.Register(NewBashTool({.Shells = options.Shells}));
    if (options.Shells) {
        registry.Register(NewBashOutputTool(options.Shells));
        registry.Register(NewBashInputTool(options.Shells));
        registry.Register(NewBashKillTool(options.Shells));
    }
}

void addWebTools(Registry& registry) {
    registry.Register(NewWebSearchTool());
    registry.Register(NewWebFetchTool());
}

void addSkillTools(Registry& registry, const RegistryOptions& options) {
    if (options.Skills->List().empty()) return;
    registry.Register(NewSkillTool(options.Skills));
    if (options.Skills->Undescribed() > 0) registry.Register(NewSkillSearchTool(options.Skills));
}

}  // namespace

Registry Default(const RegistryOptions& options) {
    Registry registry;
    if (!options.NoFiles) addFileTools(registry, options);
    if (!options.NoShell) addShellTools(registry, options);
    if (!options.NoWeb) addWebTools(registry);
    if (options.Skills) addSkillTools(registry, options);
    DefineToolGroups(registry);
    return registry;
}

}  // namespace tools
