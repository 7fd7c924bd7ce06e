// Answers the tool calls of one round: each gets exactly one message, in the order of the calls.
#pragma once
#include <map>
#include <string>
#include <vector>

#include "assistant/run/context/tool_output.h"
#include "assistant/run/run_state.h"

namespace assistant {

struct ToolBatchResult {
    assistant::Messages Messages;
    bool AnyDone = false;    // else every call has failed or did not run
    bool AnyFailed = false;  // also a command that has run and ended with an error
    // The same for equal outcomes. The messages differ even then: by what they had room for, or the file that
    // holds the rest.
    std::size_t Outcome = 0;
    std::string Stop;  // the run_status with which the turn ends; empty: it goes on
    // The outputs for which the context had no room at all, by their call's position.
    std::map<std::size_t, ToolOutput> Overflows;
};

// Passes the calls through the gate, asks the person once about all that need it, and runs them: side by side
// where that is safe. An error is a sink's, the prompter's, or the end of a pause; never a tool's.
base::Result<ToolBatchResult> ExecuteToolCalls(RunState& run, const std::vector<sdk::ToolCall>& calls);
// For a session without tools.
base::Result<ToolBatchResult> DisabledToolCalls(RunState& run, const std::vector<sdk::ToolCall>& calls);

inline constexpr std::string_view SkippedByCancel = "Tool execution skipped because the run was canceled.";
// Answers each with the reason, in the transcript.
base::Result<> SkipToolCalls(RunState& run, const std::vector<sdk::ToolCall>& calls, std::string_view reason);

}  // namespace assistant
