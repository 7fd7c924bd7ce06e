// A server agrees to a WebSocket.
#include <openssl/sha.h>

#include "base/random.h"
#include "base/text.h"
#include "net/server/answer.h"
#include "net/server/websocket_frames.h"

namespace net {
namespace {

// Whole items are compared, whatever their case and the spaces around them: "keep-alive, Upgrade"
// contains "upgrade".
bool listContains(std::string_view list, std::string_view word) {
    for (auto item : text::Split(list, ","))
        if (text::EqualFold(text::Trim(item), word)) return true;
    return false;
}

}  // namespace

std::string acceptKey(std::string_view key) {
    const auto text = std::string(key) + "258EAFA5-E914-47DA-95CA-C5AB0DC85B11";
    unsigned char digest[SHA_DIGEST_LENGTH];
    SHA1(reinterpret_cast<const unsigned char*>(text.data()), text.size(), digest);
    // The 20 raw bytes of the digest are encoded, not their hex form, which gives 28 characters.
    return base::ToBase64({reinterpret_cast<char*>(digest), sizeof digest});
}

base::Result<std::unique_ptr<WebSocket>> answer::Upgrade(WebSocketOptions options) {
    const auto key = request.Headers.Get("Sec-WebSocket-Key");
    if (Flushed()) return base::Error("the answer has begun");
    if (request.Method != "GET" || !listContains(request.Headers.Get("Connection"), "upgrade") ||
        request.Headers.Get("Sec-WebSocket-Version") != "13" || key.empty())
        return base::Error("not a request for a WebSocket");

    // The WebSocket gets a descriptor of its own for the same connection, which stays open when
    // setting.Socket is closed. Up to here the answer is untouched, so after an error the caller
    // can still send an ordinary one.
    base::Descriptor socket(fcntl(setting.Socket, F_DUPFD_CLOEXEC, 0));
    if (!socket.IsOpen()) return base::Error::System("open WebSocket", errno);
    status = 101;
    body.clear();
    headers.Set("Upgrade", "websocket");
    headers.Set("Sec-WebSocket-Accept", acceptKey(key));
    if (!options.Protocol.empty()) headers.Set("Sec-WebSocket-Protocol", options.Protocol);
    TRY(send(false));
    upgraded = true;
    setting.Watcher.Forget(setting.Socket);
    // Frames that the client sent right behind its request may have been read along with it. They
    // become the first bytes the WebSocket reads.
    return newWebSocket(std::move(socket), Side::Server, std::exchange(setting.Early, {}), options);
}

}  // namespace net
