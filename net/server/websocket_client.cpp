// Asks a server for a WebSocket.
#include <fcntl.h>
#include <netdb.h>
#include <poll.h>
#include <sys/socket.h>

#include <array>

#include "base/random.h"
#include "base/text.h"
#include "net/server/answer.h"
#include "net/server/websocket_frames.h"
#include "net/server/wire.h"
#include "net/socket.h"
#include "net/url.h"

namespace net {
namespace {

// Bounds the head of an answer. It is checked before each receive, so the text may pass it by what
// one receive adds.
constexpr std::size_t maxAnswer = 64 << 10;

// Tries the addresses of the host in turn and returns the first socket that connects. A refused
// address leads to the next, and the error of the last one is reported, while a failed wait or an
// ended context stops the search at once.
base::Result<base::Descriptor> connectTo(base::Context& ctx, const Url& url) {
    const auto port = url.Port().empty() ? "80" : url.Port();
    const addrinfo wanted{.ai_socktype = SOCK_STREAM};
    addrinfo* list = nullptr;
    if (const int failed = getaddrinfo(url.HostName().c_str(), port.c_str(), &wanted, &list))
        return base::Error(gai_strerror(failed));
    const std::unique_ptr<addrinfo, decltype(&freeaddrinfo)> found(list, freeaddrinfo);

    int failed = 0;
    for (auto* at = found.get(); at; at = at->ai_next) {
        TRY(ctx.Check());
        auto socket = NewSocket(at->ai_family, SOCK_STREAM);
        if (!socket.IsOpen()) return base::Error::System("socket", errno);
        const int number = socket.Number();
        // A blocking connect could outlast the deadline; this one returns with EINPROGRESS and
        // leaves the waiting to waitFor.
        fcntl(number, F_SETFL, O_NONBLOCK);
        // Declared after the socket and so destroyed before it: the callback knows only a number,
        // which the system may reuse once the socket is closed.
        const auto wake = ctx.OnCancel([number] { endConnection(number); });
        failed = connect(number, at->ai_addr, at->ai_addrlen) == 0 ? 0 : errno;
        if (failed == EINPROGRESS) {
            TRY(waitFor(number, POLLOUT, {.Until = ctx.Deadline()}));
            socklen_t size = sizeof failed;
            // Being writable only means that the attempt is over. SO_ERROR tells how it went, with
            // 0 for a connection.
            getsockopt(number, SOL_SOCKET, SO_ERROR, &failed, &size);
        }
        if (failed == 0) return socket;
    }
    return base::Error::System("connect", failed);
}

// The value of a field in the head of an answer.
std::string_view field(std::string_view head, std::string_view name) {
    // The first field of that name wins. A missing one gives an empty view, which matches no
    // accept key.
    for (auto line : text::Split(head, "\r\n"))
        if (auto colon = line.find(':'); colon != line.npos && text::EqualFold(line.substr(0, colon), name))
            return text::Trim(line.substr(colon + 1));
    return {};
}

base::Result<std::unique_ptr<WebSocket>> openOn(base::Context& ctx, base::Descriptor socket, const Url& url,
                                                const Headers& headers, const WebSocketOptions& options) {
    const auto wake = ctx.OnCancel([number = socket.Number()] { endConnection(number); });
    const WaitLimit limit{.Until = ctx.Deadline()};
    // 16 random bytes become 24 characters. The server must derive its Sec-WebSocket-Accept from
    // them, so an answer made for another request does not fit.
    const auto key = base::ToBase64(base::RandomBytes(16));
    auto question = "GET " + (url.Path.empty() ? "/" : url.Path) + (url.Query.empty() ? "" : "?" + url.Query) +
                    " HTTP/1.1\r\nHost: " + url.Host +
                    "\r\nUpgrade: websocket\r\nConnection: Upgrade\r\nSec-WebSocket-Version: 13\r\n"
                    "Sec-WebSocket-Key: " +
                    key + "\r\n";
    if (!options.Protocol.empty()) question += "Sec-WebSocket-Protocol: " + options.Protocol + "\r\n";
    for (const auto& [name, value] : headers) addField(question, name, value);
    // The question stops after its last field; the second piece is the empty line that ends the
    // head.
    TRY(sendAll(socket.Number(), std::array{std::string_view(question), std::string_view("\r\n")}, limit));

    std::string answer;
    auto end = answer.npos;
    while ((end = answer.find("\r\n\r\n")) == answer.npos)
        if (answer.size() > maxAnswer || !TRY(receive(socket.Number(), answer, limit)))
            return base::Error("the server did not answer as a web server does");
    const auto head = std::string_view(answer).substr(0, end);
    const auto status = head.substr(0, head.find("\r\n"));
    if (!status.starts_with("HTTP/1.1 101"))
        return base::Error("the server refused a WebSocket: " + std::string(status));
    if (field(head, "Sec-WebSocket-Accept") != acceptKey(key))
        return base::Error("the server does not speak the WebSocket protocol");
    // What follows the empty line is already the start of the server's frames and must not be
    // lost.
    return newWebSocket(std::move(socket), Side::Client, answer.substr(end + 4), options);
}

}  // namespace

base::Result<std::unique_ptr<WebSocket>> Connect(base::Context& ctx, std::string_view address, Headers headers,
                                                 WebSocketOptions options) {
    const auto url = TRY(Url::Parse(address));
    if (url.Scheme != "ws") return base::Error("not a WebSocket address: " + std::string(address));
    // Inside the lambda TRY returns to here, so failures of both steps get the same wrapping
    // below.
    auto opened = [&]() -> base::Result<std::unique_ptr<WebSocket>> {
        return openOn(ctx, TRY(connectTo(ctx, url)), url, headers, options);
    }();
    if (opened) return opened;
    // When the context has ended, its cause is told instead of the socket error that came of it.
    return ctx.Cause().value_or(opened.error()).Wrap("connect to " + url.Host);
}

}  // namespace net
