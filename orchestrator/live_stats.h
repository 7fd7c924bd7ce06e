// What the engine has answered since it started, for each model; every record also goes to the usage store.
#pragma once
#include <chrono>
#include <cstdint>
#include <map>
#include <mutex>
#include <string>
#include <string_view>
#include <vector>

#include "base/json/json.h"
#include "telemetry/usage_store.h"

namespace sdk {
struct Metrics;
}

namespace orchestrator {

struct statsModel {
    std::string Model;
    std::uint64_t Requests = 0;
    std::uint64_t Failures = 0;
    std::uint64_t PromptTokens = 0;
    std::uint64_t EvalTokens = 0;
    double TokensPerSecond = 0;
    double MeanTTFTMillis = 0;
    std::string LastUsed;
};
constexpr auto JsonFields(const statsModel&) {
    return json::Fields{
        json::Field("model", &statsModel::Model),
        json::Field("requests", &statsModel::Requests),
        json::Field("failures", &statsModel::Failures),
        json::Field("prompt_tokens", &statsModel::PromptTokens),
        json::Field("eval_tokens", &statsModel::EvalTokens),
        json::Field("tokens_per_second", &statsModel::TokensPerSecond),
        json::Field("mean_ttft_ms", &statsModel::MeanTTFTMillis),
        json::Field("last_used", &statsModel::LastUsed),
    };
}

struct statsResponse {
    std::string StartedAt;
    std::int64_t UptimeSeconds = 0;
    std::uint64_t Requests = 0;
    std::uint64_t Failures = 0;
    std::uint64_t PromptTokens = 0;
    std::uint64_t EvalTokens = 0;
    std::vector<statsModel> Models;
    telemetry::UsageSummary AllTime;
};
constexpr auto JsonFields(const statsResponse&) {
    return json::Fields{
        json::Field("started_at", &statsResponse::StartedAt),
        json::Field("uptime_seconds", &statsResponse::UptimeSeconds),
        json::Field("requests", &statsResponse::Requests),
        json::Field("failures", &statsResponse::Failures),
        json::Field("prompt_tokens", &statsResponse::PromptTokens),
        json::Field("eval_tokens", &statsResponse::EvalTokens),
        json::Field("models", &statsResponse::Models),
        json::Field("all_time", &statsResponse::AllTime),
    };
}

// Safe to use from several threads. `engine` is empty for cloud requests.
class liveStats {
public:
    explicit liveStats(telemetry::UsageStore& usage) : usage(usage) {}  // which must outlive it

    void Record(std::string_view model, std::string_view engine, std::string_view source,
                const sdk::Metrics& metrics);
    void RecordFailure(std::string_view model, std::string_view engine, std::string_view source);
    statsResponse Snapshot() const;

private:
    struct modelStats {
        std::uint64_t Requests = 0;
        std::uint64_t Failures = 0;
        std::uint64_t PromptTokens = 0;
        std::uint64_t EvalTokens = 0;
        std::chrono::nanoseconds EvalDuration{0};
        std::chrono::nanoseconds TTFTTotal{0};
        base::Time LastUsed;
    };

    telemetry::UsageStore& usage;
    const base::Time startedAt = base::Time::Now();

    // Guarded by mutex, which is taken before the usage store's lock.
    mutable std::mutex mutex;
    std::map<std::string, modelStats, std::less<>> byModel;
};

}  // namespace orchestrator
