// The engine's routes, and what they share.
#pragma once
#include <atomic>
#include <chrono>
#include <memory>
#include <string>
#include <string_view>

#include "internal/wenloconfig/wenloconfig.h"
#include "net/server/router.h"
#include "orchestrator/cloud/model_list.h"
#include "orchestrator/live_stats.h"
#include "orchestrator/relay/attempt.h"
#include "orchestrator/relay/model_habits.h"
#include "orchestrator/request_log.h"
#include "telemetry/reporter.h"

namespace orchestrator {

struct serverOptions {
    std::string Address;       // what the engine listens on, "127.0.0.1:11434"
    std::string GatewayToken;  // empty: no secret is asked for
    cloudAccess Cloud;
    std::unique_ptr<inferenceRequestLogger> RequestLogger;  // none unless asked for
};

// One per engine process, used by many threads.
class Server {
public:
    explicit Server(serverOptions options);

    // Everything between a request's arrival and its endpoint: the private gateway is the outermost.
    net::Handler Handler();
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
    void RecordRequestEvent(net::Request& request, const inferenceAttempt& attempt,
                            const sdk::Metrics& metrics);
    void RecordRequestFailure(net::Request& request, const inferenceAttempt& attempt,
                              std::string_view errorKind);

private:
    base::Result<std::string> modelName(std::string_view reference);  // as the cloud knows it

    const serverOptions options;
    const cloudAccess& cloud = options.Cloud;

    // Each with a lock of its own.
    wenloconfig::Cache remoteConfig;
    modelHabits habits;
    // Until then the cloud is not asked: it has no web search.
    std::atomic<std::chrono::steady_clock::time_point> cloudSearchPausedUntil{
        std::chrono::steady_clock::time_point::min()};

public:
    // Last, since they use the fields above. Serve runs their background work.
    serverlessStatusCache Models{cloud, remoteConfig};
    const std::unique_ptr<telemetry::UsageStore> Usage = telemetry::NewUsageStore();
    liveStats LiveStats{*Usage};
    telemetry::Reporter UsageReporter{*Usage};
};

}  // namespace orchestrator
