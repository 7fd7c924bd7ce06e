// The one client of the engine's API and of the maker's account service. Begin with Client::Chat.
#pragma once
#include <string>
#include <string_view>

#include "base/context.h"
#include "net/client.h"
#include "net/url.h"
#include "sdk/account.h"
#include "sdk/chat.h"
#include "sdk/error.h"
#include "sdk/models.h"
#include "sdk/usage.h"
#include "sdk/web.h"

namespace sdk {

// A plain value, safe to use from several threads. Requests to this machine carry the gateway token, those to
// the maker's services the device's signature. An answer of 400 or more is a StatusError or an
// AuthorizationError; what the network does comes back as it is.
struct Client {
    net::Url Base{};  // config::ConnectableHost() for the engine
    // With the time limits that the caller wants.
    net::Client Http{.Redirects = net::Redirects::SameHost};

    // Streams: each frame is handed over when it arrives, on the calling thread. The next one is not read
    // before the function has returned; its error ends the stream.
    base::Result<> Chat(base::Context& ctx, const ChatRequest& request, const ChatResponseFunc& frame) const;
    base::Result<> Generate(base::Context& ctx, const GenerateRequest& request,
                            const GenerateResponseFunc& frame) const;

    // The engine's models, state and web access.
    base::Result<ListResponse> List(base::Context& ctx) const;
    base::Result<ShowResponse> Show(base::Context& ctx, const ShowRequest& request) const;
    base::Result<ModelRecommendationsResponse> ModelRecommendationsExperimental(base::Context& ctx) const;
    base::Result<> Heartbeat(base::Context& ctx) const;
    base::Result<std::string> Version(base::Context& ctx) const;
    base::Result<StatusResponse> CloudStatusExperimental(base::Context& ctx) const;
    base::Result<WebSearchResponse> WebSearchExperimental(base::Context& ctx,
                                                          const WebSearchRequest& request) const;
    base::Result<WebFetchResponse> WebFetchExperimental(base::Context& ctx,
                                                        const WebFetchRequest& request) const;
    base::Result<> Signout(base::Context& ctx) const;

    // The signed-in account, asked from the engine or from the account service.
    base::Result<UserResponse> Whoami(base::Context& ctx) const;

    // The account service only.
    base::Result<> Disconnect(base::Context& ctx, std::string_view encodedKey) const;
    base::Result<WenloTelemetryResponse> SendWenloTelemetryExperimental(
        base::Context& ctx, const WenloTelemetryRequest& request) const;
    base::Result<WenloRequestEventsResponse> SendWenloRequestEventsExperimental(
        base::Context& ctx, const WenloRequestEventsRequest& request) const;
};

}  // namespace sdk
