// A single prompt, carried to the cloud as a chat.
#pragma once
#include "net/server/server.h"
#include "orchestrator/relay/chat_relay.h"
#include "sdk/chat.h"

namespace orchestrator {

// A request that asks for nothing gets the answer of a model that has just been loaded.
inline bool asksForNothing(const sdk::GenerateRequest& request) {
    return request.Prompt.empty() && request.Images.empty();
}
// Writes the whole answer, as the chat relay does, in generate frames.
void proxyCloudGenerateViaOpenAI(const chatRelay& relay, net::Request& request, net::ResponseWriter& writer,
                                 const onMetrics& done, sdk::GenerateRequest generate);

}  // namespace orchestrator
