// The engine's one copy of the cloud's model list, kept through short outages.
#pragma once
#include <chrono>
#include <functional>
#include <mutex>
#include <optional>
#include <string_view>

#include "base/context.h"
#include "sdk/models.h"

namespace orchestrator {

// Safe to use from several threads; who comes during a fetch waits for it.
class serverlessStatusCache {
public:
    struct clock {
        std::function<base::Time()> Now = base::Time::Now;
        std::function<base::Result<>(base::Context&, std::chrono::nanoseconds)> Sleep =
            [](base::Context& ctx, std::chrono::nanoseconds time) { return ctx.Sleep(time); };
    };
    serverlessStatusCache() : serverlessStatusCache(clock()) {}
    explicit serverlessStatusCache(clock time) : time(std::move(time)) {}

    sdk::ServerlessStatusResponse Get(base::Context& ctx) { return get(ctx, false); }
    // Fetches first when the list is too old; `force` lets it be one second old.
    sdk::ServerlessStatusResponse get(base::Context& ctx, bool force);
    sdk::ServerlessStatusResponse Snapshot();  // never fetches, nor waits for a fetch

private:
    // An error: the cloud is in trouble. Not Available: it has no list for us.
    base::Result<sdk::ServerlessStatusResponse> probe(base::Context& ctx);
    sdk::ServerlessStatusResponse judge(base::Result<sdk::ServerlessStatusResponse> fetched);

    const clock time;

    // Guarded by fetching, which is held for a whole fetch: up to 25 seconds.
    std::timed_mutex fetching;
    std::optional<base::Time> checkedAt;
    std::optional<base::Time> failingSince;  // the start of the present run of failures
    std::optional<sdk::ServerlessStatusResponse> lastGood;

    // Written with both locks held: either is enough to read it.
    std::mutex mutex;
    sdk::ServerlessStatusResponse status;
};
serverlessStatusCache& modelList();

// The administrator's default becomes the list's, when the list has it, with any tag.
void applyAdminDefaultModel(sdk::ServerlessStatusResponse& list, std::string_view model);

}  // namespace orchestrator
