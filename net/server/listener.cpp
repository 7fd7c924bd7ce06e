// Opens the port that a Server answers on.
#include <netdb.h>
#include <netinet/in.h>
#include <sys/socket.h>

#include <cerrno>
#include <cstdlib>
#include <memory>

#include "net/server/server.h"
#include "net/server/wire.h"
#include "net/socket.h"
#include "net/url.h"

namespace net {
namespace {

// How many connections may queue up until the server accepts them; the system may allow fewer.
constexpr int waitingConnections = 1024;

base::Result<base::Descriptor> bindTo(const addrinfo& where) {
    auto socket = NewSocket(where.ai_family, SOCK_STREAM);
    if (!socket.IsOpen()) return base::Error::System("socket", errno);
    const int on = 1, off = 0;
    // A restart must not wait until the system has forgotten old connections.
    setsockopt(socket.Number(), SOL_SOCKET, SO_REUSEADDR, &on, sizeof on);
    // Lets an IPv6 socket take IPv4 clients too. It has to be set before bind.
    if (where.ai_family == AF_INET6) setsockopt(socket.Number(), IPPROTO_IPV6, IPV6_V6ONLY, &off, sizeof off);

    if (bind(socket.Number(), where.ai_addr, where.ai_addrlen) != 0 ||
        listen(socket.Number(), waitingConnections) != 0) {
        const auto failure = base::Error::System("bind", errno);
        return errno == EADDRINUSE ? failure.WithKind(ErrAddressInUse) : failure;
    }
    return socket;
}

// Asks the system instead of repeating the wanted address, because port 0 becomes a real number
// only in bind. Empty when the system can't tell.
std::string boundAddress(int socket) {
    sockaddr_storage bound{};
    socklen_t size = sizeof bound;
    return getsockname(socket, reinterpret_cast<sockaddr*>(&bound), &size) == 0 ? addressText(bound, size) : "";
}

}  // namespace

base::Result<Listener> Listener::Open(std::string_view address) {
    const auto step = "listen on " + std::string(address);
    const auto parts = TRY(SplitHostPort(address), step);
    // AI_PASSIVE together with a null host yields the address that stands for every interface.
    const addrinfo wanted{.ai_flags = AI_PASSIVE, .ai_socktype = SOCK_STREAM};
    addrinfo* list = nullptr;
    if (const int failed =
            getaddrinfo(parts.Host.empty() ? nullptr : parts.Host.c_str(), parts.Port.c_str(), &wanted, &list))
        return base::Error(step + ": " + gai_strerror(failed));
    const std::unique_ptr<addrinfo, decltype(&freeaddrinfo)> found(list, freeaddrinfo);

    // Every interface is one socket for both kinds of address; a name means its IPv4 address where it has one.
    const int first = parts.Host.empty() ? AF_INET6 : AF_INET;
    // Stays the answer only if the loop tries no address at all; otherwise the last failure
    // replaces it.
    base::Error failure("no address");
    // Two passes over the same list: first the preferred family, then the rest. For a name with an
    // IPv6 and an IPv4 address, IPv4 is tried first whatever their order in the list.
    for (const bool preferred : {true, false})
        for (auto* at = found.get(); at; at = at->ai_next) {
            if ((at->ai_family == first) != preferred) continue;
            auto socket = bindTo(*at);
            if (socket) {
                auto bound = boundAddress(socket->Number());
                return Listener(std::move(*socket), std::move(bound));
            }
            failure = socket.error();
            // A taken port ends the search. Going on could bind the other kind of address and hide
            // that this one is in use.
            if (failure.Is(ErrAddressInUse)) return failure.Wrap(step);
        }
    return failure.Wrap(step);
}

std::uint16_t Listener::Port() const {
    // The last colon counts, as IPv6 addresses have colons of their own: "[::1]:8080" gives 8080.
    // With an empty address rfind returns npos, adding 1 wraps to 0, and the port is 0.
    return static_cast<std::uint16_t>(std::atoi(address.c_str() + address.rfind(':') + 1));
}

}  // namespace net
