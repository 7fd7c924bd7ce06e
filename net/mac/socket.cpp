/*
 * Makes sockets and then sets their properties in separate calls, since socket and accept take no
 * flags for them here.
 */
#include "net/socket.h"

#include <netinet/in.h>
#include <netinet/tcp.h>

#include <algorithm>

namespace net {
namespace {

base::Descriptor prepared(int number) {
    base::Descriptor socket(number);
    // Leaves errno as the failed call set it; fcntl on -1 would replace it.
    if (!socket.IsOpen()) return socket;
    const int on = 1;
    fcntl(number, F_SETFD, FD_CLOEXEC);
    setsockopt(number, SOL_SOCKET, SO_NOSIGPIPE, &on, sizeof on);
    return socket;
}

}  // namespace

const int NoSignal = 0;  // a property of the socket here

base::Descriptor NewSocket(int family, int type, int protocol) {
    return prepared(::socket(family, type, protocol));
}

base::Descriptor Accept(int listening, sockaddr_storage* client, socklen_t* size) {
    return prepared(::accept(listening, reinterpret_cast<sockaddr*>(client), size));
}

void GiveUpAfter(int socket, std::chrono::milliseconds silence) {
    // The option counts whole seconds, so the time is rounded up: 1500 ms become 2. The least is
    // 1, so that 0 ms does not become 0.
    const int seconds =
        static_cast<int>(std::max(std::chrono::ceil<std::chrono::seconds>(silence).count(), 1ll));
    setsockopt(socket, IPPROTO_TCP, TCP_RXT_CONNDROPTIME, &seconds, sizeof seconds);
}

}  // namespace net
