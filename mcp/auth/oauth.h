// The requests of an OAuth sign-in. None of them goes to an address that ValidateEndpoint refuses.
#pragma once
#include <string>
#include <vector>

#include "base/context.h"
#include "mcp/auth/token_store.h"
#include "net/url.h"

namespace mcp {

struct AuthServer {
    std::string AuthorizationEndpoint, TokenEndpoint, RegistrationEndpoint;
    std::vector<std::string> Scopes;

    std::string Resource;  // the tool server, as it names itself; may be empty
};
constexpr auto JsonFields(const AuthServer&) {
    return json::Fields{
        json::Field("authorization_endpoint", &AuthServer::AuthorizationEndpoint),
        json::Field("token_endpoint", &AuthServer::TokenEndpoint),
        json::Field("registration_endpoint", &AuthServer::RegistrationEndpoint),
        json::Field("scopes_supported", &AuthServer::Scopes),
    };
}

// Who signs people in for this server, and the scopes to ask for.
base::Result<AuthServer> DiscoverOAuth(base::Context& ctx, const net::Url& server);
// As a client without a secret. Gives our id.
base::Result<std::string> RegisterOAuthClient(base::Context& ctx, const AuthServer& server,
                                              const std::string& redirectURI);
// For a code or a refresh token, as `form` says.
base::Result<OAuthToken> RequestToken(base::Context& ctx, const std::string& tokenURL,
                                      const std::string& clientID, net::Query form);
base::Result<OAuthToken> RefreshOAuthToken(base::Context& ctx, const OAuthToken& old,
                                           const std::string& serverURL);

}  // namespace mcp
