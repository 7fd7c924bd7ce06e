/*
 * Works out whether the installation may still be used. The setters and Record calls only note the
 * policy and some times; State derives the answer from them afresh at each call, so no timer is
 * needed when a deadline passes. A refusal by policy is checked first and applies even while
 * reporting is off.
 */
#include "telemetry/compliance.h"

#include <algorithm>

namespace telemetry {
namespace {

constexpr std::int64_t defaultGraceHours = 72, longestGraceHours = 720;

constexpr std::string_view blockedReason =
    "Orvanta has disabled Kovo Wenlo for your organisation. Contact your administrator.";
constexpr std::string_view missedReason =
    "This installation has not been able to reach Orvanta to report usage. Reporting is required for your "
    "organisation, so Kovo Wenlo cannot continue until the connection is restored. If this machine is on a "
    "restricted network, allow outbound access to Orvanta.";

}  // namespace

void ComplianceTracker::SetPolicy(std::optional<sdk::TelemetryPolicy> policy) {
    std::lock_guard lock(mutex);
    this->policy = std::move(policy);
}

void ComplianceTracker::SetReporting(bool on) {
    std::lock_guard lock(mutex);
    // Only the change from off to on counts, else repeated calls would keep pushing the deadline
    // back.
    if (on && !reporting) resumed = now();
    reporting = on;
}

void ComplianceTracker::RecordSuccess() {
    std::lock_guard lock(mutex);
    lastSuccess = now();
    firstFailure = {};
}

void ComplianceTracker::RecordFailure() {
    std::lock_guard lock(mutex);
    if (firstFailure.IsZero()) firstFailure = now();
}

std::chrono::hours ComplianceTracker::graceLocked() const {
    auto hours = policy ? policy->GraceHours : 0;
    // No policy, 0 or -5 gives 72 hours, and 1000 is cut to 720. The cap also keeps huge values
    // from overflowing the deadline.
    return std::chrono::hours(hours > 0 ? std::min(hours, longestGraceHours) : defaultGraceHours);
}

ComplianceState ComplianceTracker::State() const {
    std::lock_guard lock(mutex);
    ComplianceState state{
        .Required = sdk::ReportingRequired(policy),
        .MayDisable = sdk::MayDisable(policy),
        .LastReportedAt = lastSuccess.Local(),
    };
    if (sdk::Refused(policy)) {
        state.OK = false;
        state.Reason = policy->BlockedReason.empty() ? blockedReason : policy->BlockedReason;
        return state;
    }
    const auto since = firstFailure;  // a computer that slept has failed at nothing
    if (!state.Required || !reporting || since.IsZero()) return state;
    // Failing since 10:00 but switched on again at 12:00, the grace period runs from 12:00.
    auto deadline = std::max(since, resumed) + graceLocked();
    state.DeadlineAt = deadline.Local();
    if (now() < deadline) return state;
    state.OK = false;
    state.Reason = missedReason;
    return state;
}

}  // namespace telemetry
