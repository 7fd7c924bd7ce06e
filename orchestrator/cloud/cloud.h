// The way to the cloud: its address, the client and the authorisation of every request that goes there.
#pragma once
#include <string>
#include <string_view>

#include "net/client.h"

namespace orchestrator {

// "https://host:443" without a path. Fixed from the engine's start on.
const std::string& cloudProxyBaseURL();
// Reads the environment's override. Serve calls it before anything else; tests do after changing the variable.
void chooseCloud();

struct cloudAddress {
    std::string baseURL;
    std::string host;  // without its port, in lower case
    bool overridden = false;
};
base::Result<cloudAddress> resolveCloudProxyBaseURL(std::string_view override, std::string_view buildMode);
bool isLoopbackHost(std::string_view host);

// "debug", "release" or "test", fixed when the program was built.
std::string_view buildMode();

// The client of all cloud requests, with one pool of connections. It has no time limit.
const net::Client& cloudClient();

// Puts the API key, or else the device's signature, on a request to the cloud; any other host's request stays
// as it is. The query in `request.Url` may be rewritten: sign last.
base::Result<> signCloudProxyRequest(base::Context& ctx, net::ClientRequest& request);

}  // namespace orchestrator
