// What the engine has answered since it started, for each model; every record also goes to the usage store.
#pragma once
#include <string_view>

namespace sdk {
struct Metrics;
}

namespace orchestrator {

// Safe to use from several threads. `engine` is empty for cloud requests.
class liveStats {
public:
    void record(std::string_view model, std::string_view engine, std::string_view source,
                const sdk::Metrics& metrics);
    void recordFailure(std::string_view model, std::string_view engine, std::string_view source);
};

}  // namespace orchestrator
