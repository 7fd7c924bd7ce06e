// Turns what became of each call of a batch into its message for the model and its event for the person.
#pragma once
#include "assistant/run/dispatch.h"

namespace assistant {

// One reply for each call, in their order. Each has the room that the earlier ones have left in the context. An
// error is a sink's.
class ToolReplies {
public:
    explicit ToolReplies(RunState& run);

    // `note` is for the model, after the output. `ended`: run_status::Canceled when a cancel came in the midst.
    base::Result<> Done(const sdk::ToolCall& call, const ToolContext& at, ToolResult result,
                        std::string_view note, std::string ended);
    base::Result<> Failed(const sdk::ToolCall& call, const base::Error& error, std::string_view note,
                          std::string ended);
    base::Result<> Refused(const sdk::ToolCall& call, const std::string& why);  // by the gate
    base::Result<> NotRun(const sdk::ToolCall& call, const char* status, std::string_view why);
    base::Result<> Skipped(const sdk::ToolCall& call, std::string_view why);  // whatever room there is

    ToolBatchResult Take(std::string stop = "");

private:
    void noteOutcome(std::string_view outcome);
    std::string add(const sdk::ToolCall& call, ToolOutput output, std::vector<sdk::ImageData> images = {});

    RunState& run;
    ToolOutputRoom room;
    ToolBatchResult batch;
};

// With the call's id, name and arguments.
Event ToolEvent(const char* type, const char* status, const sdk::ToolCall& call);

}  // namespace assistant
