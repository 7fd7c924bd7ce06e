// HTTP client for plain blocking code. Begin with Client::Do.
#pragma once
#include <chrono>
#include <functional>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "base/context.h"
#include "net/headers.h"
#include "net/url.h"

namespace net {

struct ClientRequest {
    std::string Method = "GET";
    std::string Url{};
    net::Headers Headers{};
    std::string Body{};
    // When there are some, the connection goes to one of these and nowhere else: the host is not looked up
    // again, and no proxy stands between. They are one host's, so don't follow redirects with them.
    std::vector<IpAddress> Addresses{};

    // Limits of this one exchange; 0: none. The Context's deadline holds for all of it, body included.
    std::chrono::milliseconds HeaderTimeout{0};   // from sending the request to the answer's headers
    std::chrono::milliseconds SilenceTimeout{0};  // between two pieces of the answer's body

    // Called on the thread that waits for the answer.
    std::function<void()> Connected{};  // a connection was obtained, new or kept
    std::function<void()> Written{};    // the request has been handed to the system completely
};

// The answer to one request. Belongs to one thread at a time; its end stops the transfer at once.
class Response {
public:
    virtual ~Response() = default;

    int Status = 0;
    net::Headers Headers;

    // All that has arrived, waiting when there is nothing; valid until the next Read. Empty: the end.
    // Who does not read holds the sender back.
    virtual base::Result<std::string_view> Read(base::Context& ctx) = 0;
};

// Reads to the end, at most `limit` bytes; `*whole` tells whether that was all.
base::Result<std::string> ReadAll(base::Context& ctx, Response& response, std::size_t limit = SIZE_MAX,
                                  bool* whole = nullptr);

inline constexpr base::ErrorKind ErrNetwork{"network error"};       // whatever the network did; those below too
inline constexpr base::ErrorKind ErrNoHost{"no such host"};         // the name could not be looked up
inline constexpr base::ErrorKind ErrRefused{"connection refused"};  // nobody listens there
inline constexpr base::ErrorKind ErrHeaderTimeout{"timeout awaiting response headers"};
inline constexpr base::ErrorKind ErrSilence{"the answer stopped arriving"};

// Carries single requests over a pool of kept connections. Safe to use from several threads.
class Transport {
public:
    virtual ~Transport() = default;
    // One exchange, without following redirects. Answers as soon as the headers are there.
    virtual base::Result<std::unique_ptr<Response>> RoundTrip(base::Context& ctx,
                                                              const ClientRequest& request) = 0;
    // Connections that carry a request are not touched.
    virtual void CloseIdleConnections() = 0;
};

struct TransportOptions {
    std::chrono::milliseconds ConnectTimeout{30'000};    // name lookup included
    std::chrono::milliseconds HandshakeTimeout{10'000};  // for the encryption, once connected
    std::chrono::milliseconds KeepAlive{30'000};         // between two probes of a quiet connection
    // An https peer that acknowledges nothing for so long, or takes no byte of what we have to send, is
    // gone; 0: as the system decides.
    std::chrono::milliseconds DeadAfter{0};
    std::chrono::milliseconds IdleTimeout{90'000};  // a connection that waited so long is closed; 0: none
    std::chrono::milliseconds HeaderTimeout{0};     // where the request has none of its own
    // Asked for a host's addresses when the system could not look its name up (with the error's text).
    // They are tried in their order. None: the system's error stands.
    std::function<std::vector<IpAddress>(base::Context& ctx, const std::string& host, const std::string& error)>
        Lookup{};
};
// The proxy comes from the environment (http_proxy, https_proxy, no_proxy, in either spelling), except
// for loopback hosts, which are always reached directly.
std::shared_ptr<Transport> NewTransport(TransportOptions options = {});

// The one that is used where nothing else is said.
std::shared_ptr<Transport> DefaultTransport();
void SetDefaultTransport(std::shared_ptr<Transport> transport);  // null: a new one with default options
// For the start of a program. Changes nothing when SetDefaultTransport has put another one there.
void SetDefaultTransportOptions(TransportOptions options);

enum class Redirects {
    Follow,    // up to 10; to another host goes no Authorization, Cookie or other header that proves who asks
    SameHost,  // an error where it leaves the host or scheme: for requests with a token or a signature
    Refuse,    // the redirect itself is the answer
};

// Requests as a caller means them. A plain value; its default works.
struct Client {
    std::shared_ptr<net::Transport> Transport{};  // none: DefaultTransport()
    std::chrono::milliseconds Timeout{0};         // for the whole exchange, body included; 0: none
    net::Redirects Redirects = net::Redirects::Follow;

    base::Result<std::unique_ptr<Response>> Do(base::Context& ctx, ClientRequest request) const;
};

}  // namespace net
