// The cloud refuses a conversation in which a tool call has no result, or a result answers no call.
#pragma once
#include <vector>

#include "orchestrator/relay/chat_wire.h"
#include "sdk/message.h"

namespace orchestrator {

struct repairedHistory {
    std::vector<sdk::Message> messages;
    int dropped = 0;  // calls and results that had no counterpart
};
// Keeps each call that has a result after it and before its id is used again, and the first such result.
repairedHistory repairToolCallHistory(std::vector<sdk::Message> messages);

// A call whose id was used before gets another one, and so does its result.
void giveDistinctIDs(std::vector<oaiMessage>& messages);

}  // namespace orchestrator
