/*
 * Sends a single request to the service and works out how long an answer asks the caller to wait.
 * The steps in send build on each other: signing adds a query parameter, so the URL is turned into
 * text only afterwards, and the gateway token is added to the finished request. A failure to sign
 * ends the call before anything is sent.
 */
#include "sdk/request.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/text.h"
#include "config/environment.h"
#include "config/gateway_token.h"
#include "config/services.h"
#include "config/version.h"
#include "identity/identity.h"
#include "identity/workspace.h"

namespace sdk {
namespace {

std::string userAgent() {
    return fmt::format("kovowenlo/{} ({} {}) {}", config::Version(), config::RunningProcessor,
                       config::RunningSystem, config::Runtime);
}

// The signature covers the route as the service knows it, without the base address's own path.
base::Result<> sign(base::Context& ctx, std::string_view path, net::Url& url, net::ClientRequest& request) {
    // Taken once, because the same text is signed and sent: for second 1700000000 the signed text
    // ends in "?ts=1700000000" and the query gets ts=1700000000. Two readings of the clock could
    // differ.
    auto seconds = std::to_string(base::Time::Now().UnixSeconds());
    auto signature = TRY(identity::Sign(ctx, fmt::format("{},{}?ts={}", request.Method, path, seconds)));
    auto query = net::Query::Parse(url.Query);
    query.Set("ts", seconds);
    url.Query = query.Text();
    request.Headers.Set("Authorization", signature);
    if (auto workspace = identity::CloudWorkspaceID(); !workspace.empty())
        request.Headers.Set("X-Workspace-ID", workspace);
    return {};
}

}  // namespace

base::Result<std::unique_ptr<net::Response>> send(base::Context& ctx, const Client& client,
                                                  std::string_view method, std::string_view path,
                                                  std::string_view accept, std::string body) {
    auto url = client.Base.Join(path);
    net::ClientRequest request{.Method = std::string(method),
                               .Headers = {{"Content-Type", "application/json"},
                                           {"Accept", std::string(accept)},
                                           {"User-Agent", userAgent()}},
                               .Body = std::move(body)};
    // sign changes url as well as the headers, so it has to come before url.Text() below.
    if (config::UseAuth() || config::IsMakersHost(url.HostName())) TRY(sign(ctx, path, url, request));
    request.Url = url.Text();
    config::AddGatewayToken(request);
    auto response = TRY(client.Http.Do(ctx, std::move(request)));
    // Only a 401 that names the gateway token header becomes an error. Other refusals, other 401s
    // included, go back as ordinary answers for the caller to judge.
    if (response->Status == 401 && response->Headers.Get("WWW-Authenticate") == config::GatewayTokenHeader)
        return ErrGatewayToken;
    return response;
}

std::chrono::nanoseconds retryAfter(const net::Headers& headers, base::Time now) {
    auto value = text::Trim(headers.Get("Retry-After"));
    // More seconds than this do not fit a duration.
    constexpr auto most = std::chrono::duration_cast<std::chrono::seconds>(std::chrono::nanoseconds::max());
    // Clamped before the conversion, which multiplies by 10^9 and would overflow. A negative
    // number becomes 0.
    if (auto seconds = text::Parse<std::int64_t>(value))
        return std::chrono::seconds(std::clamp<std::int64_t>(*seconds, 0, most.count()));
    // The header may hold an HTTP date instead. One that has passed, or a text that is neither,
    // gives 0.
    auto date = base::Time::ParseHttp(value);
    return date && *date > now ? *date - now : std::chrono::nanoseconds(0);
}

}  // namespace sdk
