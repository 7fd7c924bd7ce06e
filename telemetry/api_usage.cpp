/*
 * Counts requests and errors by route in memory and merges them into a file that other engines may
 * share. Record adds to `unwritten`, Pending shows the file and `unwritten` together, Settle
 * subtracts what was reported, and Flush carries the difference into the file. Where both mutexes
 * are needed, `writing` is taken before `mutex`.
 */
#include "telemetry/api_usage.h"

#include "base/files/state_file.h"
#include "base/log.h"
#include "config/home.h"

namespace telemetry {
namespace {

constexpr std::size_t mostRoutes = 128;

void add(APICounters& to, const APICounters& more, int sign = 1) {
    for (const auto& [route, counter] : more) {
        to[route].Requests += sign * counter.Requests;
        to[route].Errors += sign * counter.Errors;
    }
}

// What is left to report once `changes` are made.
void update(APICounters& counts, const APICounters& changes) {
    add(counts, changes);
    // 5 requests stored and -5 settled leave 0, so the route goes. Doing this first keeps spent
    // routes from taking up the 128 places; what is still over is cut from the end of the
    // alphabet.
    std::erase_if(counts, [](const auto& entry) { return entry.second.Requests <= 0; });
    while (counts.size() > mostRoutes) counts.erase(std::prev(counts.end()));
}

}  // namespace

void APIUsage::Record(std::string_view route, std::int64_t requests, std::int64_t errors) {
    if (route.empty()) return;
    std::lock_guard lock(mutex);
    auto found = unwritten.find(route);
    if (found == unwritten.end()) {
        if (unwritten.size() >= mostRoutes) return;
        found = unwritten.emplace(route, APICounter()).first;
    }
    found->second.Requests += requests;
    found->second.Errors += errors;
}

APICounters APIUsage::Pending() {
    std::lock_guard one(writing);
    // What is in a file that can't be read waits for a later report.
    auto counts = path.empty() ? APICounters() : files::ReadState<APICounters>(path).value_or(APICounters());
    std::lock_guard lock(mutex);
    update(counts, unwritten);
    return counts;
}

void APIUsage::Settle(const APICounters& reported) {
    std::lock_guard lock(mutex);
    add(unwritten, reported, -1);
}

void APIUsage::Flush() {
    if (path.empty()) return;
    std::lock_guard one(writing);
    std::unique_lock lock(mutex);
    const auto changes = std::exchange(unwritten, {});
    // Record need not wait for the disk, while `writing` keeps Pending from looking when the
    // counts are in neither place.
    lock.unlock();
    if (changes.empty()) return;

    const auto written = files::ChangeState<APICounters>(path, config::RouteUsageFile.Options(),
                                                         [&](APICounters& counts) { update(counts, changes); });
    if (written) return;
    base::log::Debug("api usage counters not persisted", {{"error", written.error()}});
    lock.lock();
    // Added, not assigned, because Record may have counted meanwhile.
    add(unwritten, changes);
}

}  // namespace telemetry
