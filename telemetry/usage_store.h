// The engine's all-time counters, one record per model, engine and source. They outlive the process in
// ~/.kovowenlo/usage.json, to which every engine adds what it has counted.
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
#include "base/json/json.h"

namespace telemetry {

// Finished requests by their time to the first token; the last bucket has no bound.
using LatencyCounts = std::array<std::uint64_t, 7>;

struct UsageRecord {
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
    LatencyCounts LatencyBuckets{};
};
constexpr auto JsonFields(const UsageRecord&) {
    using record = UsageRecord;
    return json::Fields{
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

using UsageRecords = std::map<std::string, UsageRecord>;  // by UsageKey

struct LatencyBucket {
    std::string Label;
    std::uint64_t Count = 0;
    double Percent = 0;
};
constexpr auto JsonFields(const LatencyBucket&) {
    return json::Fields{
        json::Field("label", &LatencyBucket::Label),
        json::Field("count", &LatencyBucket::Count),
        json::Field("percent", &LatencyBucket::Percent),
    };
}

struct LatencyShape {
    std::vector<LatencyBucket> Buckets;
};
constexpr auto JsonFields(const LatencyShape&) {
    return json::Fields{json::Field("buckets", &LatencyShape::Buckets)};
}

struct UsageModel {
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
constexpr auto JsonFields(const UsageModel&) {
    return json::Fields{
        json::Field("model", &UsageModel::Model),
        json::Field("engine", &UsageModel::Engine, json::WhenSet),
        json::Field("source", &UsageModel::Source, json::WhenSet),
        json::Field("requests", &UsageModel::Requests),
        json::Field("failures", &UsageModel::Failures, json::WhenSet),
        json::Field("prompt_tokens", &UsageModel::PromptTokens),
        json::Field("eval_tokens", &UsageModel::EvalTokens),
        json::Field("total_tokens", &UsageModel::TotalTokens),
        json::Field("tokens_per_second", &UsageModel::TokensPerSecond),
        json::Field("mean_ttft_ms", &UsageModel::MeanTTFTMillis),
        json::Field("usage_share_pct", &UsageModel::UsageSharePercent),
        json::Field("first_seen", &UsageModel::FirstSeen, json::WhenSet),
        json::Field("last_used", &UsageModel::LastUsed, json::WhenSet),
    };
}

// What people see of the counters.
struct UsageSummary {
    std::uint64_t TotalRequests = 0;
    std::uint64_t TotalFailures = 0;
    std::uint64_t TotalTokens = 0;
    std::uint64_t PromptTokens = 0;
    std::uint64_t EvalTokens = 0;
    double MeanTTFTMillis = 0;
    LatencyShape Latency;
    std::vector<UsageModel> Models;  // the most used first
};
constexpr auto JsonFields(const UsageSummary&) {
    return json::Fields{
        json::Field("total_requests", &UsageSummary::TotalRequests),
        json::Field("total_failures", &UsageSummary::TotalFailures, json::WhenSet),
        json::Field("total_tokens", &UsageSummary::TotalTokens),
        json::Field("prompt_tokens", &UsageSummary::PromptTokens),
        json::Field("eval_tokens", &UsageSummary::EvalTokens),
        json::Field("mean_ttft_ms", &UsageSummary::MeanTTFTMillis),
        json::Field("latency", &UsageSummary::Latency),
        json::Field("models", &UsageSummary::Models),
    };
}

// One record's running totals as the reports count them, in whole milliseconds.
struct Counts {
    std::int64_t Requests = 0;
    std::int64_t Failures = 0;
    std::int64_t PromptTokens = 0;
    std::int64_t EvalTokens = 0;
    std::int64_t EvalDurationMS = 0;
    std::int64_t TTFTMillis = 0;
    bool operator==(const Counts&) const = default;
};
constexpr auto JsonFields(const Counts&) {
    return json::Fields{
        json::Field("requests", &Counts::Requests),
        json::Field("failures", &Counts::Failures, json::WhenSet),
        json::Field("prompt_tokens", &Counts::PromptTokens),
        json::Field("eval_tokens", &Counts::EvalTokens),
        json::Field("eval_duration_ms", &Counts::EvalDurationMS),
        json::Field("ttft_ms", &Counts::TTFTMillis, json::WhenSet),
    };
}

// The source of answers that no account has to do with. They are counted for the person alone, and never reported,
// not even when there is an account later.
inline constexpr std::string_view UnreportedSource = "own";

// What a record is kept under: its model, then engine and source as far as it has them.
std::string UsageKey(std::string_view model, std::string_view engine, std::string_view source);
struct UsageKeyParts {
    std::string Model, Engine, Source;
};
UsageKeyParts SplitUsageKey(std::string_view key);

// Safe to use from several threads. Who also holds the live statistics' lock takes that one first.
class UsageStore {
public:
    // Empty: counts in memory only.
    explicit UsageStore(std::string path);
    ~UsageStore();  // writes what is still unwritten

    // `ttft`, the time to the first token: none when nobody measured it.
    void Record(std::string_view model, std::string_view engine, std::string_view source,
                std::uint64_t promptTokens, std::uint64_t evalTokens, std::chrono::nanoseconds evalDuration,
                std::optional<std::chrono::nanoseconds> ttft);
    void RecordFailure(std::string_view model, std::string_view engine, std::string_view source);

    // Adds to the file what was counted since the last time, and learns what other engines have added.
    base::Result<> Flush();
    void StartFlusher(std::chrono::nanoseconds period);

    UsageSummary Summary() const;
    std::map<std::string, Counts> Cumulative() const;
    base::Time EarliestUse() const;  // unset when nothing was ever counted

    const std::string Path;

private:
    void count(UsageRecord one);

    std::mutex writing;  // one at a time, or an older state of the file could follow a newer one

    // Guarded by mutex.
    mutable std::mutex mutex;
    UsageRecords records;  // the file as it was last seen, with `unwritten` added
    UsageRecords unwritten;

    base::Context ending;
    std::jthread flusher;  // last, so that it has ended before the fields it uses go
};

// Over usage.json in the user's home folder.
std::unique_ptr<UsageStore> NewUsageStore();

}  // namespace telemetry
