// One WebSocket connection, on either side. Begin with ResponseWriter::Upgrade (net/server.h) or Connect.
#pragma once
#include <chrono>
#include <memory>
#include <string>
#include <string_view>

#include "base/context.h"
#include "net/headers.h"

namespace net {

// How a connection ended: every error of a closed one carries it, found with error.As<CloseReason>().
struct CloseReason {
    int Code = 1000;  // 1000 done, 1001 going away, 1006 gone without a word, 1008 refused, 1009 too big
    std::string Words{};
    std::string Text() const;
};

struct WebSocketOptions {
    std::size_t MaxMessage = 16u << 20;     // a longer one closes the connection with 1009
    std::chrono::seconds WriteTimeout{60};  // another end that reads nothing for so long is gone; 0: none
    std::string Protocol{};                 // the one agreed on, where the client offered some
};

struct WebSocketMessage {
    std::string Data;
    bool Binary = false;
};

// One thread may read while others write. Its end closes the connection. Pings of the other end are answered
// while somebody reads.
class WebSocket {
public:
    virtual ~WebSocket() = default;
    virtual base::Result<WebSocketMessage> Read(base::Context& ctx) = 0;  // a whole message
    virtual base::Result<> Write(std::string_view data, bool binary = false) = 0;
    virtual base::Result<> Ping(base::Context& ctx) = 0;  // waits for the answer; somebody must read meanwhile
    virtual void Close(CloseReason reason = {}) = 0;      // says goodbye; reading and writing fail from now on
};

// Asks a server for a WebSocket: "ws://host:port/path".
base::Result<std::unique_ptr<WebSocket>> Connect(base::Context& ctx, std::string_view url, Headers headers = {},
                                                 WebSocketOptions options = {});

}  // namespace net
