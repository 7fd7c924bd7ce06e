// Providers differ in what they take, and no list tells it: a request that was refused for its form is changed
// and sent again, and the model's next ones are made that way at once.
#pragma once
#include <vector>

#include "orchestrator/relay/chat_refusal.h"
#include "orchestrator/relay/chat_wire.h"
#include "orchestrator/relay/model_habits.h"
#include "orchestrator/relay/pictures.h"

namespace orchestrator {

// Makes the request as this model is known to want it.
void suitModel(outboundChatRequest& body, const modelHabits& habits);

// The tries of one request.
class suitingTries {
public:
    // Changes what the refusal is about. False: it is about nothing that can be changed.
    bool Suit(outboundChatRequest& body, const cloudRefusal& refusal);
    // Some models think although told not to: then a short answer has no room for a word.
    static bool MayThinkInVain(const outboundChatRequest& body);
    void LetThink(outboundChatRequest& body);
    // The model has taken the request: its next ones begin so.
    void Remember(const std::string& model, modelHabits& habits) const;

private:
    std::vector<habit> learnt;  // each helps once, or two of them could take turns for ever
    std::optional<std::int64_t> refusedLimit;
    pictureTries pictures;

    // Tools' results that the provider's rules on content may forbid.
    bool leaveOutResults(outboundChatRequest& body);
    int resultTries = 0;
    std::vector<std::size_t> forbidden;  // by modelHabits::NoteRefusedPicture
};

}  // namespace orchestrator
