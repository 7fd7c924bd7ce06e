// Sockets that programs we start do not inherit, and on which sending to somebody who has gone is an error and
// no signal. linux/ and mac/ fill this in.
#pragma once
#include <sys/socket.h>

#include <chrono>

#include "base/descriptor.h"

namespace net {

// As ::socket and ::accept; on failure `errno` tells why.
base::Descriptor NewSocket(int family, int type, int protocol = 0);
base::Descriptor Accept(int listening, sockaddr_storage* client = nullptr, socklen_t* size = nullptr);

extern const int NoSignal;  // belongs to the flags of every send

// Ends a connection whose other end acknowledges nothing for so long.
void GiveUpAfter(int socket, std::chrono::milliseconds silence);

}  // namespace net
