// The model of the desktop's runs, through the engine on this machine.
#pragma once
#include <memory>

#include "assistant/chat_client.h"

namespace ui {

std::shared_ptr<assistant::ChatClient> AgentChatClient();

}  // namespace ui
