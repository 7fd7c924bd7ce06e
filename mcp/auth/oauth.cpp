#include "mcp/auth/oauth.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/text.h"
#include "mcp/wire/endpoint.h"

namespace mcp {
namespace {

constexpr std::chrono::seconds timeForRequest{30};
constexpr std::size_t largestDocument = 1u << 20, longestRefusal = 4u << 10;
constexpr std::int64_t longestLifetime = 100LL * 365 * 24 * 3600;  // seconds; a few times more would overflow

struct protectedResource {
    std::string Resource;
    std::vector<std::string> AuthorizationServers, Scopes;
};
constexpr auto JsonFields(const protectedResource&) {
    return json::Fields{
        json::Field("resource", &protectedResource::Resource),
        json::Field("authorization_servers", &protectedResource::AuthorizationServers),
        json::Field("scopes_supported", &protectedResource::Scopes),
    };
}

struct registration {
    std::string ClientID;
};
constexpr auto JsonFields(const registration&) {
    return json::Fields{json::Field("client_id", &registration::ClientID)};
}

struct tokenAnswer {
    std::string AccessToken, RefreshToken, TokenType;
    std::int64_t ExpiresIn = 0;
};
constexpr auto JsonFields(const tokenAnswer&) {
    return json::Fields{
        json::Field("access_token", &tokenAnswer::AccessToken),
        json::Field("refresh_token", &tokenAnswer::RefreshToken),
        json::Field("token_type", &tokenAnswer::TokenType),
        json::Field("expires_in", &tokenAnswer::ExpiresIn),
    };
}

base::Result<> checkAddress(const std::string& address, int /*redirects*/ = 0) {
    TRY(ValidateEndpoint(address));
    return {};
}

base::Result<std::unique_ptr<net::Response>> send(base::Context& ctx, net::ClientRequest request) {
    return DoChecked(ctx, {.Timeout = timeForRequest}, std::move(request), checkAddress);
}

template <typename Document>
base::Result<Document> decode(base::Context& ctx, net::Response& response) {
    return json::Read<Document>(TRY(net::ReadAll(ctx, response, largestDocument)));
}

template <typename Document>
base::Result<Document> fetch(base::Context& ctx, const std::string& address) {
    const auto response = TRY(send(ctx, {.Url = address, .Headers = {{"Accept", "application/json"}}}));
    if (response->Status != 200) return base::Error(address + " answered " + net::StatusLine(response->Status));
    return decode<Document>(ctx, *response);
}

// `what` names the request when it is refused.
base::Result<std::unique_ptr<net::Response>> post(base::Context& ctx, std::string_view what,
                                                  const std::string& address, const char* type,
                                                  std::string body) {
    auto response = TRY(send(ctx, {.Method = "POST",
                                   .Url = address,
                                   .Headers = {{"Content-Type", type}, {"Accept", "application/json"}},
                                   .Body = std::move(body)}));
    if (response->Status / 100 == 2) return response;
    return base::Error(fmt::format("{} failed ({}): {}", what, net::StatusLine(response->Status),
                                   BodyStart(ctx, *response, longestRefusal)));
}

std::string originOf(const net::Url& url) { return url.Scheme + "://" + url.Host; }

void addWellKnown(std::vector<std::string>& addresses, const net::Url& url, std::string_view suffix) {
    const auto atRoot = fmt::format("{}/.well-known/{}", originOf(url), suffix);
    if (const auto path = text::TrimAny(url.Path, "/"); !path.empty())
        addresses.push_back(fmt::format("{}/{}", atRoot, path));
    addresses.push_back(atRoot);
}

struct refusal {
    std::string MetadataAddress;
    std::string Scope;
};

// What the server says when it is asked without a sign-in.
refusal refusalOf(base::Context& ctx, const net::Url& server) {
    refusal said;
    const auto response = send(ctx, {.Method = "POST",
                                     .Url = server.Text(),
                                     .Headers = {{"Content-Type", "application/json"},
                                                 {"Accept", "application/json, text/event-stream"}},
                                     .Body = "{}"});
    if (!response) return said;
    for (const auto& [name, value] : (*response)->Headers) {
        if (!text::EqualFold(name, "WWW-Authenticate")) continue;
        const auto address = ChallengeParameter(value, "resource_metadata");
        if (said.MetadataAddress.empty() && ValidateEndpoint(address)) said.MetadataAddress = address;
        if (said.Scope.empty()) said.Scope = ChallengeParameter(value, "scope");
    }
    return said;
}

// Whether a token for this resource is one for the server.
bool covers(const std::string& resource, const net::Url& server) {
    const auto url = ValidateEndpoint(resource);
    if (!url || !IsSameOrigin(*url, server)) return false;
    const auto path = text::TrimAny(url->Path, "/"), own = text::TrimAny(server.Path, "/");
    return path.empty() || own == path || own.starts_with(std::string(path) + "/");
}

// A server that does not say who protects it does so itself.
protectedResource describe(base::Context& ctx, const net::Url& server) {
    std::vector<std::string> candidates;
    addWellKnown(candidates, server, "oauth-protected-resource");
    const auto refused = refusalOf(ctx, server);
    if (!refused.MetadataAddress.empty()) candidates.push_back(refused.MetadataAddress);
    protectedResource found{.AuthorizationServers = {originOf(server)}};
    for (const auto& address : candidates) {
        auto resource = fetch<protectedResource>(ctx, address);
        if (!resource || resource->AuthorizationServers.empty()) continue;
        found = *std::move(resource);
        break;
    }
    if (!refused.Scope.empty()) found.Scopes = {refused.Scope};
    return found;
}

base::Result<AuthServer> fetchAuthServer(base::Context& ctx, const std::string& address) {
    auto server = TRY(fetch<AuthServer>(ctx, address));
    for (auto* endpoint : {&server.AuthorizationEndpoint, &server.TokenEndpoint, &server.RegistrationEndpoint})
        *endpoint = std::string(text::Trim(*endpoint));
    if (server.AuthorizationEndpoint.empty() || server.TokenEndpoint.empty())
        return base::Error(address + " is missing its endpoints");
    return server;
}

base::Result<AuthServer> findAuthServer(base::Context& ctx, std::string_view address) {
    const auto url = TRY(ValidateEndpoint(address),
                         fmt::format("the authorization server url {} is invalid", text::Quote(address)));
    // For one with a path, the documents at the root may be somebody else's: they come last.
    std::vector<std::string> candidates;
    const auto origin = originOf(url);
    constexpr std::string_view documents[] = {"oauth-authorization-server", "openid-configuration"};
    if (const auto path = text::TrimAny(url.Path, "/"); !path.empty()) {
        for (const auto document : documents)
            candidates.push_back(fmt::format("{}/.well-known/{}/{}", origin, document, path));
        candidates.push_back(fmt::format("{}/{}/.well-known/openid-configuration", origin, path));
    }
    for (const auto document : documents)
        candidates.push_back(fmt::format("{}/.well-known/{}", origin, document));

    std::optional<base::Error> last;
    for (const auto& candidate : candidates) {
        auto server = fetchAuthServer(ctx, candidate);
        if (server) return server;
        last = server.error();
    }
    return last->Wrap(fmt::format("{} offers no OAuth metadata", address));
}

}  // namespace

base::Result<AuthServer> DiscoverOAuth(base::Context& ctx, const net::Url& server) {
    const auto resource = describe(ctx, server);
    TRY(ctx.Check());
    auto address = text::Trim(resource.AuthorizationServers.front());
    while (address.ends_with('/')) address.remove_suffix(1);

    auto found = TRY(findAuthServer(ctx, address));
    // Before anything happens: the first is handed to the system, which would start any program for its scheme.
    TRY(checkAddress(found.AuthorizationEndpoint));
    TRY(checkAddress(found.TokenEndpoint));
    if (!resource.Scopes.empty()) found.Scopes = resource.Scopes;
    if (covers(resource.Resource, server)) found.Resource = resource.Resource;
    return found;
}

base::Result<std::string> RegisterOAuthClient(base::Context& ctx, const AuthServer& server,
                                              const std::string& redirectURI) {
    if (server.RegistrationEndpoint.empty())
        return base::Error(
            "the authorization server does not offer dynamic registration, so Kovo Wenlo can't sign in by "
            "itself; create an access token on the service's site and add the connection with the header "
            "\"Authorization: Bearer TOKEN\"");
    const json::Object client{
        {"client_name", "Kovo Wenlo"},
        {"grant_types", json::Array{"authorization_code", "refresh_token"}},
        {"redirect_uris", json::Array{json::Value(redirectURI)}},
        {"response_types", json::Array{"code"}},
        {"token_endpoint_auth_method", "none"},
    };
    const auto response = TRY(
        post(ctx, "client registration", server.RegistrationEndpoint, "application/json", json::Write(client)));
    const auto answer = decode<registration>(ctx, *response);
    if (!answer || answer->ClientID.empty()) return base::Error("client registration returned no client_id");
    return answer->ClientID;
}

base::Result<OAuthToken> RequestToken(base::Context& ctx, const std::string& tokenURL,
                                      const std::string& clientID, net::Query form) {
    form.Set("client_id", clientID);
    const auto response =
        TRY(post(ctx, "token request", tokenURL, "application/x-www-form-urlencoded", form.Text()));
    const auto answer = TRY(decode<tokenAnswer>(ctx, *response));
    if (answer.AccessToken.empty()) return base::Error("the token response carried no access token");

    OAuthToken token{.AccessToken = answer.AccessToken,
                     .RefreshToken = answer.RefreshToken,
                     .TokenType = answer.TokenType,
                     .ClientID = clientID,
                     .TokenURL = tokenURL,
                     .Resource = std::string(form.Get("resource"))};
    if (answer.ExpiresIn > 0)
        token.Expiry = base::Time::Now() + std::chrono::seconds(std::min(answer.ExpiresIn, longestLifetime));
    return token;
}

base::Result<OAuthToken> RefreshOAuthToken(base::Context& ctx, const OAuthToken& old,
                                           const std::string& serverURL) {
    if (old.RefreshToken.empty() || old.TokenURL.empty())
        return base::Error("no refresh token; authorize the server again");
    net::Query form;
    form.Set("grant_type", "refresh_token");
    form.Set("refresh_token", old.RefreshToken);
    form.Set("resource", old.Resource.empty() ? serverURL : old.Resource);
    auto token = TRY(RequestToken(ctx, old.TokenURL, old.ClientID, std::move(form)));
    if (token.RefreshToken.empty()) token.RefreshToken = old.RefreshToken;
    return token;
}

}  // namespace mcp
