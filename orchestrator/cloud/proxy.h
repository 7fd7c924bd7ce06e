// Requests that pass through the engine to the cloud: what is handed on, and how refusals are told.
#pragma once
#include <string>
#include <string_view>

#include "net/client.h"
#include "net/server/server.h"
#include "orchestrator/cloud/cloud.h"

namespace orchestrator {

// All headers but those that belong to one connection, the engine's own secret and the caller's `Host`.
void copyProxyRequestHeaders(net::Headers& to, const net::Headers& from);
void copyProxyResponseHeaders(net::Headers& to, const net::Headers& from);

// 401 with the address where this device can be signed in.
void writeCloudUnauthorized(net::ResponseWriter& writer);

// Sends `body` to the cloud's `path` as the request came, and the answer back as it comes. `reason` completes
// the refusal while the cloud is switched off; it may be empty.
void proxyCloudRequestWithPath(const cloudAccess& cloud, net::Request& request, net::ResponseWriter& writer,
                               std::string_view body, std::string_view path, std::string_view reason);

}  // namespace orchestrator
