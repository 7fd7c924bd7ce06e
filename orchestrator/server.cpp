/*
 * Puts together the chain a request passes: the gateway's secret check, then profiling, then the
 * router with its shared layers, and last the endpoint, a method of Server. The router is built
 * anew on each call, but its handlers point back to the one Server and share its state. That
 * Server must therefore outlive whatever serves them.
 */
#include "orchestrator/server.h"

#include "config/version.h"
#include "orchestrator/cloud/answer.h"
#include "orchestrator/cloud/model_ref.h"
#include "orchestrator/gateway.h"
#include "orchestrator/profiling.h"

namespace orchestrator {

// The options must be in place first: `cloud` refers into them, and Models is built from `cloud`
// by its initialiser in the class.
Server::Server(serverOptions options) : options(std::move(options)) {}

// The gateway wraps profiling as well, so with a token set the profiles are behind the secret too.
net::Handler Server::Handler() { return privateGateway(options.GatewayToken)(withProfiling(BuildRouter())); }

// For an own cloud the model list takes part in finding the name; otherwise the reference alone
// decides it.
base::Result<std::string> Server::modelName(std::string_view reference) {
    return cloud.own ? ownCloudModelName(Models, reference) : cloudModelName(reference);
}

net::Router Server::BuildRouter() {
    // Binds a member function to this Server, so that an endpoint can stand where the router wants
    // a plain handler.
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
    router.Use(allowedHostsMiddleware(options.Address));
    router.Use(apiUsageMiddleware(UsageReporter));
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

    // Only the two inference routes get these layers. The logging layer is added only if there is
    // a logger, and it receives the path, which names the copies: "/api/chat" gives
    // "_api_chat_body.json".
    auto inference = [&](const std::string& path, net::Handler endpoint) {
        std::vector<net::Layer> layers{updateRequiredMiddleware(remoteConfig)};
        if (options.RequestLogger) layers.push_back(withInferenceRequestLogging(*options.RequestLogger, path));
        router.Handle("POST", path, net::Wrap(std::move(endpoint), std::move(layers)));
    };
    inference("/api/generate", to(&Server::CompletionEndpoint));
    inference("/api/chat", to(&Server::ChatEndpoint));

    router.NotFound([](net::Request&, net::ResponseWriter& writer) { writePrivateGatewayError(writer, 404); });
    return router;
}

}  // namespace orchestrator
