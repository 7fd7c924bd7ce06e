#include "desktop/ui/runs/setup/local_model.h"

#include "config/environment.h"
#include "sdk/client.h"

namespace ui {

std::shared_ptr<assistant::ChatClient> AgentChatClient() {
    return assistant::NewChatClient({.Base = config::ConnectableHost()});
}

base::Result<std::string> AnswerText(base::Context& ctx, assistant::ChatClient& client,
                                     const sdk::ChatRequest& request) {
    std::string answer;
    const auto gather = [&](const sdk::ChatResponse& frame) -> base::Result<> {
        answer += frame.Message.Content;
        return {};
    };
    TRY(client.Chat(ctx, request, gather));
    return answer;
}

}  // namespace ui
