#include "telemetry/api_usage.h"

#include "base/files.h"
#include "base/log.h"
#include "config/home.h"

namespace orchestrator {
namespace {

constexpr std::size_t mostRoutes = 128;

}  // namespace

apiUsage::apiUsage(std::string path) : path(std::move(path)) {
    if (this->path.empty()) return;
    if (auto text = files::Read(this->path))
        if (auto read = json::Read<apiCounters>(*text)) counts = *std::move(read);
}

void apiUsage::addLocked(std::string_view route, const apiCounter& more) {
    auto found = counts.find(route);
    if (found == counts.end()) {
        if (counts.size() >= mostRoutes) return;
        found = counts.emplace(route, apiCounter()).first;
    }
    found->second.Requests += more.Requests;
    found->second.Errors += more.Errors;
    dirty = true;
}

void apiUsage::record(std::string_view route, std::int64_t requests, std::int64_t errors) {
    if (route.empty()) return;
    std::lock_guard lock(mu);
    addLocked(route, {requests, errors});
}

apiCounters apiUsage::take() {
    std::lock_guard lock(mu);
    if (!counts.empty()) dirty = true;
    return std::exchange(counts, {});
}

void apiUsage::restore(const apiCounters& taken) {
    std::lock_guard lock(mu);
    for (const auto& [route, counter] : taken) addLocked(route, counter);
}

void apiUsage::flush() {
    std::string text;
    {
        std::lock_guard lock(mu);
        if (path.empty() || !dirty) return;
        text = json::Write(counts, {.Indent = 2});
        dirty = false;
    }
    auto written = files::WriteAtomic(path, text, config::RouteUsageFile.Options());
    if (written) return;
    base::log::Debug("api usage counters not persisted", {{"error", written.error()}});
    std::lock_guard lock(mu);
    dirty = true;
}

}  // namespace orchestrator
