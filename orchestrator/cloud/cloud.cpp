#include "orchestrator/cloud/cloud.h"

#include <fmt/format.h>

#include "base/log.h"
#include "base/text.h"
#include "base/time.h"
#include "config/environment.h"
#include "config/services.h"
#include "identity/identity.h"
#include "identity/workspace.h"
#include "internal/freshconn/freshconn.h"
#include "net/url.h"

#ifndef KOVOWENLO_BUILD_MODE
#define KOVOWENLO_BUILD_MODE "release"
#endif

namespace orchestrator {
namespace {

cloudAddress makersCloud() {
    return {.baseURL = fmt::format("https://{}:443", config::CloudHost),
            .host = std::string(config::CloudHost)};
}

cloudAddress cloud = makersCloud();  // written only before the engine serves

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

std::string_view buildMode() {
    constexpr std::string_view mode = KOVOWENLO_BUILD_MODE;
    return mode == "debug" || mode == "test" ? mode : "release";
}

const std::string& cloudProxyBaseURL() { return cloud.baseURL; }

void chooseCloud() {
    constexpr auto variable = "KOVOWENLO_CLOUD_BASE_URL";
    auto chosen = resolveCloudProxyBaseURL(config::Var(variable), buildMode());
    if (!chosen) {
        base::log::Warn("ignoring cloud base URL override", {{"env", variable}, {"error", chosen.error()}});
        cloud = makersCloud();
        return;
    }
    cloud = *std::move(chosen);
    if (cloud.overridden)
        base::log::Info("cloud base URL override enabled",
                        {{"env", variable}, {"url", cloud.baseURL}, {"mode", buildMode()}});
}

base::Result<cloudAddress> resolveCloudProxyBaseURL(std::string_view override, std::string_view buildMode) {
    override = text::Trim(override);
    if (override.empty()) return makersCloud();
    auto url = TRY(net::Url::Parse(override), "invalid URL");
    auto refuse = [](std::string_view why) { return base::Error(fmt::format("invalid URL: {}", why)); };
    if (url.Scheme.empty() || url.Host.empty()) return refuse("scheme and host are required");
    if (!url.User.empty()) return refuse("userinfo is not allowed");
    if (!url.Path.empty() && url.Path != "/") return refuse("path is not allowed");
    if (!url.Query.empty() || !url.Fragment.empty()) return refuse("query and fragment are not allowed");
    auto host = text::Lower(url.HostName());
    if (!isLoopbackHost(host)) {
        if (buildMode == "release")
            return base::Error("non-loopback cloud override is not allowed in release mode");
        if (url.Scheme != "https") return base::Error("non-loopback cloud override must use https");
    }
    return cloudAddress{.baseURL = url.Scheme + "://" + url.Host, .host = std::move(host), .overridden = true};
}

bool isLoopbackHost(std::string_view host) {
    if (text::EqualFold(host, "localhost")) return true;
    auto address = net::IpAddress::Parse(host);
    return address && address->IsLoopback();
}

const net::Client& cloudClient() {
    static const net::Client client{
        .Transport = freshconn::Wrap(freshconn::NewTransport(std::chrono::milliseconds(0))),
        .Redirects = net::Redirects::SameHost,
    };
    return client;
}

base::Result<> signCloudProxyRequest(base::Context& ctx, net::ClientRequest& request) {
    auto url = net::Url::Parse(request.Url);
    if (!url || !text::EqualFold(url->HostName(), cloud.host)) return {};
    if (auto key = config::APIKey(); !key.empty()) {
        request.Headers.Set("Authorization", "Bearer " + key);
        return {};
    }
    auto now = std::to_string(base::Time::Now().UnixSeconds());
    auto challenge = buildCloudSignatureChallenge(request, *std::move(url), now);
    request.Headers.Set("Authorization", TRY(identity::Sign(ctx, challenge)));
    if (auto workspace = identity::CloudWorkspaceID(); !workspace.empty())
        request.Headers.Set("X-Workspace-ID", workspace);
    return {};
}

}  // namespace orchestrator
