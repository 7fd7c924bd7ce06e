// The way to the cloud: its address, the client and the authorisation of every request that goes there.
#pragma once
#include <set>
#include <string>
#include <string_view>

#include "net/client.h"
#include "net/server.h"

namespace orchestrator {

// "https://host:443" without a path. Fixed from the engine's start on.
const std::string& cloudProxyBaseURL();
// Reads the environment's override. Serve calls it before anything else; tests do after changing the variable.
void chooseCloud();

// "debug", "release" or "test", fixed when the program was built.
std::string_view buildMode();

// The client of all cloud requests, with one pool of connections. It has no time limit.
const net::Client& cloudClient();

// Puts the API key, or else the device's signature, on a request to the cloud; any other host's request stays
// as it is. The query in `request.Url` may be rewritten: sign last.
base::Result<> signCloudProxyRequest(base::Context& ctx, net::ClientRequest& request);
// 401 with the address where this device can be signed in.
void writeCloudUnauthorized(net::ResponseWriter& writer);

// Sends `body` to the cloud's `path` as the request came, and the answer back as it comes. `reason` completes
// the refusal while the cloud is switched off; it may be empty.
void proxyCloudRequestWithPath(net::Request& request, net::ResponseWriter& writer, std::string_view body,
                               std::string_view path, std::string_view reason);

}  // namespace orchestrator
