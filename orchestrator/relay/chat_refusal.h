// What the person is told when the cloud refused a chat.
#pragma once
#include <cstddef>
#include <optional>
#include <string>

#include "net/client.h"
#include "net/server/server.h"
#include "orchestrator/relay/chat_relay.h"

namespace orchestrator {

// How large a chat was, for logs and for refusals that are about its size.
struct sentChat {
    std::string model;
    std::size_t bodyBytes = 0;
    std::size_t images = 0;
    std::size_t imageBytes = 0;  // of the images as they travel, in base64
};

// What an answer other than 200 says.
struct cloudRefusal {
    int status = 0;
    std::string message;
    bool worded = false;  // the message is a provider's error record, not just any page
    std::optional<std::string> retryAfter;
};
cloudRefusal readRefusal(base::Context& ctx, net::Response& answer);

// The model takes its limit under another key. No status or code tells that across providers, only their words.
bool refusesMaxTokens(const cloudRefusal& refusal);
// The limit is above what the model can write, which no list tells.
bool refusesLimit(const cloudRefusal& refusal);
// The model always thinks, or never does, and takes no word on it.
bool refusesNoThinking(const cloudRefusal& refusal);

void writeCloudChatError(const chatRelay& relay, net::ResponseWriter& writer, const cloudRefusal& refusal,
                         const sentChat& sent);

}  // namespace orchestrator
