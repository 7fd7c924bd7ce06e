/*
 * Makes sockets that are closed on exec from the start: the flag goes into the call that creates
 * them, so no other thread's fork can fall in between.
 */
#include "net/socket.h"

#include <netinet/in.h>
#include <netinet/tcp.h>

namespace net {

const int NoSignal = MSG_NOSIGNAL;

base::Descriptor NewSocket(int family, int type, int protocol) {
    return base::Descriptor(::socket(family, type | SOCK_CLOEXEC, protocol));
}

base::Descriptor Accept(int listening, sockaddr_storage* client, socklen_t* size) {
    return base::Descriptor(::accept4(listening, reinterpret_cast<sockaddr*>(client), size, SOCK_CLOEXEC));
}

void GiveUpAfter(int socket, std::chrono::milliseconds silence) {
    // The option takes an int of milliseconds.
    const int time = static_cast<int>(silence.count());
    setsockopt(socket, IPPROTO_TCP, TCP_USER_TIMEOUT, &time, sizeof time);
}

}  // namespace net
