// Moves bytes over a socket from blocking code. For net/ itself.
#pragma once
#include <sys/socket.h>

#include <chrono>
#include <span>
#include <string>
#include <string_view>

#include "base/error.h"

namespace net {

using wireClock = std::chrono::steady_clock;

struct WaitLimit {
    std::chrono::milliseconds Silence{0};  // without any progress; 0: no limit
    wireClock::time_point Until = wireClock::time_point::max();
};

// Waits for POLLIN or POLLOUT.
base::Result<> waitFor(int socket, short event, const WaitLimit& limit);

// Sends all the pieces, waiting while the other end does not read. ErrClientGone when nobody can or does read
// it any more, base::ErrDeadline at Until. The socket may be non-blocking.
base::Result<> sendAll(int socket, std::span<const std::string_view> pieces, const WaitLimit& limit);

// Appends what has arrived, waiting when there is nothing. False: the other end has finished.
base::Result<bool> receive(int socket, std::string& bytes, const WaitLimit& limit);

// "127.0.0.1:11434", "[::1]:80"; empty when it cannot be told.
std::string addressText(const sockaddr_storage& address, socklen_t size);

// Nobody can read or write it any more, and who waits for it wakes up. Safe while other threads use it.
void endConnection(int socket);

}  // namespace net
