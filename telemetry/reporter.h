// Reports the engine's usage to the maker's account service, as far as the organisation's policy and the
// person's settings want it. Begin with Reporter::Run.
#pragma once
#include <chrono>
#include <map>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/context.h"
#include "base/json/json.h"
#include "telemetry/api_usage.h"
#include "telemetry/compliance.h"
#include "telemetry/event_spool.h"
#include "telemetry/usage_store.h"

namespace telemetry {

// What has been reported so far: the content of telemetry.json.
struct Cursor {
    std::string InstallID;
    base::Time WindowEnd;                  // of the last report; unset before the first
    std::map<std::string, Counts> Models;  // by usage key, as they stood then
};
constexpr auto JsonFields(const Cursor&) {
    return json::Fields{
        json::Field("install_id", &Cursor::InstallID),
        json::Field("window_end", &Cursor::WindowEnd),
        json::Field("models", &Cursor::Models),
    };
}

// One for the engine's process; those of several engines on one home folder take turns. Run and ReportOnce
// belong to one thread, all else may be called from any.
class Reporter {
public:
    struct Periods {
        std::chrono::nanoseconds Report = std::chrono::minutes(30);
        std::chrono::nanoseconds Write = std::chrono::seconds(30);  // of the route counters
    };
    // `usage` must outlive the reporter, whose files lie beside the store's. Where that has none, nothing is
    // reported.
    explicit Reporter(UsageStore& usage) : Reporter(usage, Periods()) {}
    Reporter(UsageStore& usage, Periods every);

    // Reports until the Context ends, and then once more, for at most 5 seconds.
    void Run(base::Context& ctx);
    void ReportOnce(base::Context& ctx);

    void SetUser(std::string userID);  // empty: signed out
    void SetPolicy(std::optional<sdk::TelemetryPolicy> policy);
    bool Permitted() const;  // whether anything may be recorded for the account service, or sent to it

    void RecordAPIUsage(std::string_view route, std::int64_t requests, std::int64_t errors);
    void RecordRequestEvent(sdk::WenloRequestEvent event);

    ComplianceTracker Compliance;

private:
    void refreshPolicy(base::Context& ctx);
    void disable();
    std::string account() const;
    base::Result<Cursor> loadCursor();
    void saveCursor(const Cursor& cursor, std::string_view complaint);
    bool sendReports(base::Context& ctx, Cursor& cursor);
    void reportEventsOnce(base::Context& ctx, const std::string& installID, const std::string& userID);

    // Fixed once constructed.
    UsageStore& usage;
    const Periods every;
    const bool hasAccount;
    const std::string path;  // of telemetry.json; empty: there is no home folder

    // Each with a lock of its own.
    APIUsage routes;
    RequestEventSpool events;

    std::optional<Cursor> unsaved;  // what the file should hold; the reporting thread's own

    // Guarded by mutex, which is not held while writing, sending or calling the other objects.
    mutable std::mutex mutex;
    std::string userID;
    std::optional<sdk::TelemetryPolicy> policy;
    bool orgDisabled = false;  // said by the account service; holds until the process ends
};

// What holds where there is no account (config::NoAccount).
inline const sdk::TelemetryPolicy NoReporting{.CanDisable = true};

}  // namespace telemetry
