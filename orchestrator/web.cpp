// The endpoints through which the agent searches and fetches the web.
#include "sdk/web.h"
#include "base/log.h"
#include "base/text.h"
#include "config/environment.h"
#include "config/version.h"
#include "internal/cloudgate/cloudgate.h"
#include "internal/websearch/websearch.h"
#include "orchestrator/cloud/answer.h"
#include "orchestrator/cloud/cloud.h"
#include "orchestrator/cloud/proxy.h"
#include "orchestrator/server.h"

namespace orchestrator {
namespace {

using namespace std::chrono_literals;
using clock = std::chrono::steady_clock;

// How long searches stay local after the cloud answered 404, before it is asked again.
constexpr auto cloudSearchPause = 10min;
// 8 MiB, or 8388608 bytes, as an answer is held in memory whole before it is handed on.
constexpr std::size_t largestAnswer = 8u << 20;

// A kind of its own lets searchInCloud tell a failed signature, which the caller must hear of,
// from a cloud out of reach, which a local search can make up for.
inline constexpr base::ErrorKind cloudSigningError{"cloud request signing failed"};

// A body to hand on, without the caller's own credentials. False: it was refused, and the endpoint is done.
bool takeBody(net::Request& request, net::ResponseWriter& writer) {
    // The caller's headers are copied to the cloud request later, so this one has to go before
    // that.
    request.Headers.Remove("Authorization");
    if (!text::Trim(request.Body).empty()) return true;
    answerError(writer, 400, "missing request body");
    return false;
}

// The order matters: the caller's headers come first, so that the content type and version set
// here replace theirs, and signing comes last, when address, headers and body are complete.
base::Result<std::unique_ptr<net::Response>> cloudWebSearch(const cloudAccess& cloud, net::Request& request) {
    net::ClientRequest toCloud{.Method = "POST", .Url = cloud.baseURL + "/api/web_search"};
    copyProxyRequestHeaders(toCloud.Headers, request.Headers);
    toCloud.Headers.Set("Content-Type", "application/json");
    if (!config::Version().empty()) toCloud.Headers.Set("X-KovoWenlo-Client-Version", config::Version());
    toCloud.Body = request.Body;
    // The cause goes to the log only; the caller of this function gets just the kind.
    if (auto sign = signCloudProxyRequest(request.Ctx, cloud, toCloud); !sign) {
        base::log::Warn("cloud web search signing failed", {{"error", sign.error()}});
        return cloudSigningError;
    }
    return net::Client{.Redirects = net::Redirects::SameHost}.Do(request.Ctx, std::move(toCloud));
}

// Hands the cloud's answer on as it is.
void relay(net::Request& request, net::ResponseWriter& writer, net::Response& response) {
    // Read to the end before anything is written, so that a failure halfway can still become a
    // 502.
    auto body = net::ReadAll(request.Ctx, response, largestAnswer);
    if (!body) return answerError(writer, 502, body.error().Text());
    copyProxyResponseHeaders(writer.Headers(), response.Headers);
    writer.Status(response.Status);
    writer.Write(*body);
}

// True when the cloud has answered the request; else the search is up to us.
bool searchInCloud(const cloudAccess& cloud, std::atomic<clock::time_point>& pausedUntil, net::Request& request,
                   net::ResponseWriter& writer) {
    // The pause starts at the earliest time there is, so the first search does ask the cloud.
    // After a 404 at 12:00, searches skip it until 12:10.
    if (config::NoAccount() || clock::now() < pausedUntil.load()) return false;
    auto response = cloudWebSearch(cloud, request);
    // Must come before the general failure below, which would turn a signing error into a silent
    // local search.
    if (!response && response.error().Is(cloudSigningError)) {
        writeCloudUnauthorized(writer);
        return true;
    }
    if (!response) {
        base::log::Debug("cloud web search unreachable; searching locally", {{"error", response.error()}});
        return false;
    }
    // Only 404 means that there is no such endpoint. Other statuses, a 500 included, are the
    // cloud's answer and are relayed.
    if ((*response)->Status == 404) {
        pausedUntil = clock::now() + cloudSearchPause;
        base::log::Debug("platform has no web search endpoint; searching locally");
        return false;
    }
    relay(request, writer, **response);
    return true;
}

}  // namespace

// Checks the request, then tries the cloud, then searches from here. The cloud receives the body
// as it came, while the local search uses only the query and the result limit read from it.
void Server::WebSearchEndpoint(net::Request& request, net::ResponseWriter& writer) {
    if (!takeBody(request, writer)) return;
    auto search = json::Read<sdk::WebSearchRequest>(request.Body);
    if (!search || text::Trim(search->Query).empty()) return answerError(writer, 400, "query is required");
    // Stands before both ways of searching, so switching the cloud off stops the local search too.
    if (cloudgate::Status().Blocked)
        return answerError(writer, 403, "Kovo Wenlo cloud is disabled: web search is unavailable");
    if (searchInCloud(cloud, cloudSearchPausedUntil, request, writer)) return;

    auto results = websearch::Search(request.Ctx, search->Query, search->MaxResults);
    if (!results) {
        base::log::Warn("local web search failed", {{"error", results.error()}});
        return answerError(writer, 502, "web search failed: " + results.error().Text());
    }
    sdk::WebSearchResponse answer;
    for (auto& result : *results)
        answer.Results.push_back({.Title = std::move(result.Title),
                                  .URL = std::move(result.URL),
                                  .Content = std::move(result.Content)});
    answerJson(writer, 200, answer);
}

// Unlike a search, a fetch has no local substitute here: it goes to the cloud or is refused.
void Server::WebFetchEndpoint(net::Request& request, net::ResponseWriter& writer) {
    if (!takeBody(request, writer)) return;
    // On this status the agent fetches the page by itself, which it must not while the cloud is switched off.
    if (config::NoAccount() && !cloudgate::Status().Blocked)
        return answerError(writer, 404, "this cloud does not fetch pages");
    // Also reached without an account when the cloud is switched off; the refusal then ends with
    // the text given here.
    proxyCloudRequestWithPath(cloud, request, writer, request.Body, "/api/web_fetch",
                              "web fetch is unavailable");
}

}  // namespace orchestrator
