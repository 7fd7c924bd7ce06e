/*
 * Refuses each WebSocket upgrade with an error, whatever the options.
 */
#include "net/websocket.h"

#include "net/answer.h"

namespace net {

base::Result<std::unique_ptr<WebSocket>> answer::Upgrade(WebSocketOptions) {
    return base::Error("WebSockets are not served yet");
}

}  // namespace net
