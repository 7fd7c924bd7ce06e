// A server that takes larger bodies from some clients than from others.
#pragma once
#include "net/server/server.h"

namespace net {

// The most that may follow these headers. Asked before any of the body is read; it must not wait.
using BodyLimit = std::function<std::size_t(const Headers&)>;

// As Server::Serve, with `limit` in place of the options' MaxBody.
base::Result<std::unique_ptr<Server>> ServeWithBodyLimit(Listener listener, Handler handler, BodyLimit limit,
                                                         ServerOptions options = {});

}  // namespace net
