// What became of a chat that failed, told to the client with the kinds that sdk/chat_failure.h lists.
#pragma once
#include <string>
#include <string_view>
#include <vector>

#include "base/json/json.h"
#include "net/server/server.h"

namespace orchestrator {

// Adds the kinds that the error's words tell. Providers have no codes in common, so their words are all there
// is; they are read here, and by nobody after. `status`: of the provider's answer.
base::Error withKindsOfWords(base::Error error, int status);

// Whether a provider refuses because it can't read the call that its own model has just written.
bool isAboutWrittenCall(std::string_view refusal);

// The engine's record of a failed chat: the body of a refusal, or the last line of an answer that had begun.
struct chatFailure {
    explicit chatFailure(const base::Error& why);

    std::string error;
    std::vector<std::string_view> kinds;
};
constexpr auto JsonFields(const chatFailure&) {
    return json::Fields{json::Field("error", &chatFailure::error),
                        json::Field("kinds", &chatFailure::kinds, json::WhenSet)};
}

void answerFailure(net::ResponseWriter& writer, int status, const base::Error& why);

}  // namespace orchestrator
