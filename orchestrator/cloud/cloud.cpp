#include "orchestrator/cloud/cloud.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/log.h"
#include "base/text.h"
#include "base/time.h"
#include "config/environment.h"
#include "config/services.h"
#include "identity/identity.h"
#include "identity/workspace.h"
#include "internal/freshconn/freshconn.h"
#include "net/conventions.h"
#include "net/url.h"

#ifndef KOVOWENLO_BUILD_MODE
#define KOVOWENLO_BUILD_MODE "release"
#endif

namespace orchestrator {
namespace {

cloudAccess makersCloud() {
    const auto base = fmt::format("https://{}:443", config::CloudHost);
    return {.baseURL = base, .apiURL = base + "/v1", .host = std::string(config::CloudHost)};
}

constexpr std::string_view chats = "/chat/completions";

// Providers name their address with its version or without: "/openai/v1/" and "/api/paas/v4", but "/api".
std::string withVersion(std::string_view path) {
    if (path.ends_with(chats)) path.remove_suffix(chats.size());  // the whole address, as it stands in examples
    for (const auto segment : text::Split(path, "/"))
        if (segment.starts_with('v') && text::IsDigits(segment.substr(1, 1))) return std::string(path);
    return std::string(path) + "/v1";
}

// Its portal shows addresses with a version of their own, which takes a query.
bool isAzure(std::string_view host) {
    constexpr std::string_view hosts[] = {".openai.azure.com", ".cognitiveservices.azure.com",
                                          ".services.ai.azure.com"};
    return std::ranges::any_of(hosts, [&](auto end) { return text::Lower(host).ends_with(end); });
}

// Sets the time stamp into the request's query and gives the text to sign: the request line as it is sent.
std::string buildCloudSignatureChallenge(net::ClientRequest& request, net::Url url, std::string_view time) {
    if (url.Path.empty()) url.Path = "/";
    auto query = net::Query::Parse(url.Query);
    query.Set("ts", time);
    url.Query = query.Text();
    request.Url = url.Text();
    return fmt::format("{},{}?{}", request.Method, url.Path, url.Query);
}

}  // namespace

// The few hosted models that hold less refuse a longer prompt, in words that the agent understands. A server on
// this computer may cut it in silence.
std::int64_t cloudAccess::usualContext() const { return own && !net::IsLoopbackHost(host) ? 128'000 : 0; }

sdk::ServerlessModel cloudAccess::Unlisted(const std::string& model) const {
    return {.Name = model, .ContextLength = usualContext(), .Capabilities = {"completion", "vision", "tools"}};
}

std::string_view buildMode() {
    constexpr std::string_view mode = KOVOWENLO_BUILD_MODE;
    return mode == "debug" || mode == "test" ? mode : "release";
}

cloudAccess chooseCloud() {
    constexpr auto variable = "KOVOWENLO_CLOUD_BASE_URL";
    const auto chosen = resolveCloudProxyBaseURL(config::CloudBaseURL(), buildMode());
    const bool own = config::OwnCloud() || !config::APIKey().empty();
    if (!chosen)
        base::log::Warn(own ? "no cloud can be used" : "ignoring cloud base URL override",
                        {{"env", variable}, {"error", chosen.error()}});
    auto cloud = chosen.value_or(makersCloud());
    if (!chosen && own) cloud = {.Fault = fmt::format("{}: {}", variable, chosen.error().Text())};
    if (cloud.overridden)
        base::log::Info("cloud base URL override enabled",
                        {{"env", variable}, {"url", cloud.apiURL}, {"mode", buildMode()}});
    cloud.own = config::OwnCloud();
    cloud.client = {.Transport = freshconn::Wrap(freshconn::NewTransport(std::chrono::milliseconds(0))),
                    .Redirects = net::Redirects::SameHost};
    return cloud;
}

base::Result<cloudAccess> resolveCloudProxyBaseURL(std::string_view override, std::string_view buildMode) {
    override = text::Trim(override);
    if (override.empty()) return makersCloud();
    auto url = TRY(net::Url::Parse(override), "invalid URL");
    auto refuse = [](std::string_view why) { return base::Error(fmt::format("invalid URL: {}", why)); };
    if (url.Scheme.empty() || url.Host.empty()) return refuse("scheme and host are required");
    if (isAzure(url.HostName()) && !url.Path.contains("/v1"))
        return base::Error(
            fmt::format("Azure's address is https://{}/openai/v1, and the model's name there is that "
                        "of your deployment",
                        url.HostName()));
    if (!url.User.empty()) return refuse("userinfo is not allowed");
    if (!url.Query.empty() || !url.Fragment.empty()) return refuse("query and fragment are not allowed");
    auto host = text::Lower(url.HostName());
    if (!net::IsLoopbackHost(host)) {
        if (buildMode == "release")
            return base::Error("non-loopback cloud override is not allowed in release mode");
        if (url.Scheme != "https") return base::Error("non-loopback cloud override must use https");
    }
    const auto base = url.Scheme + "://" + url.Host;
    std::string_view path = url.Path;
    while (path.ends_with('/')) path.remove_suffix(1);
    cloudAccess cloud{
        .baseURL = base, .apiURL = base + withVersion(path), .host = std::move(host), .overridden = true};
    const auto given = base + std::string(path);
    if (path.ends_with(chats) && given != cloud.apiURL + std::string(chats)) cloud.chatsURL = given;
    return cloud;
}

base::Result<> signCloudProxyRequest(base::Context& ctx, const cloudAccess& cloud,
                                     net::ClientRequest& request) {
    auto url = net::Url::Parse(request.Url);
    if (!url || !text::EqualFold(url->HostName(), cloud.host)) return {};
    if (auto key = config::APIKey(); !key.empty()) {
        request.Headers.Set("Authorization", "Bearer " + key);
        return {};
    }
    if (cloud.own) return {};  // a stranger has no use for this device's signature
    auto now = std::to_string(base::Time::Now().UnixSeconds());
    auto challenge = buildCloudSignatureChallenge(request, *std::move(url), now);
    request.Headers.Set("Authorization", TRY(identity::Sign(ctx, challenge)));
    if (auto workspace = identity::CloudWorkspaceID(); !workspace.empty())
        request.Headers.Set("X-Workspace-ID", workspace);
    return {};
}

}  // namespace orchestrator
