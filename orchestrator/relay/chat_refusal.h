// What the person is told when the cloud refused a chat.
#pragma once
#include <cstddef>
#include <string>

#include "net/client.h"
#include "net/server.h"

namespace orchestrator {

// How large a chat was, for logs and for refusals that are about its size.
struct sentChat {
    std::string model;
    std::size_t bodyBytes = 0;
    std::size_t images = 0;
    std::size_t imageBytes = 0;  // of the images as they travel, in base64
};

// Answers with what `refusal`, anything but a 200, says.
void writeCloudChatError(net::Request& request, net::ResponseWriter& writer, net::Response& refusal,
                         const sentChat& sent);

}  // namespace orchestrator
