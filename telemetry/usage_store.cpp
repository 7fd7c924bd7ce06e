#include "telemetry/usage_store.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/files.h"
#include "base/log.h"
#include "base/text.h"
#include "config/home.h"

namespace orchestrator {
namespace {

constexpr char separator = 0x1F;

struct latencyStep {
    std::uint64_t Bound;  // whole milliseconds, included
    std::string_view Label;
};
constexpr std::array<latencyStep, std::tuple_size_v<latencyBuckets>> latencySteps{{
    {100, "<= 100ms"},
    {250, "<= 250ms"},
    {500, "<= 500ms"},
    {1000, "<= 1s"},
    {2500, "<= 2.5s"},
    {5000, "<= 5s"},
    {UINT64_MAX, "> 5s"},
}};

std::size_t bucketOf(std::uint64_t nanos) {
    auto found = std::ranges::find_if(latencySteps,
                                      [&](const latencyStep& step) { return nanos / 1'000'000 <= step.Bound; });
    return static_cast<std::size_t>(found - latencySteps.begin());
}

std::uint64_t notNegative(std::chrono::nanoseconds duration) {
    return duration.count() < 0 ? 0 : static_cast<std::uint64_t>(duration.count());
}

double ratio(std::uint64_t part, double whole) { return whole == 0 ? 0 : static_cast<double>(part) / whole; }

std::string secondsText(std::int64_t seconds) { return seconds > 0 ? base::Time::Unix(seconds).Text() : ""; }

// A record that names its engine or source stands before the one that sums up the rest.
bool standsBefore(const usageRecord& a, const usageRecord& b) {
    auto place = [](const usageRecord& record) {
        return std::tuple(std::string_view(record.Model), record.Engine.empty(),
                          std::string_view(record.Engine), record.Source.empty(),
                          std::string_view(record.Source));
    };
    return place(a) < place(b);
}

usageModel summarise(const usageRecord& record, std::uint64_t totalRequests) {
    return {
        .Model = record.Model,
        .Engine = record.Engine,
        .Source = record.Source,
        .Requests = record.Requests,
        .Failures = record.Failures,
        .PromptTokens = record.PromptTokens,
        .EvalTokens = record.EvalTokens,
        .TotalTokens = record.PromptTokens + record.EvalTokens,
        .TokensPerSecond = ratio(record.EvalTokens, record.EvalDurationNanos / 1e9),
        .MeanTTFTMillis = ratio(record.TTFTNanos, record.Requests) / 1e6,
        .UsageSharePercent = ratio(record.Requests, totalRequests) * 100,
        .FirstSeen = secondsText(record.FirstSeenUnix),
        .LastUsed = secondsText(record.LastUsedUnix),
    };
}

}  // namespace

std::string usageKey(std::string_view model, std::string_view engine, std::string_view source) {
    std::string key(model);
    if (!engine.empty() || !source.empty()) key.append(1, separator).append(engine);
    if (!source.empty()) key.append(1, separator).append(source);
    return key;
}

usageKeyParts splitUsageKey(std::string_view key) {
    constexpr std::string_view mark(&separator, 1);
    auto model = text::Cut(key, mark);
    if (!model) return {.Model = std::string(key)};
    auto engine = text::Cut(model->second, mark);
    if (!engine) return {.Model = std::string(model->first), .Engine = std::string(model->second)};
    return {std::string(model->first), std::string(engine->first), std::string(engine->second)};
}

usageStore::usageStore(std::string path) : path(std::move(path)) { load(); }

usageStore::~usageStore() {
    ending.Cancel();
    if (flusher.joinable()) flusher.join();
    (void)flush();  // nobody is left to try again
}

void usageStore::load() {
    if (path.empty()) return;
    auto text = files::Read(path);
    if (!text && text.error().Is(base::ErrNotExist)) return;
    auto list = text ? json::Read<std::vector<usageRecord>>(*text) : text.error();
    if (!list) {
        base::log::Warn("usage counters unreadable; counting anew", {{"path", path}, {"error", list.error()}});
        (void)files::Rename(path, path + ".corrupt");  // where it must stay, the next write replaces it
        return;
    }
    for (auto& record : *list) {
        auto key = usageKey(record.Model, record.Engine, record.Source);
        records.insert_or_assign(std::move(key), std::move(record));
    }
}

usageRecord& usageStore::findLocked(std::string_view model, std::string_view engine, std::string_view source) {
    auto now = base::Time::Now().UnixSeconds();
    auto [found, added] = records.try_emplace(usageKey(model, engine, source));
    auto& record = found->second;
    if (added) {
        record.Model = model;
        record.Engine = engine;
        record.Source = source;
        record.FirstSeenUnix = now;
    }
    record.LastUsedUnix = now;
    dirty = true;
    return record;
}

void usageStore::record(std::string_view model, std::string_view engine, std::string_view source,
                        std::uint64_t promptTokens, std::uint64_t evalTokens,
                        std::chrono::nanoseconds evalDuration, std::optional<std::chrono::nanoseconds> ttft) {
    if (model.empty()) return;
    std::lock_guard lock(mu);
    auto& record = findLocked(model, engine, source);
    record.Requests++;
    record.PromptTokens += promptTokens;
    record.EvalTokens += evalTokens;
    record.EvalDurationNanos += notNegative(evalDuration);
    if (!ttft) return;
    record.TTFTNanos += notNegative(*ttft);
    record.LatencyBuckets[bucketOf(notNegative(*ttft))]++;
}

void usageStore::recordFailure(std::string_view model, std::string_view engine, std::string_view source) {
    if (model.empty()) return;
    std::lock_guard lock(mu);
    findLocked(model, engine, source).Failures++;
}

base::Result<> usageStore::flush() {
    std::lock_guard one(writing);
    std::vector<usageRecord> copies;
    {
        std::lock_guard lock(mu);
        if (!dirty || path.empty()) return {};
        for (const auto& [key, record] : records) copies.push_back(record);
        dirty = false;
    }
    std::ranges::sort(copies, standsBefore);
    auto written = files::WriteAtomic(path, json::Write(copies, {.Indent = 2}), config::UsageFile.Options());
    if (!written) {
        std::lock_guard lock(mu);
        dirty = true;
    }
    return written;
}

void usageStore::startFlusher(std::chrono::nanoseconds period) {
    if (period.count() <= 0) return;
    flusher = std::jthread([this, period] {
        while (ending.Sleep(period))
            if (auto written = flush(); !written)
                base::log::Debug(fmt::format("usage flush failed: {}", written.error().Text()));
    });
}

usageSummary usageStore::summary() const {
    std::lock_guard lock(mu);
    usageSummary sum;
    latencyBuckets latency{};
    std::uint64_t ttft = 0;
    for (const auto& [key, record] : records) {
        sum.TotalRequests += record.Requests;
        sum.TotalFailures += record.Failures;
        sum.PromptTokens += record.PromptTokens;
        sum.EvalTokens += record.EvalTokens;
        ttft += record.TTFTNanos;
        for (std::size_t i = 0; i < latency.size(); i++) latency[i] += record.LatencyBuckets[i];
    }
    sum.TotalTokens = sum.PromptTokens + sum.EvalTokens;
    sum.MeanTTFTMillis = ratio(ttft, sum.TotalRequests) / 1e6;
    for (std::size_t i = 0; i < latency.size(); i++)
        sum.Latency.Buckets.push_back({.Label = std::string(latencySteps[i].Label),
                                       .Count = latency[i],
                                       .Percent = ratio(latency[i], sum.TotalRequests) * 100});
    for (const auto& [key, record] : records) sum.Models.push_back(summarise(record, sum.TotalRequests));
    std::ranges::sort(sum.Models, [](const usageModel& a, const usageModel& b) {
        return std::tie(b.Requests, a.Model, a.Engine, a.Source) <
               std::tie(a.Requests, b.Model, b.Engine, b.Source);
    });
    return sum;
}

std::map<std::string, telemetryCounts> usageStore::cumulative() const {
    std::lock_guard lock(mu);
    std::map<std::string, telemetryCounts> counts;
    for (const auto& [key, record] : records)
        counts[key] = {
            .Requests = static_cast<std::int64_t>(record.Requests),
            .Failures = static_cast<std::int64_t>(record.Failures),
            .PromptTokens = static_cast<std::int64_t>(record.PromptTokens),
            .EvalTokens = static_cast<std::int64_t>(record.EvalTokens),
            .EvalDurationMS = static_cast<std::int64_t>(record.EvalDurationNanos / 1'000'000),
            .TTFTMillis = static_cast<std::int64_t>(record.TTFTNanos / 1'000'000),
        };
    return counts;
}

base::Time usageStore::earliestUse() const {
    std::lock_guard lock(mu);
    std::int64_t earliest = 0;
    for (const auto& [key, record] : records)
        if (record.FirstSeenUnix > 0 && (earliest == 0 || record.FirstSeenUnix < earliest))
            earliest = record.FirstSeenUnix;
    return earliest == 0 ? base::Time() : base::Time::Unix(earliest).Local();
}

std::unique_ptr<usageStore> newUsageStore() {
    auto home = files::Home();
    return std::make_unique<usageStore>(home ? files::Join(*home, ".kovowenlo/usage.json") : "");
}

}  // namespace orchestrator
