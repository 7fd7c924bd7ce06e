/*
 * Sends and receives with calls that do not block and does its sleeping in poll, so that a limit
 * holds on a blocking socket too. sendAll and receive try the system call first, turn to waitFor
 * only when the socket has no room or no data, and then try again. Silence starts anew with each
 * such wait, while Until stays one fixed moment.
 */
#include "net/server/wire.h"

#include <netdb.h>
#include <poll.h>
#include <sys/socket.h>
#include <sys/uio.h>

#include <algorithm>
#include <array>
#include <cerrno>
#include <climits>

#include "net/server/server.h"
#include "net/socket.h"
#include "net/url.h"

namespace net {
namespace {

constexpr std::size_t pieceSize = 16 << 10;

bool mustWait() { return errno == EAGAIN || errno == EWOULDBLOCK; }

// Reads errno, so it must run before another call can overwrite it.
base::Error failure(const char* step) {
    if (errno == EPIPE || errno == ECONNRESET) return ErrClientGone;
    return base::Error::System(step, errno);
}

}  // namespace

base::Result<> waitFor(int socket, short event, const WaitLimit& limit) {
    using std::chrono::milliseconds;
    auto time = limit.Silence.count() > 0 ? limit.Silence : milliseconds::max();
    if (limit.Until != wireClock::time_point::max()) {
        // Rounded up, so that 0.3 ms left still polls for 1 ms and does not count as expired. With
        // 1200.3 ms left and a Silence of 5000, poll gets 1201.
        const auto left = std::chrono::ceil<milliseconds>(limit.Until - wireClock::now());
        if (left.count() <= 0) return base::ErrDeadline;
        time = std::min(time, left);
    }
    pollfd wanted{.fd = socket, .events = event, .revents = 0};
    const int ready = poll(&wanted, 1, time.count() > INT_MAX ? -1 : static_cast<int>(time.count()));
    // An interrupted poll passes for success, as do error events: the caller repeats its own call,
    // which then meets the socket's real state.
    if (ready < 0 && errno != EINTR) return base::Error::System("poll", errno);
    if (ready == 0 && wireClock::now() >= limit.Until) return base::ErrDeadline;
    if (ready == 0) return base::Error(ErrClientGone, "the other end is silent");
    return {};
}

base::Result<> sendAll(int socket, std::span<const std::string_view> pieces, const WaitLimit& limit) {
    std::array<iovec, 4> left;
    std::size_t count = 0;
    // Without empty pieces each entry has bytes to send, so the loop below cannot spin on one that
    // never advances. at() throws on a fifth non-empty piece.
    for (auto piece : pieces)
        if (!piece.empty()) left.at(count++) = {const_cast<char*>(piece.data()), piece.size()};

    for (auto* next = left.data(); count > 0;) {
        msghdr message{};
        message.msg_iov = next;
        message.msg_iovlen = count;
        const auto sent = sendmsg(socket, &message, NoSignal | MSG_DONTWAIT);
        if (sent < 0) {
            if (errno == EINTR) continue;
            if (!mustWait()) return failure("send");
            TRY(waitFor(socket, POLLOUT, limit));
            continue;
        }
        // With pieces of 10 and 50 bytes, sent = 30 uses up the first and leaves the second at
        // offset 20 with 30 to go.
        for (auto rest = static_cast<std::size_t>(sent); rest > 0;) {
            const auto step = std::min(rest, next->iov_len);
            next->iov_base = static_cast<char*>(next->iov_base) + step;
            next->iov_len -= step;
            rest -= step;
            if (next->iov_len > 0) continue;
            next++;
            count--;
        }
    }
    return {};
}

base::Result<bool> receive(int socket, std::string& bytes, const WaitLimit& limit) {
    char piece[pieceSize];
    while (true) {
        const auto count = recv(socket, piece, sizeof piece, MSG_DONTWAIT);
        if (count >= 0) {
            bytes.append(piece, static_cast<std::size_t>(count));
            return count > 0;
        }
        if (errno == EINTR) continue;
        if (!mustWait()) return failure("receive");
        TRY(waitFor(socket, POLLIN, limit));
    }
}

std::string addressText(const sockaddr_storage& address, socklen_t size) {
    char host[NI_MAXHOST], port[NI_MAXSERV];
    if (getnameinfo(reinterpret_cast<const sockaddr*>(&address), size, host, sizeof host, port, sizeof port,
                    NI_NUMERICHOST | NI_NUMERICSERV) != 0)
        return "";
    return JoinHostPort(host, port);
}

// shutdown leaves the descriptor open, so its number cannot pass to another socket while a thread
// still uses it.
void endConnection(int socket) { shutdown(socket, SHUT_RDWR); }

}  // namespace net
