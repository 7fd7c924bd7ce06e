// The conversation of a running turn.
#pragma once
#include "assistant/run/context/estimate.h"
#include "sdk/chat.h"

namespace assistant {

// Keeps the next request and its size up to date as messages come: a conversation has megabytes and is sent
// hundreds of times, so a round neither copies nor counts what the round before has seen.
class Transcript {
public:
    // `preface`: what stands before the conversation in every request.
    explicit Transcript(Messages preface);

    const Messages& All() const { return messages; }
    void Append(sdk::Message message);
    void Append(Messages more);
    void Replace(Messages others);
    Messages Take() { return std::move(messages); }  // at the turn's end

    // Its Messages are the transcript's business, the other fields the caller's.
    sdk::ChatRequest& Request() { return request; }
    const RequestSize& Size();  // without the preface

private:
    void forgetSize();

    const std::size_t prefaceLength;
    Messages messages;
    sdk::ChatRequest request;
    bool pictured = false;  // some message has come with a picture
    RequestSize size;
    std::size_t counted = 0;  // the messages that are in `size`
};

}  // namespace assistant
