// For debugging the relay: a copy of every chat and generate request, each with a script that sends it again.
#pragma once
#include <atomic>
#include <cstdint>
#include <string>
#include <string_view>

#include "base/error.h"

namespace orchestrator {

// Safe to use from several threads.
class inferenceRequestLogger {
public:
    // The copies go into `dir`; the scripts ask `engine`, "http://127.0.0.1:11434".
    inferenceRequestLogger(std::string dir, std::string engine)
        : dir(std::move(dir)), engine(std::move(engine)) {}

    // Failures are only logged.
    void log(std::string_view route, std::string_view method, std::string_view contentType,
             std::string_view body);

    const std::string dir;

private:
    const std::string engine;
    std::atomic<std::uint64_t> counter = 0;
};

}  // namespace orchestrator
