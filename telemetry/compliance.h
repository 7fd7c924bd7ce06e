// Whether the organisation's usage-reporting policy lets this installation be used.
#pragma once
#include <chrono>
#include <functional>
#include <mutex>
#include <optional>
#include <string>

#include "base/json/json.h"
#include "sdk/account.h"

namespace telemetry {

struct ComplianceState {
    bool OK = true;
    bool Required = false;    // usage has to be reported
    bool MayDisable = false;  // the person may switch reporting off
    std::string Reason;       // why not OK
    base::Time LastReportedAt;
    base::Time DeadlineAt;  // while reports fail: cut off from then on, unless one is accepted
};
constexpr auto JsonFields(const ComplianceState&) {
    return json::Fields{
        json::Field("ok", &ComplianceState::OK),
        json::Field("required", &ComplianceState::Required),
        json::Field("mayDisable", &ComplianceState::MayDisable),
        json::Field("reason", &ComplianceState::Reason, json::WhenSet),
        json::Field("lastReportedAt", &ComplianceState::LastReportedAt, json::WhenSet),
        json::Field("deadlineAt", &ComplianceState::DeadlineAt, json::WhenSet),
    };
}

// Told by the telemetry reporter what the policy is and how its reports fare. Safe to use from several threads.
class ComplianceTracker {
public:
    using Clock = std::function<base::Time()>;
    explicit ComplianceTracker(Clock now = base::Time::Now) : now(std::move(now)) {}

    void SetPolicy(std::optional<sdk::TelemetryPolicy> policy);
    // While nothing is to be reported no deadline runs; afterwards it starts anew.
    void SetReporting(bool on);
    void RecordSuccess();
    void RecordFailure();
    ComplianceState State() const;

private:
    std::chrono::hours graceLocked() const;

    const Clock now;

    // Guarded by mutex.
    mutable std::mutex mutex;
    std::optional<sdk::TelemetryPolicy> policy;
    base::Time lastSuccess;
    base::Time firstFailure;  // since the last success
    bool reporting = true;
    base::Time resumed;  // when reporting was last switched on again
};

}  // namespace telemetry
