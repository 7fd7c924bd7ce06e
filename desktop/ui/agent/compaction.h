// A chat's stored conversation is summarised because the person asks for it.
#pragma once
#include "desktop/ui/agent/connection.h"
#include "desktop/ui/runs/setup/services.h"

namespace ui {

// Whatever goes wrong is an error event.
void RunManualCompaction(base::Context& ctx, const RunServices& services, AgentChatConn& page,
                         const AgentChatClientMsg& start);

}  // namespace ui
