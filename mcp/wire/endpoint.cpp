/*
 * Decides which addresses a remote server may have, and keeps requests to them while redirects are
 * followed. DoWithinOrigin builds a check and hands it to DoChecked, which wraps the client's
 * transport so that the check sees an address before anything is sent there. The rest turns a
 * refused response into an error that carries its status, the start of its body and its sign-in
 * challenge, for IsAuthError and ChallengeParameter to take apart later.
 */
#include "mcp/wire/endpoint.h"

#include <fmt/format.h>

#include "base/text.h"

namespace mcp {
namespace {

constexpr int mostRedirects = 4;
constexpr std::size_t longestErrorBody = 8u << 10;
constexpr std::string_view separators[] = {" ", ",", "\t"};

// No name is looked up: where it leads now says nothing of the next time.
bool isLoopbackHost(std::string_view host) {
    const auto address = net::IpAddress::Parse(host);
    return host == "localhost" || (address && address->IsLoopback());
}

// Sees each step of one request's way.
class checkedTransport : public net::Transport {
public:
    checkedTransport(std::shared_ptr<net::Transport> inner, const AddressCheck& check)
        : inner(std::move(inner)), check(check) {}

    base::Result<std::unique_ptr<net::Response>> RoundTrip(base::Context& ctx,
                                                           const net::ClientRequest& request) override {
        // The check runs before the inner transport, so a refused address receives neither headers
        // nor body. The count goes up per round trip: 0 for the original address, 1 for the first
        // redirect.
        TRY(check(request.Url, redirects++));
        return inner->RoundTrip(ctx, request);
    }
    void CloseIdleConnections() override { inner->CloseIdleConnections(); }

private:
    const std::shared_ptr<net::Transport> inner;
    // Only a reference: whoever calls DoChecked must keep the check alive until it returns.
    const AddressCheck& check;
    // Starts at 0 for each request because DoChecked makes a new transport each time; sharing one
    // would add up the redirects of separate requests.
    int redirects = 0;
};

}  // namespace

base::Result<net::Url> ValidateEndpoint(std::string_view address) {
    auto url = TRY(net::Url::Parse(text::Trim(address)),
                   fmt::format("mcp: {} is not a valid URL", text::Quote(address)));
    if (url.Scheme != "https" && url.Scheme != "http")
        return base::Error("mcp: unsupported URL scheme " + text::Quote(url.Scheme));
    if (url.Scheme == "http" && !isLoopbackHost(url.HostName()))
        return base::Error(
            fmt::format("mcp: {} uses plaintext http to a non-loopback host; use https so credentials and tool "
                        "output are not sent in the clear",
                        address));
    return url;
}

bool IsSameOrigin(const net::Url& a, const net::Url& b) {
    return a.Scheme == b.Scheme && text::EqualFold(a.Host, b.Host);
}

base::Result<std::unique_ptr<net::Response>> DoChecked(base::Context& ctx, net::Client client,
                                                       net::ClientRequest request, const AddressCheck& check) {
    auto inner = client.Transport ? client.Transport : net::DefaultTransport();
    // `client` is a copy, so the caller's own keeps its transport and stays unchecked.
    client.Transport = std::make_shared<checkedTransport>(std::move(inner), check);
    return client.Do(ctx, std::move(request));
}

base::Result<std::unique_ptr<net::Response>> DoWithinOrigin(base::Context& ctx, const net::Client& client,
                                                            net::ClientRequest request) {
    const auto first = TRY(net::Url::Parse(request.Url));
    auto check = [&](const std::string& address, int redirects) -> base::Result<> {
        // Counts 0 to 4 pass, which is the first address and four redirects; the fifth is refused.
        if (redirects > mostRedirects) return base::Error("mcp: too many redirects");
        const auto next = TRY(net::Url::Parse(address));
        // Compared with the first address and not the previous one, since the headers were meant
        // for the first.
        if (IsSameOrigin(first, next)) return {};
        return base::Error(fmt::format(
            "mcp: refusing to follow a redirect from {} to {}; headers for the first origin must not "
            "be sent to another",
            first.Host, next.Host));
    };
    return DoChecked(ctx, client, std::move(request), check);
}

std::string BodyStart(base::Context& ctx, net::Response& response, std::size_t limit) {
    const auto body = net::ReadAll(ctx, response, limit).value_or("");  // the status is the news
    return std::string(text::Trim(body));
}

std::string HTTPStatusError::Text() const { return fmt::format("mcp: {} returned {}: {}", URL, Status, Body); }

base::Error StatusFailure(base::Context& ctx, const std::string& url, net::Response& response) {
    return base::Error::Of(HTTPStatusError{url, response.Status, net::StatusLine(response.Status),
                                           BodyStart(ctx, response, longestErrorBody),
                                           std::string(response.Headers.Get("WWW-Authenticate"))});
}

bool IsAuthError(const base::Error& error) {
    // Also finds the status under text that Wrap has put around the error.
    const auto* status = error.As<HTTPStatusError>();
    return status && (status->StatusCode == 401 || status->StatusCode == 403);
}

// Searches for name=" and accepts a hit only at the start or after a separator. With
// `error_scope="x", scope="a b"` and the name "scope", the first hit follows "_" and is passed
// over together with its value; the second follows a space and gives "a b".
std::string ChallengeParameter(std::string_view challenge, std::string_view name) {
    // "scope" must not be found in "…_scope".
    for (auto rest = challenge; const auto found = text::Cut(rest, fmt::format("{}=\"", name));) {
        const auto value = text::Cut(found->second, "\"");
        // A value without its closing quote counts as absent.
        if (!value) break;
        if (found->first.empty() || text::IsOneOf(found->first.substr(found->first.size() - 1), separators))
            return std::string(text::Trim(value->first));
        rest = value->second;
    }
    return "";
}

}  // namespace mcp
