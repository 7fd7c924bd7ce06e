// The rules for remote servers' addresses, and requests that keep to them.
#pragma once
#include <functional>
#include <memory>
#include <string>
#include <string_view>

#include "net/client.h"

namespace mcp {

// https, or http to this machine. White space around it does not count.
base::Result<net::Url> ValidateEndpoint(std::string_view address);
bool IsSameOrigin(const net::Url& a, const net::Url& b);

// Like client.Do, but `check` may refuse each address that the request is about to go to. The first has 0
// redirects.
using AddressCheck = std::function<base::Result<>(const std::string& address, int redirects)>;
base::Result<std::unique_ptr<net::Response>> DoChecked(base::Context& ctx, net::Client client,
                                                       net::ClientRequest request, const AddressCheck& check);
// For requests with a server's headers: few redirects, and none to another origin.
base::Result<std::unique_ptr<net::Response>> DoWithinOrigin(base::Context& ctx, const net::Client& client,
                                                            net::ClientRequest request);

// Its first `limit` bytes, trimmed; for an error's text.
std::string BodyStart(base::Context& ctx, net::Response& response, std::size_t limit);

// Found in a failure with Error::As<HTTPStatusError>().
struct HTTPStatusError {
    std::string URL;
    int StatusCode = 0;
    std::string Status;
    std::string Body;
    std::string Challenge;  // its WWW-Authenticate: what a sign-in has to bring

    std::string Text() const;
};
base::Error StatusFailure(base::Context& ctx, const std::string& url, net::Response& response);
bool IsAuthError(const base::Error& error);  // the server wants a sign-in
// A quoted parameter of a WWW-Authenticate header, such as "scope"; empty: there is none.
std::string ChallengeParameter(std::string_view challenge, std::string_view name);

}  // namespace mcp
