/*
 * Counts requests, failures, tokens and times per model, engine and source, and keeps the totals
 * in a file. Each count goes into two maps under one mutex: `records`, from which the summaries
 * are made, and `unwritten`, which holds what the file still lacks. Flush adds the latter to
 * whatever the file holds by then, and takes the result back as the new `records`. It runs at
 * construction to load the file, periodically once StartFlusher is called, and a last time in the
 * destructor.
 */
#include "telemetry/usage_store.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/files/state_file.h"
#include "base/log.h"
#include "base/text.h"
#include "config/home.h"

namespace telemetry {
namespace {

// ASCII's unit separator, a control character not expected in a name.
constexpr char separator = 0x1F;

struct latencyStep {
    std::uint64_t Bound;  // whole milliseconds, included
    std::string_view Label;
};
// Bounds must rise, since the first that fits is taken. The last one fits any value, so a bucket
// is always found.
constexpr std::array<latencyStep, std::tuple_size_v<LatencyCounts>> latencySteps{{
    {100, "<= 100ms"},
    {250, "<= 250ms"},
    {500, "<= 500ms"},
    {1000, "<= 1s"},
    {2500, "<= 2.5s"},
    {5000, "<= 5s"},
    {UINT64_MAX, "> 5s"},
}};

// Compares whole milliseconds, rounded down: 100.9 ms still falls in the first bucket, 101 ms in
// the second.
std::size_t bucketOf(std::uint64_t nanos) {
    auto found = std::ranges::find_if(latencySteps,
                                      [&](const latencyStep& step) { return nanos / 1'000'000 <= step.Bound; });
    return static_cast<std::size_t>(found - latencySteps.begin());
}

// A negative duration would turn into a huge unsigned number and spoil the sum for good.
std::uint64_t notNegative(std::chrono::nanoseconds duration) {
    return duration.count() < 0 ? 0 : static_cast<std::uint64_t>(duration.count());
}

// Gives 0 where there is nothing to divide by, as for a model that has only failed, instead of NaN
// or infinity.
double ratio(std::uint64_t part, double whole) { return whole == 0 ? 0 : static_cast<double>(part) / whole; }

std::string secondsText(std::int64_t seconds) { return seconds > 0 ? base::Time::Unix(seconds).Text() : ""; }

// A record that names its engine or source stands before the one that sums up the rest.
bool standsBefore(const UsageRecord& a, const UsageRecord& b) {
    // false sorts before true, so for one model a named engine precedes the empty one, where plain
    // text order would put the empty one first. The views point into the records and last only for
    // the comparison.
    auto place = [](const UsageRecord& record) {
        return std::tuple(std::string_view(record.Model), record.Engine.empty(),
                          std::string_view(record.Engine), record.Source.empty(),
                          std::string_view(record.Source));
    };
    return place(a) < place(b);
}

void add(UsageRecords& records, const UsageRecord& more) {
    // A new key takes over the whole record, times included, and is done; adding to it as well
    // would count it twice.
    const auto [found, isFirst] = records.try_emplace(UsageKey(more.Model, more.Engine, more.Source), more);
    if (isFirst) return;
    auto& sum = found->second;
    sum.Requests += more.Requests;
    sum.Failures += more.Failures;
    sum.PromptTokens += more.PromptTokens;
    sum.EvalTokens += more.EvalTokens;
    sum.EvalDurationNanos += more.EvalDurationNanos;
    sum.TTFTNanos += more.TTFTNanos;
    sum.FirstSeenUnix = std::min(sum.FirstSeenUnix, more.FirstSeenUnix);
    sum.LastUsedUnix = std::max(sum.LastUsedUnix, more.LastUsedUnix);
    for (std::size_t i = 0; i < sum.LatencyBuckets.size(); i++) sum.LatencyBuckets[i] += more.LatencyBuckets[i];
}

void add(UsageRecords& records, const UsageRecords& more) {
    for (const auto& [key, record] : more) add(records, record);
}

using usageFile = std::vector<UsageRecord>;

UsageRecords recordsOf(const usageFile& file) {
    UsageRecords records;
    // A later record with the same key replaces the earlier one. Files written by addToFile have
    // one record per key.
    for (const auto& record : file) records[UsageKey(record.Model, record.Engine, record.Source)] = record;
    return records;
}

// Gives what the file holds afterwards.
base::Result<usageFile> addToFile(const std::string& path, const UsageRecords& more) {
    // With nothing to add the file is only read, not rewritten. This is how the constructor loads
    // it.
    if (more.empty()) return files::ReadState<usageFile>(path);
    return files::ChangeState<usageFile>(path, config::UsageFile.Options(), [&](usageFile& file) {
        // Works on the content handed in here, not on the store's own copy, so counts that others
        // have added since the last read are kept.
        auto records = recordsOf(file);
        add(records, more);
        file.clear();
        for (auto& [key, record] : records) file.push_back(std::move(record));
        std::ranges::sort(file, standsBefore);
    });
}

// For example, 5 tokens evaluated in 2 ms give 2500 tokens per second, and 3 of 4 requests a share
// of 75 percent.
UsageModel summarise(const UsageRecord& record, std::uint64_t totalRequests) {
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

std::string UsageKey(std::string_view model, std::string_view engine, std::string_view source) {
    std::string key(model);
    // An empty engine still gets its separator when a source follows, so the source stays in third
    // place. "m" alone remains "m", and "m" with only the source "cloud" has two separators in a
    // row.
    if (!engine.empty() || !source.empty()) key.append(1, separator).append(engine);
    if (!source.empty()) key.append(1, separator).append(source);
    return key;
}

// Reverses UsageKey: parts that the key lacks come back empty.
UsageKeyParts SplitUsageKey(std::string_view key) {
    constexpr std::string_view mark(&separator, 1);
    auto model = text::Cut(key, mark);
    if (!model) return {.Model = std::string(key)};
    auto engine = text::Cut(model->second, mark);
    if (!engine) return {.Model = std::string(model->first), .Engine = std::string(model->second)};
    return {std::string(model->first), std::string(engine->first), std::string(engine->second)};
}

// Nothing is unwritten yet, so this Flush only loads. On failure the store starts from empty
// counters and still works; later flushes try the file again.
UsageStore::UsageStore(std::string path) : Path(std::move(path)) {
    if (auto read = Flush(); !read) base::log::Warn("usage counters unreadable", {{"error", read.error()}});
}

UsageStore::~UsageStore() {
    // Cancelling wakes the flusher from its sleep, and joining makes sure it no longer uses
    // members about to be destroyed. Only then does the last Flush pick up what came in since the
    // previous one.
    ending.Cancel();
    if (flusher.joinable()) flusher.join();
    (void)Flush();  // nobody is left to try again
}

void UsageStore::count(UsageRecord one) {
    // Usage without a model name is dropped silently.
    if (one.Model.empty()) return;
    one.FirstSeenUnix = one.LastUsedUnix = base::Time::Now().UnixSeconds();
    std::lock_guard lock(mutex);
    // Both maps change under the same lock, so Flush can't see a count in one and miss it in the
    // other.
    add(records, one);
    add(unwritten, one);
}

void UsageStore::Record(std::string_view model, std::string_view engine, std::string_view source,
                        std::uint64_t promptTokens, std::uint64_t evalTokens,
                        std::chrono::nanoseconds evalDuration, std::optional<std::chrono::nanoseconds> ttft) {
    UsageRecord one{.Model = std::string(model),
                    .Engine = std::string(engine),
                    .Source = std::string(source),
                    .Requests = 1,
                    .PromptTokens = promptTokens,
                    .EvalTokens = evalTokens,
                    .EvalDurationNanos = notNegative(evalDuration)};
    // Without a first token the request is counted, but in none of the latency buckets.
    if (ttft) {
        one.TTFTNanos = notNegative(*ttft);
        one.LatencyBuckets[bucketOf(one.TTFTNanos)] = 1;
    }
    count(std::move(one));
}

// Leaves Requests at 0, so failures don't enter the shares or averages.
void UsageStore::RecordFailure(std::string_view model, std::string_view engine, std::string_view source) {
    count({.Model = std::string(model),
           .Engine = std::string(engine),
           .Source = std::string(source),
           .Failures = 1});
}

base::Result<> UsageStore::Flush() {
    // Without a path the counters live in memory only, and that is no error.
    if (Path.empty()) return {};
    // One flush at a time: if two overlapped, the one with the older file content could finish
    // last and set `records` back. This lock is taken before `mutex`.
    std::lock_guard one(writing);
    std::unique_lock lock(mutex);
    // Takes the batch out, so that counts arriving during the write collect in a fresh map. The
    // mutex is released meanwhile, and recording doesn't wait for the disk.
    const auto counted = std::exchange(unwritten, {});
    lock.unlock();

    const auto file = addToFile(Path, counted);

    lock.lock();
    if (!file) {
        // Puts the batch back for the next attempt, together with what has arrived since.
        // `records` already includes both.
        add(unwritten, counted);
        return file.error();
    }
    records = recordsOf(*file);
    // The file lacks what was counted during the write. If it now says 5 and 2 more requests came
    // in meanwhile, the total must be 7.
    add(records, unwritten);
    return {};
}

// To be called at most once: assigning over a running thread would first wait for it, and it ends
// only when the store does. A period of zero or less starts no thread.
void UsageStore::StartFlusher(std::chrono::nanoseconds period) {
    if (period.count() <= 0) return;
    flusher = std::jthread([this, period] {
        while (ending.Sleep(period))
            if (auto written = Flush(); !written)
                base::log::Debug(fmt::format("usage flush failed: {}", written.error().Text()));
    });
}

UsageSummary UsageStore::Summary() const {
    std::lock_guard lock(mutex);
    UsageSummary sum;
    LatencyCounts latency{};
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
    // Needs a second pass, because each model's share depends on the total of all.
    for (const auto& [key, record] : records) sum.Models.push_back(summarise(record, sum.TotalRequests));
    std::ranges::sort(sum.Models, [](const UsageModel& a, const UsageModel& b) {
        // Requests are compared with a and b swapped, which puts the most used first; ties go by
        // model, engine and source in rising order.
        return std::tie(b.Requests, a.Model, a.Engine, a.Source) <
               std::tie(a.Requests, b.Model, b.Engine, b.Source);
    });
    return sum;
}

std::map<std::string, Counts> UsageStore::Cumulative() const {
    std::lock_guard lock(mutex);
    std::map<std::string, Counts> counts;
    // Rounds down to milliseconds after summing, so fractions add up: three requests of 0.4 ms
    // give 1, where rounding each would give 0.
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

base::Time UsageStore::EarliestUse() const {
    std::lock_guard lock(mutex);
    // 0 stands for none found yet, so records without a first use are passed over. If none has
    // one, the result is an unset time.
    std::int64_t earliest = 0;
    for (const auto& [key, record] : records)
        if (record.FirstSeenUnix > 0 && (earliest == 0 || record.FirstSeenUnix < earliest))
            earliest = record.FirstSeenUnix;
    return earliest == 0 ? base::Time() : base::Time::Unix(earliest).Local();
}

std::unique_ptr<UsageStore> NewUsageStore() {
    // If there is no path for the file, the empty one makes a store that never writes.
    return std::make_unique<UsageStore>(config::UsageFile.Path().value_or(""));
}

}  // namespace telemetry
