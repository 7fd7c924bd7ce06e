/*
 * Keeps the conversation twice: in full, and as the next request carries it after the preface. The
 * message at index i stands at prefaceLength + i in the request, and Size relies on that to add
 * only the messages it has not counted.
 */
#include "assistant/run/context/transcript.h"

#include "assistant/run/context/pruning.h"
#include "assistant/run/context/tool_output.h"

namespace assistant {

Transcript::Transcript(Messages preface)
    : prefaceLength(preface.size()), request{.Messages = std::move(preface)} {}

void Transcript::Append(sdk::Message message) {
    LimitToolOutput(message);
    // The request gets a copy, so pictures pruned there stay in `messages`. Earlier messages have
    // then changed, and their counted size is void.
    if (AppendAsSent(request.Messages, message, pictured)) forgetSize();
    messages.push_back(std::move(message));
}

void Transcript::Append(Messages more) {
    for (auto& message : more) Append(std::move(message));
}

void Transcript::Replace(Messages others) {
    messages.clear();
    request.Messages.resize(prefaceLength);
    forgetSize();
    Append(std::move(others));
}

const RequestSize& Transcript::Size() {
    for (; counted < messages.size(); counted++) size.Add(request.Messages[prefaceLength + counted]);
    return size;
}

void Transcript::forgetSize() {
    size = {};
    counted = 0;
}

}  // namespace assistant
