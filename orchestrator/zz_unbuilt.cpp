// Stands in for the endpoints that are still being built, so that the engine can be tried. Each real one takes
// the place of its stand-in as soon as it exists; with the last one this file goes.
#include "internal/wenloconfig/wenloconfig.h"
#include "orchestrator/answer.h"
#include "orchestrator/attempt.h"
#include "orchestrator/model_list.h"
#include "orchestrator/remote_config.h"
#include "orchestrator/request_log.h"
#include "orchestrator/server.h"
#include "sdk/models.h"

#define STAND_IN __attribute__((weak))
#define UNBUILT(name)                                                             \
    STAND_IN void Server::name(net::Request&, net::ResponseWriter& writer) {      \
        answerError(writer, 501, "this part of the engine is still being built"); \
    }

namespace orchestrator {

UNBUILT(ListEndpoint)
UNBUILT(ShowEndpoint)
UNBUILT(SuggestionsEndpoint)
UNBUILT(ServerlessStatusEndpoint)
UNBUILT(WhoamiEndpoint)
UNBUILT(SignoutEndpoint)
UNBUILT(StatusEndpoint)
UNBUILT(WebSearchEndpoint)
UNBUILT(WebFetchEndpoint)
UNBUILT(ComplianceEndpoint)

STAND_IN void Server::recordRequestEvent(net::Request& request, const inferenceAttempt&, const sdk::Metrics&) {
    attemptOf(request)->completed = true;
}
STAND_IN void Server::recordRequestFailure(net::Request&, const inferenceAttempt&, std::string_view) {}
STAND_IN base::Result<> Server::initRequestLogging() { return {}; }
STAND_IN net::Layer Server::withInferenceRequestLogging(std::string) {
    return [](net::Handler next) { return next; };
}
STAND_IN sdk::ServerlessStatusResponse serverlessStatusCache::Get(base::Context&) { return {}; }
STAND_IN sdk::ServerlessStatusResponse serverlessStatusCache::Snapshot() { return {}; }
STAND_IN serverlessStatusCache& modelList() {
    static serverlessStatusCache list;
    return list;
}
STAND_IN wenloconfig::Cache& remoteConfig() {
    static wenloconfig::Cache cache;
    return cache;
}

}  // namespace orchestrator
