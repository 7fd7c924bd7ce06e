// The tools that reach services of the host and of other machines. Begin here; the web's are in web.h, the
// schedules' in schedules.h.
#pragma once
#include <memory>

#include "assistant/script/interpreter.h"
#include "assistant/tool.h"

namespace tools {

// config: reads and changes a few settings, for the runs that start later.
std::shared_ptr<assistant::Tool> NewConfigTool();

// repl: JavaScript, with an interpreter of its own.
std::shared_ptr<assistant::Tool> NewReplTool(script::Options options = {});

// remote_trigger: starts a task on one of the machines in remotes.json, which is read anew for each use.
std::shared_ptr<assistant::Tool> NewRemoteTriggerTool();
bool HasRemoteMachines();

}  // namespace tools
