/*
 * Puts the SDK's client behind the ChatClient interface and gathers a streamed answer into one
 * string.
 */
#include "assistant/chat_client.h"

#include "sdk/client.h"

namespace assistant {
namespace {

class engineClient : public ChatClient {
public:
    explicit engineClient(sdk::Client engine) : engine(std::move(engine)) {}

    base::Result<> Chat(base::Context& ctx, const sdk::ChatRequest& request,
                        const sdk::ChatResponseFunc& frame) override {
        return engine.Chat(ctx, request, frame);
    }

private:
    // Held by value, so the Client passed to NewChatClient needn't outlive this object.
    const sdk::Client engine;
};

}  // namespace

base::Result<std::string> AnswerText(base::Context& ctx, ChatClient& client, const sdk::ChatRequest& request) {
    std::string answer;
    // Appends by reference without a lock, as Chat calls it on this very thread and before it
    // returns.
    const auto gather = [&](const sdk::ChatResponse& frame) -> base::Result<> {
        answer += frame.Message.Content;
        return {};
    };
    TRY(client.Chat(ctx, request, gather));
    return answer;
}

std::shared_ptr<ChatClient> NewChatClient(const sdk::Client& engine) {
    return std::make_shared<engineClient>(engine);
}

}  // namespace assistant
