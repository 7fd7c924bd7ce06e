// How often each of the engine's routes was asked, until that is reported.
#pragma once
#include <cstdint>
#include <map>
#include <mutex>
#include <string>
#include <string_view>

#include "base/json/json.h"

namespace telemetry {

struct APICounter {
    std::int64_t Requests = 0;
    std::int64_t Errors = 0;
};
constexpr auto JsonFields(const APICounter&) {
    return json::Fields{
        json::Field("Requests", &APICounter::Requests),
        json::Field("Errors", &APICounter::Errors),
    };
}
using APICounters = std::map<std::string, APICounter, std::less<>>;  // by route

// Safe to use from several threads. Other engines may count into the same file.
class APIUsage {
public:
    // Empty: counts in memory only.
    explicit APIUsage(std::string path) : path(std::move(path)) {}

    void Record(std::string_view route, std::int64_t requests, std::int64_t errors);
    APICounters Pending();  // what no engine has reported yet
    void Settle(const APICounters& reported);
    void Flush();  // writes the file when something changed

private:
    const std::string path;

    std::mutex writing;  // while it is free, every count is either in the file or in `unwritten`

    // Guarded by mutex.
    std::mutex mutex;
    APICounters unwritten;  // to be added to the file; below zero for what was reported out of it
};

}  // namespace telemetry
