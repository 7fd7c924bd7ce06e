// The cloud's events as the engine's own stream: one chat frame a line, the last one with the counts and the
// tool calls.
#pragma once
#include <string>

#include "net/client.h"
#include "net/server/server.h"
#include "orchestrator/relay/attempt.h"
#include "orchestrator/relay/model_habits.h"
#include "orchestrator/relay/tool_names.h"
#include "sdk/chat.h"

namespace orchestrator {

// What belongs to an answer besides its bytes.
struct askedChat {
    const std::string& model;
    const toolNames& names;  // of the tools that were offered
    modelHabits& habits;
    std::string_view cloud;  // its name for people
    const onMetrics& done;   // called after a whole answer only
    base::Context::Clock::time_point sentAt{};
};

// A read of the answer has failed: in words for the person.
base::Error whyBrokenOff(base::Error why, std::string_view cloud);

// Writes the whole answer. What fails once the stream has begun is told in a last line {"error": …}. When the
// client is gone nothing more is written.
void streamCloudChat(base::Context& ctx, net::ResponseWriter& writer, net::Response& answer,
                     const askedChat& chat);

// Some gateways send events although one piece was asked for.
base::Result<sdk::ChatResponse> wholeAnswer(std::string_view events, const askedChat& chat);

}  // namespace orchestrator
