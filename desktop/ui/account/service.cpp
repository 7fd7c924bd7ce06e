/*
 * Sends signed requests to the account service and turns its answers into values or errors. Send
 * does the whole exchange: it builds the signed request, calls, and reads the body within a limit.
 * A status such as 404 or 500 is still a successful Send, and callers choose what to do with it
 * through SignedOut and Unexpected. ProxySignedIn adds to this the common case of handing the
 * service's object to the page.
 */
#include "desktop/ui/account/service.h"

#include <fmt/format.h>

#include "config/environment.h"
#include "config/services.h"
#include "config/version.h"
#include "identity/identity.h"
#include "identity/workspace.h"
#include "internal/freshconn/freshconn.h"

namespace ui {
namespace {

constexpr std::chrono::seconds patience{10};
// 8 times 2^20, or 8,388,608 bytes.
constexpr std::size_t maxAnswer = 8u << 20;

base::Result<net::ClientRequest> signedRequest(base::Context& ctx, const std::string& host,
                                               const AccountRequest& asked) {
    // The path must bring no query of its own, since the time is added after a "?". For a GET of
    // /api/wenlo/billing the signed text is "GET,/api/wenlo/billing?ts=" and the Unix seconds. The
    // remaining parameters follow in the URL after "&", outside the signature.
    const auto stamped = fmt::format("{}?ts={}", asked.Path, base::Time::Now().UnixSeconds());
    const auto signature = TRY(identity::Sign(ctx, asked.Method + ',' + stamped), "failed to sign request");
    const auto query = asked.Query.Text();
    net::ClientRequest request{.Method = asked.Method,
                               .Url = host + stamped + (query.empty() ? "" : '&' + query),
                               .Headers = {{"Authorization", signature}, {"User-Agent", UserAgent()}},
                               .Body = asked.Body};
    if (!asked.Body.empty()) request.Headers.Set("Content-Type", "application/json");
    if (const auto workspace = identity::CloudWorkspaceID(); !workspace.empty() && asked.NamesWorkspace)
        request.Headers.Set("X-Workspace-ID", workspace);
    return request;
}

}  // namespace

base::Error AccountAnswer::Unexpected() const {
    return base::Error(fmt::format("{} returned {}", Asked, net::StatusLine(Status)));
}

AccountService::AccountService()
    : host(config::AccountHost()),
      http{freshconn::Wrap(freshconn::NewTransport(patience)), patience, net::Redirects::SameHost} {}

base::Result<AccountAnswer> AccountService::Send(base::Context& ctx, const AccountRequest& request) const {
    // Messages name the service's domain and not the host in use, so they read the same when
    // another host is configured.
    const auto asked = std::string(config::ServiceDomain) + request.Path;
    // Comes before signing, so a setup without an account needs no key. Callers see SignedOut()
    // and take their usual path.
    if (config::NoAccount()) return AccountAnswer{401, json::Write(ErrorResponse{"unauthorized"}), asked};

    const auto calling = "failed to call " + asked;
    auto sent = TRY(signedRequest(ctx, host, request), calling);
    const auto answer = TRY(http.Do(ctx, std::move(sent)), calling);
    bool whole = false;
    auto body = TRY(net::ReadAll(ctx, *answer, maxAnswer, &whole), "reading " + asked);
    // A body cut off at the limit is refused here, as a caller might otherwise parse or show part
    // of an answer.
    if (!whole) return base::Error("the answer is larger than 8 MiB").Wrap("reading " + asked);
    return AccountAnswer{answer->Status, std::move(body), asked};
}

base::Result<> AccountService::ProxySignedIn(Call& call, std::string path, net::Query query) const {
    const auto answer = TRY(Send(call.Ctx, {.Path = std::move(path), .Query = std::move(query)}));
    if (answer.SignedOut()) return call.Answer(SignedOutResponse{});
    if (answer.Status != 200) return answer.Unexpected();
    using members = std::map<std::string, json::Raw>;
    // Reading into a map demands a JSON object; an array fails here. The values stay raw, so
    // fields unknown to this code pass through, though the map puts the keys in order.
    auto object = TRY(json::Read<members>(answer.Body), "failed to parse " + answer.Asked);
    // Replaces a "signed_in" that the service may have sent itself.
    object["signed_in"] = {"true"};
    return call.Answer(object);
}

net::Query ForwardedQuery(const Call& call, std::initializer_list<std::string_view> keys) {
    net::Query query;
    for (const auto key : keys)
        if (const auto value = call.TrimmedQuery(key); !value.empty()) query.Set(key, value);
    return query;
}

std::string UserAgent() {
    return fmt::format("kovowenlo/v{0} ({1} {2}) app/v{0} {3}", config::Version(), config::RunningProcessor,
                       config::RunningSystem, config::Runtime);
}

}  // namespace ui
