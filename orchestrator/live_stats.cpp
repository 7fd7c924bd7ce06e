#include "orchestrator/live_stats.h"

#include "orchestrator/cloud/answer.h"
#include "orchestrator/server.h"
#include "sdk/metrics.h"

namespace orchestrator {
namespace {

using namespace std::chrono_literals;

std::uint64_t notNegative(std::int64_t count) { return count < 0 ? 0 : static_cast<std::uint64_t>(count); }

std::string wholeSeconds(const base::Time& time) { return base::Time::Unix(time.UnixSeconds()).Text(); }

}  // namespace

void liveStats::Record(std::string_view model, std::string_view engine, std::string_view source,
                       const sdk::Metrics& metrics) {
    if (model.empty()) return;
    auto promptTokens = notNegative(metrics.PromptEvalCount);
    auto evalTokens = notNegative(metrics.EvalCount);
    std::lock_guard lock(mutex);
    auto& stats = byModel[std::string(model)];
    stats.Requests++;
    stats.PromptTokens += promptTokens;
    stats.EvalTokens += evalTokens;
    stats.EvalDuration += metrics.EvalDuration;
    stats.TTFTTotal += metrics.PromptEvalDuration;
    stats.LastUsed = base::Time::Now();
    // An answer that says nothing about its time was not measured.
    std::optional<std::chrono::nanoseconds> ttft;
    if (metrics.PromptEvalDuration != 0ns) ttft = metrics.PromptEvalDuration;
    usage.Record(model, engine, source, promptTokens, evalTokens, metrics.EvalDuration, ttft);
}

void liveStats::RecordFailure(std::string_view model, std::string_view engine, std::string_view source) {
    if (model.empty()) return;
    {
        std::lock_guard lock(mutex);
        auto& stats = byModel[std::string(model)];
        stats.Failures++;
        stats.LastUsed = base::Time::Now();
    }
    usage.RecordFailure(model, engine, source);
}

statsResponse liveStats::Snapshot() const {
    std::lock_guard lock(mutex);
    statsResponse answer{
        .StartedAt = wholeSeconds(startedAt),
        .UptimeSeconds =
            std::chrono::duration_cast<std::chrono::seconds>(base::Time::Now() - startedAt).count(),
        .AllTime = usage.Summary(),
    };
    for (const auto& [model, stats] : byModel) {
        auto seconds = std::chrono::duration<double>(stats.EvalDuration).count();
        auto millis = std::chrono::duration_cast<std::chrono::milliseconds>(stats.TTFTTotal).count();
        answer.Models.push_back({
            .Model = model,
            .Requests = stats.Requests,
            .Failures = stats.Failures,
            .PromptTokens = stats.PromptTokens,
            .EvalTokens = stats.EvalTokens,
            .TokensPerSecond = seconds > 0 ? static_cast<double>(stats.EvalTokens) / seconds : 0,
            .MeanTTFTMillis =
                stats.Requests > 0 ? static_cast<double>(millis) / static_cast<double>(stats.Requests) : 0,
            .LastUsed = wholeSeconds(stats.LastUsed),
        });
        answer.Requests += stats.Requests;
        answer.Failures += stats.Failures;
        answer.PromptTokens += stats.PromptTokens;
        answer.EvalTokens += stats.EvalTokens;
    }
    return answer;
}

void Server::StatsEndpoint(net::Request&, net::ResponseWriter& writer) {
    answerJson(writer, 200, LiveStats.Snapshot());
}

}  // namespace orchestrator
