// The model of the desktop's runs, through the engine on this machine.
#pragma once
#include <memory>
#include <string>

#include "assistant/chat_client.h"

namespace ui {

std::shared_ptr<assistant::ChatClient> AgentChatClient();

// The words of the whole answer.
base::Result<std::string> AnswerText(base::Context& ctx, assistant::ChatClient& client,
                                     const sdk::ChatRequest& request);

}  // namespace ui
