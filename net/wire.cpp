/*
 * Sends several pieces over a socket in order, without joining them first. When the socket takes
 * no more, sendAll waits until it is writable; `silence` limits each such wait, not the whole
 * send. A lost connection and a wait that runs out both come back as ErrClientGone.
 */
#include "net/wire.h"

#include <poll.h>
#include <sys/socket.h>
#include <sys/uio.h>

#include <algorithm>
#include <array>
#include <cerrno>

#include "net/server.h"

namespace net {
namespace {

#ifndef MSG_NOSIGNAL
constexpr int MSG_NOSIGNAL = 0;  // there, the socket itself has been told
#endif

base::Result<> waitUntilWritable(int socket, std::chrono::milliseconds silence) {
    pollfd wanted{.fd = socket, .events = POLLOUT, .revents = 0};
    // poll waits without limit on a negative number, so zero means no limit here.
    const int limit = silence.count() > 0 ? static_cast<int>(silence.count()) : -1;
    int ready;
    do ready = poll(&wanted, 1, limit);
    while (ready < 0 && errno == EINTR);
    if (ready < 0) return base::Error::System("poll", errno);
    if (ready == 0) return base::Error(ErrClientGone, "the other end does not read");
    return {};
}

}  // namespace

base::Result<> sendAll(int socket, std::span<const std::string_view> pieces,
                       std::chrono::milliseconds silence) {
    std::array<iovec, 4> left;
    std::size_t count = 0;
    // Empty pieces are left out; at() throws when more than four others are given.
    for (auto piece : pieces)
        if (!piece.empty()) left.at(count++) = {const_cast<char*>(piece.data()), piece.size()};

    for (auto* next = left.data(); count > 0;) {
        msghdr message{};
        message.msg_iov = next;
        message.msg_iovlen = count;
        auto sent = sendmsg(socket, &message, MSG_NOSIGNAL);
        if (sent < 0) {
            if (errno == EINTR) continue;
            if (errno == EPIPE || errno == ECONNRESET) return ErrClientGone;
            if (errno != EAGAIN && errno != EWOULDBLOCK) return base::Error::System("send", errno);
            TRY(waitUntilWritable(socket, silence));
            continue;
        }
        // sendmsg may take only a part: of pieces with 5 and 10 bytes and 8 sent, the first is
        // done and the second goes on at its byte 3 with 7 left.
        for (auto rest = static_cast<std::size_t>(sent); rest > 0;) {
            const auto step = std::min(rest, next->iov_len);
            next->iov_base = static_cast<char*>(next->iov_base) + step;
            next->iov_len -= step;
            rest -= step;
            if (next->iov_len == 0) next++, count--;
        }
    }
    return {};
}

// Ends both directions but leaves the descriptor open; closing it is still up to its owner.
void endConnection(int socket) { shutdown(socket, SHUT_RDWR); }

}  // namespace net
