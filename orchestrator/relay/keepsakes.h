// What a provider sends beside its tool calls, and wants back with them in the next round.
#pragma once
#include <optional>
#include <string>
#include <vector>

#include "orchestrator/relay/chat_wire.h"
#include "orchestrator/relay/model_habits.h"

namespace orchestrator {

// The key under which a message holds the model's thinking, and wants it back. None: it holds none.
std::optional<habit> thinkingKey(const inboundDelta& said);

// Joins a piece of a streamed message's "reasoning_details" to those before it.
void addReasoningDetails(json::Array& all, const json::Value& piece);

// How a call is known again. Some providers number the calls of every conversation alike: so what it was called
// with belongs to it.
std::string keptUnder(const std::string& callID, const std::string& arguments);

// Before the calls reach the client, who may send them back at once. A call that has something to keep gets an
// id if it has none.
void keepForNextRound(modelHabits& habits, const std::string& model, std::vector<oaiToolCall>& calls,
                      const json::Array& reasoningDetails);

}  // namespace orchestrator
