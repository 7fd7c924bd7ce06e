// The engine's all-time counters, one record per model, engine and source. They outlive the process in
// ~/.kovowenlo/usage.json, which nothing else writes.
#pragma once
#include <array>
#include <chrono>
#include <cstdint>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>
#include <thread>
#include <vector>

#include "base/context.h"
#include "base/json.h"

namespace orchestrator {

// Finished requests by their time to the first token; the last bucket has no bound.
using latencyBuckets = std::array<std::uint64_t, 7>;

struct usageRecord {
    std::string Model;
    std::string Engine;
    std::string Source;
    std::uint64_t Requests = 0;
    std::uint64_t Failures = 0;
    std::uint64_t PromptTokens = 0;
    std::uint64_t EvalTokens = 0;
    std::uint64_t EvalDurationNanos = 0;
    std::uint64_t TTFTNanos = 0;
    std::int64_t FirstSeenUnix = 0;
    std::int64_t LastUsedUnix = 0;
    latencyBuckets LatencyBuckets{};
};
constexpr auto JsonFields(const usageRecord&) {
    using record = usageRecord;
    return std::tuple{
        json::Field("model", &record::Model),
        json::Field("engine", &record::Engine, json::WhenSet),
        json::Field("source", &record::Source, json::WhenSet),
        json::Field("requests", &record::Requests),
        json::Field("failures", &record::Failures, json::WhenSet),
        json::Field("prompt_tokens", &record::PromptTokens),
        json::Field("eval_tokens", &record::EvalTokens),
        json::Field("eval_duration_ns", &record::EvalDurationNanos),
        json::Field("ttft_ns", &record::TTFTNanos),
        json::Field("first_seen_unix", &record::FirstSeenUnix),
        json::Field("last_used_unix", &record::LastUsedUnix),
        json::Field("latency_buckets", &record::LatencyBuckets),
    };
}

struct latencyBucket {
    std::string Label;
    std::uint64_t Count = 0;
    double Percent = 0;
};
constexpr auto JsonFields(const latencyBucket&) {
    return std::tuple{
        json::Field("label", &latencyBucket::Label),
        json::Field("count", &latencyBucket::Count),
        json::Field("percent", &latencyBucket::Percent),
    };
}

struct latencyShape {
    std::vector<latencyBucket> Buckets;
};
constexpr auto JsonFields(const latencyShape&) {
    return std::tuple{json::Field("buckets", &latencyShape::Buckets)};
}

struct usageModel {
    std::string Model;
    std::string Engine;
    std::string Source;
    std::uint64_t Requests = 0;
    std::uint64_t Failures = 0;
    std::uint64_t PromptTokens = 0;
    std::uint64_t EvalTokens = 0;
    std::uint64_t TotalTokens = 0;
    double TokensPerSecond = 0;
    double MeanTTFTMillis = 0;
    double UsageSharePercent = 0;
    std::string FirstSeen;
    std::string LastUsed;
};
constexpr auto JsonFields(const usageModel&) {
    return std::tuple{
        json::Field("model", &usageModel::Model),
        json::Field("engine", &usageModel::Engine, json::WhenSet),
        json::Field("source", &usageModel::Source, json::WhenSet),
        json::Field("requests", &usageModel::Requests),
        json::Field("failures", &usageModel::Failures, json::WhenSet),
        json::Field("prompt_tokens", &usageModel::PromptTokens),
        json::Field("eval_tokens", &usageModel::EvalTokens),
        json::Field("total_tokens", &usageModel::TotalTokens),
        json::Field("tokens_per_second", &usageModel::TokensPerSecond),
        json::Field("mean_ttft_ms", &usageModel::MeanTTFTMillis),
        json::Field("usage_share_pct", &usageModel::UsageSharePercent),
        json::Field("first_seen", &usageModel::FirstSeen, json::WhenSet),
        json::Field("last_used", &usageModel::LastUsed, json::WhenSet),
    };
}

// What people see of the counters.
struct usageSummary {
    std::uint64_t TotalRequests = 0;
    std::uint64_t TotalFailures = 0;
    std::uint64_t TotalTokens = 0;
    std::uint64_t PromptTokens = 0;
    std::uint64_t EvalTokens = 0;
    double MeanTTFTMillis = 0;
    latencyShape Latency;
    std::vector<usageModel> Models;  // the most used first
};
constexpr auto JsonFields(const usageSummary&) {
    return std::tuple{
        json::Field("total_requests", &usageSummary::TotalRequests),
        json::Field("total_failures", &usageSummary::TotalFailures, json::WhenSet),
        json::Field("total_tokens", &usageSummary::TotalTokens),
        json::Field("prompt_tokens", &usageSummary::PromptTokens),
        json::Field("eval_tokens", &usageSummary::EvalTokens),
        json::Field("mean_ttft_ms", &usageSummary::MeanTTFTMillis),
        json::Field("latency", &usageSummary::Latency),
        json::Field("models", &usageSummary::Models),
    };
}

// One record's running totals as the reports count them, in whole milliseconds.
struct telemetryCounts {
    std::int64_t Requests = 0;
    std::int64_t Failures = 0;
    std::int64_t PromptTokens = 0;
    std::int64_t EvalTokens = 0;
    std::int64_t EvalDurationMS = 0;
    std::int64_t TTFTMillis = 0;
    bool operator==(const telemetryCounts&) const = default;
};
constexpr auto JsonFields(const telemetryCounts&) {
    return std::tuple{
        json::Field("requests", &telemetryCounts::Requests),
        json::Field("failures", &telemetryCounts::Failures, json::WhenSet),
        json::Field("prompt_tokens", &telemetryCounts::PromptTokens),
        json::Field("eval_tokens", &telemetryCounts::EvalTokens),
        json::Field("eval_duration_ms", &telemetryCounts::EvalDurationMS),
        json::Field("ttft_ms", &telemetryCounts::TTFTMillis, json::WhenSet),
    };
}

// What a record is kept under: its model, then engine and source as far as it has them.
std::string usageKey(std::string_view model, std::string_view engine, std::string_view source);
struct usageKeyParts {
    std::string Model, Engine, Source;
};
usageKeyParts splitUsageKey(std::string_view key);

// Safe to use from several threads. Who also holds the live statistics' lock takes that one first.
class usageStore {
public:
    // Empty: counts in memory only.
    explicit usageStore(std::string path);
    ~usageStore();  // writes what is still unwritten

    // `ttft`, the time to the first token: none when nobody measured it.
    void record(std::string_view model, std::string_view engine, std::string_view source,
                std::uint64_t promptTokens, std::uint64_t evalTokens, std::chrono::nanoseconds evalDuration,
                std::optional<std::chrono::nanoseconds> ttft);
    void recordFailure(std::string_view model, std::string_view engine, std::string_view source);

    // Writes the file when something changed since it was last written.
    base::Result<> flush();
    void startFlusher(std::chrono::nanoseconds period);

    usageSummary summary() const;
    std::map<std::string, telemetryCounts> cumulative() const;
    base::Time earliestUse() const;  // unset when nothing was ever counted

    const std::string path;

private:
    void load();
    usageRecord& findLocked(std::string_view model, std::string_view engine, std::string_view source);

    std::mutex writing;  // one writer at a time, or an older state could land on a newer one

    // Guarded by mu.
    mutable std::mutex mu;
    std::map<std::string, usageRecord> records;
    bool dirty = false;

    base::Context ending;
    std::jthread flusher;  // last, so that it has ended before the fields it uses go
};

// Over usage.json in the user's home folder.
std::unique_ptr<usageStore> newUsageStore();

}  // namespace orchestrator
