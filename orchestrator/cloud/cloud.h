// The way to the cloud: its address, the client and the authorisation of every request that goes there. Begin
// with chooseCloud.
#pragma once
#include <cstdint>
#include <string>
#include <string_view>

#include "config/own_cloud.h"
#include "net/client.h"
#include "sdk/models.h"

namespace orchestrator {

// Fixed from the engine's start on.
struct cloudAccess {
    std::string baseURL;     // "https://host:443", without a path
    std::string apiURL;      // what stands before "/models" and "/chat/completions"
    std::string host;        // without its port, in lower case
    std::string chatsURL{};  // a whole address without a version, as the person gave it; mostly empty
    bool overridden = false;
    bool own = false;      // the person's, not the maker's (config::OwnCloud)
    std::string Fault{};   // why nothing is sent: for the person, who can mend it; mostly empty
    net::Client client{};  // of all requests, with one pool of connections and no time limit

    std::string_view Name() const { return config::CloudName(own); }
    // How many tokens a model holds whose length is not listed; 0: not known.
    std::int64_t usualContext() const;
    // One that the list lacks is taken to be able to do what most can.
    sdk::ServerlessModel Unlisted(const std::string& model) const;
};

// By the environment. An address that is refused gives the maker's cloud. When a key is set, which must not go
// to another host, it gives one that has a Fault.
cloudAccess chooseCloud();

// The addresses alone.
base::Result<cloudAccess> resolveCloudProxyBaseURL(std::string_view override, std::string_view buildMode);

// "debug", "release" or "test", fixed when the program was built.
std::string_view buildMode();

// Puts the API key, or else the device's signature, on a request to the cloud; any other host's request stays
// as it is. The query in `request.Url` may be rewritten: sign last.
base::Result<> signCloudProxyRequest(base::Context& ctx, const cloudAccess& cloud, net::ClientRequest& request);

}  // namespace orchestrator
