// One request to the model: its answer is streamed to the sinks, and it is sent again while nothing arrives.
#pragma once
#include <optional>

#include "assistant/run/run_state.h"
#include "base/text.h"

namespace assistant {

// What came of it. An error may come after a part of the answer.
struct Reply {
    sdk::Message Message{.Role = "assistant"};
    bool GotFrame = false;  // the run's Latest is this reply's
    bool Canceled = false;
    bool LostWork = false;  // the model may have worked for long on something that has not arrived
    std::optional<base::Error> Error;

    // Nothing has arrived.
    bool Empty() const {
        return Message.Content.empty() && Message.Thinking.empty() && Message.ToolCalls.empty();
    }
    // Nothing has arrived that the person or a tool could use.
    bool SaysNothing() const { return text::Trim(Message.Content).empty() && Message.ToolCalls.empty(); }
};

// The requests of one turn.
class ModelRequests {
public:
    explicit ModelRequests(RunState& run);

    Reply Send();  // the transcript
    // For an answer that a stream has mangled.
    void AskNextInOnePiece() { unstreamed = true; }

private:
    struct upload;

    sdk::ChatRequest& buildChatRequest();
    base::Result<> sendWithRetry(sdk::ChatRequest& request, Reply& reply);
    base::Result<> takeFrame(const sdk::ChatResponse& frame, Reply& reply);
    upload shrink(const sdk::ChatRequest& request, std::int64_t attempt, const base::Error& error);
    bool waitToRetry(std::int64_t attempt, std::int64_t failures, const base::Error& error);

    RunState& run;
    bool unstreamed = false;
    bool smallUploads = false;                 // a request of this turn did not get through whole
    std::chrono::nanoseconds waitedInVain{0};  // since the last answer, for a cloud that refuses
};

// A wait as events and the log tell it: "250ms", "1.5s".
std::string WaitText(std::chrono::nanoseconds wait);

}  // namespace assistant
