// What the person is told when the cloud refused a chat.
#pragma once
#include <cstddef>
#include <optional>
#include <string>

#include "net/client.h"
#include "net/server/server.h"
#include "orchestrator/relay/chat_relay.h"

namespace orchestrator {

// Where a chat went and how large it was, for logs and for refusals that are about its size; and when it went
// out.
struct sentChat {
    std::string model;
    std::string url;
    std::size_t bodyBytes = 0;
    std::size_t images = 0;
    std::size_t imageBytes = 0;  // of the images as they travel, in base64
    base::Context::Clock::time_point at{};
    bool rested = false;  // by modelHabits::HasRested
};

// What an answer other than 200 says.
struct cloudRefusal {
    int status = 0;
    base::Error why{""};  // the cloud's words, with all kinds that they tell (sdk/chat_failure.h)
    std::string body;     // some name the key that they refuse only beside their words
    bool worded = false;  // they are a provider's error record, not just any page
    std::optional<std::string> retryAfter;

    bool Names(std::string_view key) const;  // as a word of its own: "reasoning" is not in "reasoning_effort"
};
cloudRefusal readRefusal(base::Context& ctx, net::Response& answer, const sentChat& sent);

void writeCloudChatError(const chatRelay& relay, net::ResponseWriter& writer, const cloudRefusal& refusal,
                         const sentChat& sent);

}  // namespace orchestrator
