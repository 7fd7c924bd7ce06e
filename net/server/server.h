// HTTP server for plain blocking handlers. Begin with Server::Serve and Router (net/server/router.h).
#pragma once
#include <chrono>
#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "base/context.h"
#include "base/descriptor.h"
#include "net/headers.h"
#include "net/server/websocket.h"

namespace net {

inline constexpr base::ErrorKind ErrClientGone{"the client went away"};
inline constexpr base::ErrorKind ErrServerClosed{"the server was closed"};
inline constexpr base::ErrorKind ErrAddressInUse{"address already in use"};

struct Request {
    base::Context& Ctx;  // ends when the client goes away or the server closes
    std::string Method;
    std::string Path;   // as sent, still encoded
    std::string Query;  // without its "?"
    net::Headers Headers;
    std::string Body;     // complete
    std::string Client;   // the other end's "address:port"
    std::string Pattern;  // the route that matched; empty while none has
};

// Belongs to one handler call and its thread.
class ResponseWriter {
public:
    virtual ~ResponseWriter() = default;
    virtual net::Headers& Headers() = 0;
    virtual void Status(int code) = 0;  // 200 unless said; before the first Flush
    virtual int Status() const = 0;
    virtual void Write(std::string_view data) = 0;  // gathers; an answer never flushed gets a Content-Length
    // Sends what was written now; waits while the client does not read. Fails when the client is gone.
    virtual base::Result<> Flush() = 0;
    virtual bool Flushed() const = 0;  // headers are out: status and headers can't change any more
    // Turns the connection into a WebSocket, whose Read tells from then on when the client leaves; nothing else
    // may be written. Fails, with nothing sent, when the client did not ask for one. Who may connect (Origin,
    // tokens) is the handler's to check before.
    virtual base::Result<std::unique_ptr<WebSocket>> Upgrade(WebSocketOptions options = {}) = 0;
};

using Handler = std::function<void(Request&, ResponseWriter&)>;
using Layer = std::function<Handler(Handler)>;
Handler Wrap(Handler handler, std::vector<Layer> layers);  // the first layer is the outermost

// An open port that nobody answers on yet. Closed at its end unless a Server took it.
class Listener {
public:
    // "127.0.0.1:11434", "[::1]:0", ":80" (every interface), "localhost:8080"; port 0: any free one.
    static base::Result<Listener> Open(std::string_view address);

    const std::string& Address() const { return address; }  // "127.0.0.1:11434", with the real port
    std::uint16_t Port() const;
    base::Descriptor Release() { return std::move(socket); }  // now the caller's

private:
    Listener(base::Descriptor socket, std::string address)
        : socket(std::move(socket)), address(std::move(address)) {}
    base::Descriptor socket;
    std::string address;
};

struct ServerOptions {
    std::size_t MaxBody = 100u << 20;
    std::size_t MaxHeader = 64u << 10;
    std::chrono::seconds IdleTimeout{120};  // while a request is due and nothing arrives; 0: none
    std::chrono::seconds WriteTimeout{60};  // a client that reads nothing for so long is gone; 0: none
};

class Server {
public:
    // Answers at once, each request on a thread of its own. A handler that throws answers 500, or breaks off
    // what it had begun to send.
    static base::Result<std::unique_ptr<Server>> Serve(Listener listener, Handler handler,
                                                       ServerOptions options = {});
    virtual ~Server() = default;  // closes
    virtual const std::string& Address() const = 0;
    virtual std::uint16_t Port() const = 0;
    // Cancels every request, closes every connection, waits for the handlers: so none of them may call it.
    virtual void Close() = 0;
};

}  // namespace net
