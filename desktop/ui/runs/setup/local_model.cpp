#include "desktop/ui/runs/setup/local_model.h"

#include "config/environment.h"
#include "sdk/client.h"

namespace ui {

std::shared_ptr<assistant::ChatClient> AgentChatClient() {
    return assistant::NewChatClient({.Base = config::ConnectableHost()});
}

}  // namespace ui
