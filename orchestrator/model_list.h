// The engine's one copy of the cloud's model list, kept through short outages.
#pragma once
#include "base/context.h"

namespace sdk {
struct ServerlessStatusResponse;
}

namespace orchestrator {

// Safe to use from several threads; who comes during a fetch waits for it.
class serverlessStatusCache {
public:
    sdk::ServerlessStatusResponse Get(base::Context& ctx);  // fetches first when the list is too old
    sdk::ServerlessStatusResponse Snapshot();               // never fetches
};
serverlessStatusCache& modelList();

}  // namespace orchestrator
