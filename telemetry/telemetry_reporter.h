// Reports the engine's usage to the maker's account service, as far as the organisation's policy and the
// person's settings want it. Begin with run.
#pragma once
#include <chrono>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/context.h"
#include "base/json.h"
#include "telemetry/api_usage.h"
#include "telemetry/compliance.h"
#include "telemetry/event_spool.h"
#include "telemetry/usage_store.h"

namespace orchestrator {

// What has been reported so far: the content of telemetry.json.
struct telemetryCursor {
    std::string InstallID;
    base::Time WindowEnd;                           // of the last report; unset before the first
    std::map<std::string, telemetryCounts> Models;  // by usage key, as they stood then
};
constexpr auto JsonFields(const telemetryCursor&) {
    return std::tuple{
        json::Field("install_id", &telemetryCursor::InstallID),
        json::Field("window_end", &telemetryCursor::WindowEnd),
        json::Field("models", &telemetryCursor::Models),
    };
}

// One for the engine's process. run and reportOnce belong to one thread, all else may be called from any.
class telemetryReporter {
public:
    struct periods {
        std::chrono::nanoseconds Report = std::chrono::minutes(30);
        std::chrono::nanoseconds Write = std::chrono::seconds(30);  // of the route counters
    };
    // `usage` must outlive the reporter, whose files lie beside the store's. Where that has none, nothing is
    // reported.
    explicit telemetryReporter(usageStore& usage) : telemetryReporter(usage, periods()) {}
    telemetryReporter(usageStore& usage, periods every);

    // Reports until the Context ends, and then once more, for at most 5 seconds.
    void run(base::Context& ctx);
    void reportOnce(base::Context& ctx);

    void SetUser(std::string userID);  // empty: signed out
    void SetPolicy(std::optional<sdk::TelemetryPolicy> policy);
    bool permitted() const;  // whether anything may be recorded for the account service, or sent to it

    void recordAPIUsage(std::string_view route, std::int64_t requests, std::int64_t errors);
    void recordRequestEvent(sdk::WenloRequestEvent event);

    complianceTracker compliance;

private:
    void refreshPolicy(base::Context& ctx);
    void disable();
    std::string account() const;
    base::Result<telemetryCursor> loadCursor();
    void saveCursor(const telemetryCursor& cursor, std::string_view complaint);
    bool sendReports(base::Context& ctx, telemetryCursor& cursor);
    void reportEventsOnce(base::Context& ctx, const std::string& installID, const std::string& userID);

    // Fixed once constructed.
    usageStore& usage;
    const periods every;
    const std::string path;  // of telemetry.json; empty: there is no home folder

    // Each with a lock of its own.
    apiUsage routes;
    requestEventSpool events;

    std::optional<telemetryCursor> unsaved;  // what the file should hold; the reporting thread's own

    // Guarded by mu, which is not held while writing, sending or calling the other objects.
    mutable std::mutex mu;
    std::string userID;
    std::optional<sdk::TelemetryPolicy> policy;
    bool orgDisabled = false;  // said by the account service; holds until the process ends
};

std::unique_ptr<telemetryReporter> newTelemetryReporter(usageStore& usage);

}  // namespace orchestrator
