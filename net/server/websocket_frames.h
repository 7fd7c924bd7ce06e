// Makes a connection whose two ends have agreed on it a WebSocket. For net/ itself.
#pragma once
#include "base/descriptor.h"
#include "net/server/websocket.h"

namespace net {

enum class Side { Server, Client };

// `early`: what has arrived already.
std::unique_ptr<WebSocket> newWebSocket(base::Descriptor socket, Side side, std::string early,
                                        const WebSocketOptions& options);

// What a server answers to a client's key, to prove that it knows the protocol.
std::string acceptKey(std::string_view key);

}  // namespace net
