// One inference request in flight, from its endpoint to the recorders that tell how it ended.
#pragma once
#include <functional>
#include <memory>
#include <string>

#include "base/time.h"
#include "net/server/server.h"

namespace sdk {
struct Metrics;
}

namespace orchestrator {

struct inferenceAttempt {
    std::string model;  // the cloud's name for it
    std::string source = "cloud";
    bool streaming = true;
    base::Time started;
    bool completed = false;  // one that is not, when its request ends, has failed
};

// The request's attempt travels in its Context. Null for a request that is no inference.
inline void setAttempt(net::Request& request, inferenceAttempt attempt) {
    request.Ctx.Set(std::make_shared<inferenceAttempt>(std::move(attempt)));
}
inline std::shared_ptr<inferenceAttempt> attemptOf(const net::Request& request) {
    auto found = request.Ctx.Get<std::shared_ptr<inferenceAttempt>>();
    return found ? *found : nullptr;
}

// Called at most once, after a whole answer has gone out, with the answer's token counts.
using onMetrics = std::function<void(const sdk::Metrics&)>;

}  // namespace orchestrator
