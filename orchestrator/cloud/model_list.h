// The engine's one copy of the cloud's model list, kept through short outages.
#pragma once
#include <chrono>
#include <functional>
#include <mutex>
#include <optional>
#include <string_view>

#include "base/context.h"
#include "orchestrator/cloud/cloud.h"
#include "sdk/models.h"

namespace wenloconfig {
class Cache;
}

namespace orchestrator {

// Safe to use from several threads; who comes during a fetch waits for it.
class serverlessStatusCache {
public:
    struct Clock {
        std::function<base::Time()> Now = base::Time::Now;
        std::function<base::Result<>(base::Context&, std::chrono::nanoseconds)> Sleep =
            [](base::Context& ctx, std::chrono::nanoseconds time) { return ctx.Sleep(time); };
    };
    // Both must outlive it.
    serverlessStatusCache(const cloudAccess& cloud, wenloconfig::Cache& remoteConfig)
        : serverlessStatusCache(cloud, remoteConfig, Clock()) {}
    serverlessStatusCache(const cloudAccess& cloud, wenloconfig::Cache& remoteConfig, Clock time)
        : cloud(cloud), remoteConfig(remoteConfig), time(std::move(time)) {}

    // Both fetch first when the list is too old; a fresh one is at most a second old.
    sdk::ServerlessStatusResponse Get(base::Context& ctx) { return get(ctx, false); }
    sdk::ServerlessStatusResponse GetFresh(base::Context& ctx) { return get(ctx, true); }

    // These never fetch, nor wait for a fetch.
    sdk::ServerlessStatusResponse Snapshot();
    bool Lists(std::string_view model);  // under exactly this name
    // Whether a chat with a model that is not listed may work: a person's own cloud need not have a list. No
    // chat works where the key is refused or nobody answers.
    bool MayHaveUnlisted();

private:
    sdk::ServerlessStatusResponse get(base::Context& ctx, bool force);
    base::Result<sdk::ServerlessStatusResponse> probe(base::Context& ctx);
    sdk::ServerlessStatusResponse judge(base::Result<sdk::ServerlessStatusResponse> fetched);

    const cloudAccess& cloud;
    wenloconfig::Cache& remoteConfig;
    const Clock time;

    // Guarded by fetching, which is held for a whole fetch: up to 25 seconds.
    std::timed_mutex fetching;
    std::optional<base::Time> checkedAt;
    std::optional<base::Time> failingSince;  // the start of the present run of failures
    std::optional<sdk::ServerlessStatusResponse> lastGood;

    // Written with both locks held: either is enough to read it.
    std::mutex mutex;
    sdk::ServerlessStatusResponse status;
    bool shutOut = false;  // at the last look the key was refused, or nobody answered
};

// The administrator's default becomes the list's, when the list has it, with any tag.
void applyAdminDefaultModel(sdk::ServerlessStatusResponse& list, std::string_view model);

}  // namespace orchestrator
