#include "desktop/ui/workspace/knowledge.h"

#include "assistant/prompt/memories.h"
#include "assistant/prompt/scratch.h"
#include "desktop/ui/http/whole_seconds.h"

namespace ui {

base::Result<> AgentCommandsRoute(Call& call) {
    auto workspace = call.TrimmedQuery("workspace");
    if (workspace.empty()) workspace = assistant::DefaultWorkspace();
    return call.Answer(CommandsResponse{assistant::UsableSlashCommands(workspace)});
}

base::Result<> AgentMemoriesRoute(Call& call) {
    const auto workspace = call.TrimmedQuery("workspace");
    if (workspace.empty()) return PlainRefusal(400, "workspace is required");
    MemoriesResponse answer;
    for (const auto& memory : assistant::LoadAllMemories(workspace))
        answer.Memories.push_back({memory.Title, memory.Content, WholeSeconds(memory.Saved).Local()});
    return call.Answer(answer);
}

}  // namespace ui
