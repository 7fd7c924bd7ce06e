/*
 * Drives ComplianceTracker with a clock that the tests move by hand, so that days of grace pass at
 * once. The tests set policies, successes and failures, step the time and look at State.
 */
#include "telemetry/compliance.h"

#include <gtest/gtest.h>

namespace telemetry {
namespace {

using namespace std::chrono_literals;

class Compliance : public testing::Test {
protected:
    base::Time now = base::Time::Unix(1'800'000'000);
    // Reads `now` anew at each call, so assigning to it moves the tracker's time.
    ComplianceTracker tracker{[this] { return now; }};
};

TEST_F(Compliance, ANewInstallationMayBeUsed) {
    // Without a policy reporting counts as required. The empty reason and the zero times are left
    // out.
    EXPECT_EQ(json::Write(tracker.State()), R"({"ok":true,"required":true,"mayDisable":false})");
}

TEST_F(Compliance, IsCutOffWhenTheGracePeriodHasPassed) {
    // An unset graceHours means no policy at all, 0 a policy without a usable value. INT64_MAX
    // would overflow if it were not capped before the deadline is added up.
    const struct {
        std::optional<std::int64_t> graceHours;
        std::chrono::hours want;
    } cases[] = {{{}, 72h}, {0, 72h}, {-5, 72h}, {1, 1h}, {720, 720h}, {1000, 720h}, {INT64_MAX, 720h}};
    for (const auto& c : cases) {
        // Hides the fixture's tracker, so that no failure or policy carries over from the case
        // before.
        ComplianceTracker tracker([this] { return now; });
        if (c.graceHours)
            tracker.SetPolicy(sdk::TelemetryPolicy{.Required = true, .GraceHours = *c.graceHours});
        auto start = now;
        tracker.RecordFailure();
        now = now + 30min;
        tracker.RecordFailure();  // only the first counts
        EXPECT_EQ(tracker.State().DeadlineAt, start + c.want);
        // One nanosecond before the deadline is still OK; the deadline itself is not.
        now = start + (c.want - 1ns);
        EXPECT_TRUE(tracker.State().OK);
        now = start + c.want;
        EXPECT_FALSE(tracker.State().OK);
        EXPECT_TRUE(tracker.State().Reason.starts_with("This installation has not been able to reach Orvanta"));

        tracker.RecordSuccess();
        EXPECT_TRUE(tracker.State().OK);
        EXPECT_EQ(tracker.State().LastReportedAt, now);
        now = now + c.want * 2;  // the computer slept
        EXPECT_TRUE(tracker.State().OK);
        tracker.RecordFailure();
        EXPECT_TRUE(tracker.State().OK);
        EXPECT_EQ(tracker.State().DeadlineAt, now + c.want);
    }
}

TEST_F(Compliance, ABlockedOrganisationIsToldWhy) {
    tracker.RecordSuccess();
    tracker.SetPolicy(sdk::TelemetryPolicy{.Blocked = true});
    EXPECT_FALSE(tracker.State().OK);
    EXPECT_EQ(tracker.State().Reason,
              "Orvanta has disabled Kovo Wenlo for your organisation. Contact your administrator.");
    tracker.SetPolicy(sdk::TelemetryPolicy{.Blocked = true, .BlockedReason = "Unpaid."});
    EXPECT_EQ(tracker.State().Reason, "Unpaid.");
    // State returns for a block before it computes any deadline.
    EXPECT_TRUE(tracker.State().DeadlineAt.IsZero());
}

TEST_F(Compliance, NoDeadlineRunsWhileNothingIsToBeReported) {
    tracker.SetPolicy(sdk::TelemetryPolicy{.Required = true, .Enabled = true, .CanDisable = true});
    tracker.RecordFailure();
    tracker.SetReporting(false);
    now = now + 24h * 365;
    EXPECT_TRUE(tracker.State().OK);
    EXPECT_TRUE(tracker.State().Required);
    EXPECT_TRUE(tracker.State().DeadlineAt.IsZero());

    tracker.SetReporting(true);
    // The failure of a year ago still stands, but the 72 hours run from the switching on.
    EXPECT_EQ(tracker.State().DeadlineAt, now + 72h);

    // Only Enabled differs from the first policy, and that ends the requirement, so 100 hours
    // without a success do no harm.
    tracker.SetPolicy(sdk::TelemetryPolicy{.Required = true, .Enabled = false, .CanDisable = true});
    now = now + 100h;
    EXPECT_TRUE(tracker.State().OK);
    EXPECT_FALSE(tracker.State().Required);
}

}  // namespace
}  // namespace telemetry
