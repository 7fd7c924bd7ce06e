#include "mcp/auth/sign_in.h"

#include <algorithm>

#include "base/random.h"
#include "base/text.h"
#include "mcp/auth/callback.h"
#include "mcp/auth/oauth.h"

namespace mcp {
namespace {

constexpr std::chrono::minutes timeToSignIn{5};

std::string urlText(std::string_view bytes) { return base::ToBase64(bytes, base::Base64::Url); }

struct attempt {
    std::string ServerURL;
    std::string State = urlText(base::RandomBytes(16));     // tells this attempt's answer from a forged one
    std::string Verifier = urlText(base::RandomBytes(32));  // makes the code useless to whoever overhears it
    std::string RedirectURI;
    std::string ClientID;
};

std::vector<std::string> joined(const std::vector<std::string>& scopes, const std::string& more) {
    std::vector<std::string> all;
    for (const auto& list : {text::Join(scopes, " "), more})
        for (const auto scope : text::Words(list))
            if (std::ranges::count(all, scope) == 0) all.emplace_back(scope);
    return all;
}

base::Result<std::string> pageAddress(const AuthServer& server, const attempt& ours) {
    auto url = TRY(net::Url::Parse(server.AuthorizationEndpoint));
    auto query = net::Query::Parse(url.Query);
    query.Set("response_type", "code");
    query.Set("client_id", ours.ClientID);
    query.Set("redirect_uri", ours.RedirectURI);
    query.Set("state", ours.State);
    query.Set("code_challenge", urlText(base::Sha256(ours.Verifier)));
    query.Set("code_challenge_method", "S256");
    query.Set("resource", server.Resource);
    if (!server.Scopes.empty()) query.Set("scope", text::Join(server.Scopes, " "));
    url.Query = query.Text();
    return url.Text();
}

base::Result<std::string> awaitCode(base::Context& ctx, Callback& callback) {
    base::Context limited(ctx, timeToSignIn);
    auto code = callback.Wait(limited);
    if (code || ctx.Cancelled() || !limited.Cancelled()) return code;
    return base::Error("authorization timed out; run it again when ready");
}

base::Result<OAuthToken> exchangeCode(base::Context& ctx, const AuthServer& server, const attempt& ours,
                                      const std::string& code) {
    net::Query form;
    form.Set("grant_type", "authorization_code");
    form.Set("code", code);
    form.Set("redirect_uri", ours.RedirectURI);
    form.Set("code_verifier", ours.Verifier);
    form.Set("resource", server.Resource);
    return RequestToken(ctx, server.TokenEndpoint, ours.ClientID, std::move(form));
}

}  // namespace

base::Result<> Authorize(base::Context& ctx, Tokens& tokens, std::string_view serverURL, const OpenPage& open) {
    attempt ours{.ServerURL = std::string(text::Trim(serverURL))};
    const auto url = TRY(net::Url::Parse(ours.ServerURL), "invalid server url");
    auto server = TRY(DiscoverOAuth(ctx, url));
    if (server.Resource.empty()) server.Resource = ours.ServerURL;
    server.Scopes = joined(server.Scopes, tokens.ScopesDemanded(ours.ServerURL));
    const auto callback = TRY(Callback::Listen(ours.State, url.Host));
    ours.RedirectURI = callback->Address();
    ours.ClientID = TRY(RegisterOAuthClient(ctx, server, ours.RedirectURI));

    if (!open) return base::Error("no way to open a browser for the authorization page");
    const auto page = TRY(pageAddress(server, ours));
    TRY(open(page), "could not open the authorization page");
    const auto code = TRY(awaitCode(ctx, *callback));
    const auto token = TRY(exchangeCode(ctx, server, ours, code));
    return tokens.Save(ctx, ours.ServerURL, token);
}

}  // namespace mcp
