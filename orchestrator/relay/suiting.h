// Providers differ in what they take, and no list tells it: a request that was refused for its form is changed
// and sent again, and the model's next ones are made that way at once.
#pragma once
#include <vector>

#include "orchestrator/relay/chat_refusal.h"
#include "orchestrator/relay/chat_wire.h"
#include "orchestrator/relay/model_habits.h"
#include "orchestrator/relay/new_parts.h"
#include "orchestrator/relay/pictures.h"

namespace orchestrator {

// The tries of one request, which must outlive this.
class suitingTries {
public:
    // Makes the request as this model is known to want it.
    suitingTries(outboundChatRequest& body, modelHabits& habits);

    // Changes what the refusal is about. False: it is about nothing that can be changed.
    bool Suit(const cloudRefusal& refusal);
    // The answer had no room for a word: the model thinks although told not to.
    bool LeaveOutLimit() { return parts.LeaveOutLimit(body); }
    // The model has taken the request: its next ones begin so.
    void Remember();

private:
    outboundChatRequest& body;
    modelHabits& habits;
    std::vector<habit> learnt;  // each helps once, or two of them could take turns for ever
    pictureTries pictures;
    newPartTries parts{habits};
};

}  // namespace orchestrator
