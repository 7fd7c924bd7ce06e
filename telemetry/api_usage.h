// How often each of the engine's routes was asked, until that is reported.
#pragma once
#include <cstdint>
#include <map>
#include <mutex>
#include <string>
#include <string_view>

#include "base/json.h"

namespace orchestrator {

struct apiCounter {
    std::int64_t Requests = 0;
    std::int64_t Errors = 0;
};
constexpr auto JsonFields(const apiCounter&) {
    return std::tuple{
        json::Field("Requests", &apiCounter::Requests),
        json::Field("Errors", &apiCounter::Errors),
    };
}
using apiCounters = std::map<std::string, apiCounter, std::less<>>;  // by route

// Safe to use from several threads; only one of them may flush.
class apiUsage {
public:
    // Empty: counts in memory only.
    explicit apiUsage(std::string path);

    void record(std::string_view route, std::int64_t requests, std::int64_t errors);
    apiCounters take();  // leaves nothing
    void restore(const apiCounters& taken);
    void flush();  // writes the file when something changed

private:
    void addLocked(std::string_view route, const apiCounter& more);

    const std::string path;

    // Guarded by mu.
    std::mutex mu;
    apiCounters counts;
    bool dirty = false;
};

}  // namespace orchestrator
