#include "assistant/retries.h"

#include <algorithm>

#include "net/client.h"
#include "sdk/chat_failure.h"
#include "sdk/error.h"

namespace assistant {
namespace {

using namespace std::chrono_literals;

// For a failure that may pass, but mostly stays.
constexpr std::int64_t fewRetries = 10;
constexpr std::chrono::nanoseconds longestWait = 60s;

int statusOf(const base::Error& error) {
    const auto* status = error.As<sdk::StatusError>();
    return status ? status->StatusCode : 0;
}

}  // namespace

bool ConnectionFailure(const base::Error& error) {
    return !error.Is(base::ErrCancelled) && (error.Is(net::ErrNetwork) || error.Is(sdk::ErrConnection));
}

bool RetryableModelError(const base::Error& error) {
    if (error.Is(base::ErrCancelled)) return false;
    return ConnectionFailure(error) || (statusOf(error) == 429 && !error.Is(sdk::ErrTooLarge)) ||
           ServerError(error) || error.Is(sdk::ErrMayPass);
}

bool UploadTooLarge(const base::Error& error) {
    return error.Is(sdk::ErrTooLarge) || statusOf(error) == 413 || statusOf(error) == 408;
}

bool ServerError(const base::Error& error) { return statusOf(error) >= 500; }

bool AnswerLost(const base::Error& error) {
    if (ConnectionFailure(error)) return error.Is(sdk::ErrAnswerCutOff);
    return ServerError(error) && statusOf(error) != 503;  // that one is busy with others
}

std::int64_t MaxRetriesFor(const base::Error& error, std::int64_t configured) {
    const auto most =
        RetryableModelError(error) && !error.Is(sdk::ErrToolsRefused) ? EndlessRetries : fewRetries;
    return configured == 0 ? most : std::clamp<std::int64_t>(configured, 0, most);
}

std::string_view RetryKind(const base::Error& error) {
    const auto* status = error.As<sdk::StatusError>();
    if (status && (status->StatusCode == 429 || status->RetryAfter > 0s)) return "rate_limit";
    return ConnectionFailure(error) ? "connection" : "server";
}

std::chrono::nanoseconds RetryDelay(std::int64_t attempt, const base::Error& error) {
    const auto* status = error.As<sdk::StatusError>();
    if (status && status->RetryAfter > 0s) return std::min(status->RetryAfter, longestWait);

    std::chrono::nanoseconds wait = 250ms, cap = attempt <= 10 ? 2s : longestWait;
    if (statusOf(error) == 429) {
        wait = 5s;
        cap = longestWait;
    } else if (ConnectionFailure(error)) {
        cap = 15s;
    }
    for (; attempt > 1 && wait < cap; attempt--) wait *= 2;
    wait = std::min(wait, cap);
    return wait + std::chrono::system_clock::now().time_since_epoch() % (wait / 4 + 1ns);
}

bool WaitForRetry(base::Context& ctx, std::chrono::nanoseconds time) { return ctx.Sleep(time).has_value(); }

}  // namespace assistant
