// The way to the cloud: its address, the client and the authorisation of every request that goes there. Begin
// with chooseCloud.
#pragma once
#include <string>
#include <string_view>

#include "net/client.h"

namespace orchestrator {

// Fixed from the engine's start on.
struct cloudAccess {
    std::string baseURL;  // "https://host:443", without a path
    std::string apiURL;   // what stands before "/models" and "/chat/completions"
    std::string host;     // without its port, in lower case
    bool overridden = false;
    bool own = false;      // the person's, not the maker's (config::OwnCloud)
    net::Client client{};  // of all requests, with one pool of connections and no time limit
};

// By the environment. An address that is refused gives the maker's cloud, or an error when a key is set: that
// key must not go to another host.
base::Result<cloudAccess> chooseCloud();

// The addresses alone.
base::Result<cloudAccess> resolveCloudProxyBaseURL(std::string_view override, std::string_view buildMode);
bool isLoopbackHost(std::string_view host);

// "debug", "release" or "test", fixed when the program was built.
std::string_view buildMode();

// Puts the API key, or else the device's signature, on a request to the cloud; any other host's request stays
// as it is. The query in `request.Url` may be rewritten: sign last.
base::Result<> signCloudProxyRequest(base::Context& ctx, const cloudAccess& cloud, net::ClientRequest& request);

}  // namespace orchestrator
