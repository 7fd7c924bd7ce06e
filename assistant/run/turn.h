// One turn, from the person's message to the model's last word.
#pragma once
#include "assistant/run/run_state.h"

namespace assistant {

// The transcript ends with what the person has just said.
RunOutcome TakeTurn(RunState& run);

}  // namespace assistant
