// The tool `checkpoint`: lists what the agent's turns have changed, and undoes one.
#pragma once
#include <memory>

#include "assistant/tool.h"

namespace assistant {
class CheckpointStore;
}

namespace tools {

std::shared_ptr<assistant::Tool> NewCheckpointTool(std::shared_ptr<assistant::CheckpointStore> store);

}  // namespace tools
