// The engine: the HTTP service that every model call passes through. Begin with Serve.
#pragma once
#include <memory>
#include <string>
#include <string_view>

#include "net/router.h"
#include "net/server.h"

namespace sdk {
struct Metrics;
}

namespace orchestrator {

class inferenceRequestLogger;  // request_log.h
class liveStats;               // live_stats.h
class telemetryReporter;       // telemetry_reporter.h
struct inferenceAttempt;       // attempt.h

// Answers on `listener` until an interrupt or terminate signal; that is the good end. What the process logs
// goes to standard error from here on.
base::Result<> Serve(net::Listener listener);

// One per engine process. Written while it starts; from then on many threads read it.
class Server {
public:
    explicit Server(std::string addr);
    ~Server();

    // Everything between a request's arrival and its endpoint: the private gateway is the outermost.
    net::Handler handler();
    net::Router BuildRouter();

    void ChatEndpoint(net::Request& request, net::ResponseWriter& writer);
    void CompletionEndpoint(net::Request& request, net::ResponseWriter& writer);

    void ListEndpoint(net::Request& request, net::ResponseWriter& writer);
    void ShowEndpoint(net::Request& request, net::ResponseWriter& writer);
    void SuggestionsEndpoint(net::Request& request, net::ResponseWriter& writer);
    void ServerlessStatusEndpoint(net::Request& request, net::ResponseWriter& writer);

    void WhoamiEndpoint(net::Request& request, net::ResponseWriter& writer);
    void SignoutEndpoint(net::Request& request, net::ResponseWriter& writer);
    void StatusEndpoint(net::Request& request, net::ResponseWriter& writer);

    void WebSearchEndpoint(net::Request& request, net::ResponseWriter& writer);
    void WebFetchEndpoint(net::Request& request, net::ResponseWriter& writer);
    void StatsEndpoint(net::Request& request, net::ResponseWriter& writer);
    void ComplianceEndpoint(net::Request& request, net::ResponseWriter& writer);

    // A finished inference request becomes a request event, and its attempt is completed.
    void recordRequestEvent(net::Request& request, const inferenceAttempt& attempt,
                            const sdk::Metrics& metrics);
    void recordRequestFailure(net::Request& request, const inferenceAttempt& attempt,
                              std::string_view errorKind);

    // When the debug setting asks for it, makes `requestLogger`.
    base::Result<> initRequestLogging();
    net::Layer withInferenceRequestLogging(std::string route);

    std::string addr;                                       // what the engine listens on, "127.0.0.1:11434"
    std::string gatewayToken;                               // empty: no secret is asked for
    std::unique_ptr<inferenceRequestLogger> requestLogger;  // none unless asked for
    std::unique_ptr<orchestrator::liveStats> liveStats;
    std::unique_ptr<telemetryReporter> usageReporter;  // none until just before the engine serves
};

}  // namespace orchestrator
