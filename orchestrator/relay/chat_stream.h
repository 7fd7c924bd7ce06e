// The cloud's events as the engine's own stream: one chat frame a line, the last one with the counts and the
// tool calls.
#pragma once
#include <string>

#include "net/client.h"
#include "net/server/server.h"
#include "orchestrator/relay/attempt.h"
#include "orchestrator/relay/model_habits.h"
#include "orchestrator/relay/tool_names.h"

namespace orchestrator {

inline constexpr base::ErrorKind errCloudSilent{"nothing from Orvanta for 10 minutes: connection timed out"};

// Writes the whole answer. What fails once the stream has begun is told in a last line {"error": …}. When the
// client is gone nothing more is written, and `done` is not called.
void streamCloudChat(base::Context& ctx, net::ResponseWriter& writer, const std::string& model,
                     net::Response& answer, const onMetrics& done, const toolNames& names, modelHabits& habits);

}  // namespace orchestrator
