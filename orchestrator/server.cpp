#include "orchestrator/server.h"

#include <fmt/format.h>

#include "config/version.h"
#include "orchestrator/cloud/answer.h"
#include "orchestrator/cloud/remote_config.h"
#include "orchestrator/gateway.h"
#include "orchestrator/live_stats.h"
#include "orchestrator/profiling.h"
#include "orchestrator/request_log.h"
#include "telemetry/telemetry_reporter.h"

namespace orchestrator {

Server::Server(std::string addr) : addr(std::move(addr)) {}
Server::~Server() = default;

net::Handler Server::handler() { return privateGateway(gatewayToken)(withProfiling(BuildRouter())); }

net::Router Server::BuildRouter() {
    auto to = [this](void (Server::*endpoint)(net::Request&, net::ResponseWriter&)) -> net::Handler {
        return [this, endpoint](auto& request, auto& writer) { (this->*endpoint)(request, writer); };
    };
    auto running = [](net::Request&, net::ResponseWriter& writer) {
        writer.Headers().Set("Content-Type", "text/plain; charset=utf-8");
        writer.Write("Kovo Wenlo is running");
    };
    auto version = [](net::Request&, net::ResponseWriter& writer) {
        answerJson(writer, 200, json::Value{{"version", config::Version()}});
    };

    net::Router router;
    router.Use(accessLog());
    router.Use(allowedHostsMiddleware(addr));
    router.Use(apiUsageMiddleware(*this));
    router.Use(inferenceOutcomeMiddleware(*this));

    for (auto method : {"HEAD", "GET"}) {
        router.Handle(method, "/", running);
        router.Handle(method, "/api/version", version);
        router.Handle(method, "/api/tags", to(&Server::ListEndpoint));
    }
    router.Handle("GET", "/api/status", to(&Server::StatusEndpoint));
    router.Handle("GET", "/api/compliance", to(&Server::ComplianceEndpoint));
    router.Handle("GET", "/api/stats", to(&Server::StatsEndpoint));
    router.Handle("POST", "/api/me", to(&Server::WhoamiEndpoint));
    router.Handle("POST", "/api/signout", to(&Server::SignoutEndpoint));
    router.Handle("POST", "/api/show", to(&Server::ShowEndpoint));
    router.Handle("GET", "/api/experimental/model-recommendations", to(&Server::SuggestionsEndpoint));
    router.Handle("GET", "/api/experimental/serverless-status", to(&Server::ServerlessStatusEndpoint));
    router.Handle("POST", "/api/experimental/web_search", to(&Server::WebSearchEndpoint));
    router.Handle("POST", "/api/experimental/web_fetch", to(&Server::WebFetchEndpoint));

    auto inference = [&](const std::string& path, net::Handler endpoint) {
        std::vector<net::Layer> layers{updateRequiredMiddleware(remoteConfig())};
        if (requestLogger) layers.push_back(withInferenceRequestLogging(path));
        router.Handle("POST", path, net::Wrap(std::move(endpoint), std::move(layers)));
    };
    inference("/api/generate", to(&Server::CompletionEndpoint));
    inference("/api/chat", to(&Server::ChatEndpoint));

    router.NotFound([](net::Request&, net::ResponseWriter& writer) { writePrivateGatewayError(writer, 404); });
    return router;
}

}  // namespace orchestrator
