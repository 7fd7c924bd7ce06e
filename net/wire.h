// Sends bytes over a socket from blocking code. For net/ itself.
#pragma once
#include <chrono>
#include <span>
#include <string_view>

#include "base/error.h"

namespace net {

// Sends all the pieces, waiting while the other end does not read: at most `silence` without any progress
// (0: no limit). The socket may be non-blocking. ErrClientGone when nobody can read it any more.
base::Result<> sendAll(int socket, std::span<const std::string_view> pieces, std::chrono::milliseconds silence);

// Nobody can read or write it any more, and who waits for it wakes up. Safe while other threads use it.
void endConnection(int socket);

}  // namespace net
