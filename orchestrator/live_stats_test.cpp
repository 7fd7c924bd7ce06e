#include "orchestrator/live_stats.h"

#include <gtest/gtest.h>

#include "sdk/metrics.h"

namespace orchestrator {
namespace {

using namespace std::chrono_literals;

TEST(LiveStats, CountOnlyTimesThatWereMeasured) {
    telemetry::UsageStore usage("");
    liveStats stats(usage);
    stats.Record("m", "", "cloud",
                 {.PromptEvalCount = 3, .PromptEvalDuration = 150ms, .EvalCount = 10, .EvalDuration = 2s});
    stats.Record("m", "", "cloud", {.PromptEvalCount = -1, .PromptEvalDuration = 251ms});
    stats.Record("unmeasured", "", "cloud", {.EvalCount = 7});
    stats.RecordFailure("failed", "", "cloud");
    stats.Record("", "", "cloud", {.EvalCount = 100});
    stats.RecordFailure("", "", "cloud");

    auto now = stats.Snapshot();
    EXPECT_EQ(now.Requests, 3u);
    EXPECT_EQ(now.Failures, 1u);
    EXPECT_EQ(now.PromptTokens, 3u);
    EXPECT_EQ(now.EvalTokens, 17u);
    ASSERT_EQ(now.Models.size(), 3u);
    auto& measured = now.Models[1];
    EXPECT_EQ(measured.Model, "m");
    EXPECT_EQ(measured.MeanTTFTMillis, 200.5);
    EXPECT_EQ(measured.TokensPerSecond, 5);
    EXPECT_EQ(now.AllTime.TotalRequests, 3u);
    std::uint64_t inBuckets = 0;
    for (auto& bucket : now.AllTime.Latency.Buckets) inBuckets += bucket.Count;
    EXPECT_EQ(inBuckets, 2u);
}

}  // namespace
}  // namespace orchestrator
