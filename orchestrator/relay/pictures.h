// Pictures that a provider refuses: one of them would shut the chat that holds it for good. Words stand in
// their place then.
#pragma once
#include <cstddef>
#include <vector>

#include "orchestrator/relay/chat_refusal.h"
#include "orchestrator/relay/chat_wire.h"
#include "orchestrator/relay/model_habits.h"

namespace orchestrator {

// Whether the refusal says that the model takes no pictures at all.
bool refusesAllPictures(const outboundChatRequest& body, const cloudRefusal& refusal);
void leaveOutPictures(outboundChatRequest& body);

void leaveOutRefusedPictures(outboundChatRequest& body, const modelHabits& habits);

// Finds the picture that a refusal is about, for its size or its form. Which one that is each provider says in
// its own way, if at all: so those of a rare kind are left out, then each alone, the newest first, and then
// all.
class pictureTries {
public:
    // False: it is about no picture, or leaving them out doesn't help.
    bool Suit(outboundChatRequest& body, const cloudRefusal& refusal);
    void Remember(const std::string& model, modelHabits& habits) const;

private:
    bool retried = false, triedStrange = false;
    std::size_t tries = 0;
    std::vector<std::size_t> leftOut;  // by modelHabits::NotePart
};

}  // namespace orchestrator
