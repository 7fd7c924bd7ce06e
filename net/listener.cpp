// Opens the port that a Server answers on.
#include <netdb.h>
#include <netinet/in.h>
#include <sys/socket.h>
#include <unistd.h>

#include <cerrno>
#include <cstdlib>
#include <memory>

#include "net/server.h"
#include "net/url.h"

namespace net {
namespace {

// The backlog for listen: connections that the kernel holds until they are accepted. The system
// may cap it lower.
constexpr int waitingConnections = 1024;

// On success the caller owns the socket, which already listens; on failure it is closed here.
base::Result<int> bindTo(const addrinfo& where) {
    const int socket = ::socket(where.ai_family, SOCK_STREAM | SOCK_CLOEXEC, 0);
    if (socket < 0) return base::Error::System("socket", errno);
    const int on = 1, off = 0;
    setsockopt(socket, SOL_SOCKET, SO_REUSEADDR, &on,
               sizeof on);  // a restart must not wait for old connections
    // Off, so that a socket on the IPv6 wildcard address takes IPv4 clients too, whatever the
    // system's default is.
    if (where.ai_family == AF_INET6) setsockopt(socket, IPPROTO_IPV6, IPV6_V6ONLY, &off, sizeof off);

    const char* step = "bind";
    if (bind(socket, where.ai_addr, where.ai_addrlen) == 0) {
        step = "listen";
        if (listen(socket, waitingConnections) == 0) return socket;
    }
    // Kept first, because close may change errno.
    const int error = errno;
    close(socket);
    auto failure = base::Error::System(step, error);
    return error == EADDRINUSE ? failure.WithKind(ErrAddressInUse) : failure;
}

std::string boundAddress(int socket) {
    sockaddr_storage bound{};
    socklen_t size = sizeof bound;
    char host[NI_MAXHOST], port[NI_MAXSERV];
    if (getsockname(socket, reinterpret_cast<sockaddr*>(&bound), &size) != 0 ||
        getnameinfo(reinterpret_cast<sockaddr*>(&bound), size, host, sizeof host, port, sizeof port,
                    NI_NUMERICHOST | NI_NUMERICSERV) != 0)
        return "";
    return JoinHostPort(host, port);
}

}  // namespace

base::Result<Listener> Listener::Open(std::string_view address) {
    const auto step = "listen on " + std::string(address);
    const auto parts = TRY(SplitHostPort(address), step);
    const addrinfo wanted{.ai_flags = AI_PASSIVE, .ai_socktype = SOCK_STREAM};
    addrinfo* list = nullptr;
    if (const int failed =
            getaddrinfo(parts.Host.empty() ? nullptr : parts.Host.c_str(), parts.Port.c_str(), &wanted, &list))
        return base::Error(step + ": " + gai_strerror(failed));
    const std::unique_ptr<addrinfo, decltype(&freeaddrinfo)> found(list, freeaddrinfo);

    // Every interface is one socket for both kinds of address; a name means its IPv4 address where it has one.
    const int first = parts.Host.empty() ? AF_INET6 : AF_INET;
    base::Result<int> socket = base::Error("no address");
    for (const bool preferred : {true, false})
        for (auto* at = found.get(); at; at = at->ai_next) {
            if ((at->ai_family == first) != preferred) continue;
            socket = bindTo(*at);
            if (socket) return Listener(*socket, boundAddress(*socket));
            // A taken port ends the search. Otherwise the other family might still bind, and
            // clients of this one would reach another program.
            if (socket.error().Is(ErrAddressInUse)) return socket.error().Wrap(step);
        }
    return socket.error().Wrap(step);
}

// Release leaves -1 behind, so only the new object closes the socket.
Listener::Listener(Listener&& other) noexcept : socket(other.Release()), address(std::move(other.address)) {}

Listener& Listener::operator=(Listener&& other) noexcept {
    // The old socket goes to `other`, whose destructor closes it.
    std::swap(socket, other.socket);
    std::swap(address, other.address);
    return *this;
}

Listener::~Listener() {
    if (socket >= 0) close(socket);
}

std::uint16_t Listener::Port() const {
    // Starts after the last colon, because an IPv6 address has colons of its own: "[::1]:8080"
    // gives 8080.
    return static_cast<std::uint16_t>(std::atoi(address.c_str() + address.rfind(':') + 1));
}

int Listener::Release() { return std::exchange(socket, -1); }

}  // namespace net
