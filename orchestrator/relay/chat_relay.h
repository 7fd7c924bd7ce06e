// Carries one chat to the cloud and its answer back. Every model call passes through here.
#pragma once
#include <chrono>

#include "net/server/server.h"
#include "orchestrator/cloud/model_list.h"
#include "orchestrator/relay/attempt.h"
#include "orchestrator/relay/model_habits.h"
#include "sdk/chat.h"

namespace orchestrator {

struct relayLimits {
    std::chrono::milliseconds answer = std::chrono::minutes(15);  // from sending until the answer's headers
    std::chrono::milliseconds idle = std::chrono::minutes(10);    // without a byte of the answer
};

// What all chats of one engine share.
struct chatRelay {
    const cloudAccess& cloud;
    serverlessStatusCache& models;
    modelHabits& habits;
    relayLimits limits{};
};

// Writes the whole answer, whatever it is: frames, a single frame, or {"error": …} with its status. `done` is
// called after a successful answer only.
void proxyCloudChatViaOpenAI(const chatRelay& relay, net::Request& request, net::ResponseWriter& writer,
                             const onMetrics& done, sdk::ChatRequest chat);

}  // namespace orchestrator
