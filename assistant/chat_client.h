// The agent's one way to a model.
#pragma once
#include <memory>

#include "base/context.h"
#include "sdk/chat.h"

namespace sdk {
struct Client;
}

namespace assistant {

// Used from several threads at once: sub-agents share their parent's.
class ChatClient {
public:
    virtual ~ChatClient() = default;
    // Hands over each frame of the answer on the calling thread; the function's error ends the request. A
    // refusal is an sdk::StatusError or an sdk::AuthorizationError.
    virtual base::Result<> Chat(base::Context& ctx, const sdk::ChatRequest& request,
                                const sdk::ChatResponseFunc& frame) = 0;
};

// The words of the whole answer.
base::Result<std::string> AnswerText(base::Context& ctx, ChatClient& client, const sdk::ChatRequest& request);

// Asks the engine.
std::shared_ptr<ChatClient> NewChatClient(const sdk::Client& engine);

}  // namespace assistant
