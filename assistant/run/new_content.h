// What the model has answered to before is not at fault when its provider refuses the conversation, and no
// words tell what is: what has come since may be. It gives way to words, and the turn goes on.
#pragma once
#include <optional>

#include "assistant/run/run_state.h"

namespace assistant {

// Of one turn's transcript.
class NewContent {
public:
    explicit NewContent(RunState& run) : run(run) {}

    // First results and pictures go, then the model's own answer before them. What the person wrote goes only
    // with their next message: the first time it may have been their account, and they have been told. False:
    // that can't help, and all is as it was.
    bool LeaveOut(const base::Error& refusal);
    // What was left out has helped, and stays so in the stored chat. To be called when the answer is in the
    // transcript.
    void Answered();
    void PutBack();

private:
    RunState& run;
    std::optional<Messages> whole;  // while something is left out and no answer has come
    std::string why;                // as the provider said it
    int tried = 0;                  // of the three steps
    int helped = 0;
    bool hasAnswered = false;  // in this turn
};

}  // namespace assistant
