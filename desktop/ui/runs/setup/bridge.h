// What a run answers when one of its tool servers asks: for its folder, the person's input, or a model's
// answer.
#pragma once
#include <memory>
#include <string>

#include "assistant/chat_client.h"
#include "assistant/tools/plan/person.h"
#include "mcp/manager.h"

namespace ui {

// Without an asker, every question is answered "cancel".
mcp::ManagerHooks WireMCPBridge(const std::string& folder, const std::string& model,
                                std::shared_ptr<assistant::ChatClient> client,
                                std::shared_ptr<tools::Asker> asker);

}  // namespace ui
