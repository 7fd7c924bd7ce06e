// One WebSocket connection, on either side. Begin with ResponseWriter::Upgrade (net/server/server.h) or
// Connect.
#pragma once
#include <cstddef>
#include <memory>
#include <string>
#include <string_view>

#include "base/context.h"
#include "net/headers.h"

namespace net {

// How a connection ended. The errors of a closed one carry it: error.As<CloseReason>().
struct CloseReason {
    int Code = 1000;  // 1000 done, 1001 going away, 1006 gone without a word, 1009 too big a message
    std::string Words{};
    std::string Text() const;
};

struct WebSocketOptions {
    std::size_t MaxMessage = 16u << 20;  // a longer one closes the connection with 1009
    std::string Protocol{};              // the one agreed on, where the client offered some
};

struct WebSocketMessage {
    std::string Data;
    bool Binary = false;
};

// One thread may read while others write. Pings of the other end are answered while somebody reads. When the
// Context of a Read or Write ends while it waits, the connection ends with it.
class WebSocket {
public:
    virtual ~WebSocket() = default;                                       // closes, "going away"
    virtual base::Result<WebSocketMessage> Read(base::Context& ctx) = 0;  // a whole one
    virtual base::Result<> Write(base::Context& ctx, std::string_view data, bool binary = false) = 0;
    // Waits for the answer, which arrives only while somebody reads. The connection stays when none comes.
    virtual base::Result<> Ping(base::Context& ctx) = 0;
    // Says goodbye, waits a moment for the other end to do so too, and ends the connection.
    virtual void Close(CloseReason reason = {}) = 0;
};

// Asks the server at "ws://host:port/path" for one.
base::Result<std::unique_ptr<WebSocket>> Connect(base::Context& ctx, std::string_view url, Headers headers = {},
                                                 WebSocketOptions options = {});

}  // namespace net
