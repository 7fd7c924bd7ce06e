// What a model has answered to before is not at fault when it refuses a request, what is new is. So where no
// words explain a refusal, new settings are left out, then new tools are described plainly; what has helped is
// remembered.
#pragma once
#include <optional>
#include <string>
#include <vector>

#include "orchestrator/relay/chat_refusal.h"
#include "orchestrator/relay/chat_wire.h"
#include "orchestrator/relay/model_habits.h"

namespace orchestrator {

// Without the settings that this model has refused, and with those tools described plainly.
void leaveOutRefusedParts(outboundChatRequest& body, const modelHabits& habits);

// The tries of one request.
class newPartTries {
public:
    explicit newPartTries(modelHabits& habits) : habits(habits) {}

    // To be told of each refusal before anything is made of it: a try after which it says the same is taken
    // back.
    void Judge(outboundChatRequest& body, const cloudRefusal& refusal);
    // False: nothing new is left that could be at fault.
    bool Suit(outboundChatRequest& body, const cloudRefusal& refusal);
    // Of the answer's length. False: there is none.
    bool LeaveOutLimit(outboundChatRequest& body);
    // The model has taken the request.
    void Remember(const outboundChatRequest& body);

private:
    bool tryNext(outboundChatRequest& body, const cloudRefusal& refusal);
    bool leaveOutSettings(outboundChatRequest& body, std::size_t count, const cloudRefusal* named = nullptr);
    bool simplifyTools(outboundChatRequest& body, const cloudRefusal* named = nullptr);

    modelHabits& habits;
    int next = 0;               // of the steps
    bool toolWasNamed = false;  // a second one, and all are simplified: they would take a request each
    std::vector<std::size_t> refused, tried;    // by modelHabits::NotePart; `tried` are those of the last step
    std::optional<outboundChatRequest> before;  // that step, without the messages
    std::string said;                           // by the refusal that led to it
};

}  // namespace orchestrator
