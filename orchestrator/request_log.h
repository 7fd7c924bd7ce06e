// For debugging the relay: a copy of every chat and generate request, each with a script that sends it again.
#pragma once
#include <atomic>
#include <cstdint>
#include <memory>
#include <string>
#include <string_view>

#include "net/server/server.h"

namespace orchestrator {

// Safe to use from several threads.
class inferenceRequestLogger {
public:
    // The copies go into `dir`; the scripts ask `engine`, "http://127.0.0.1:11434".
    inferenceRequestLogger(std::string dir, std::string engine)
        : Dir(std::move(dir)), engine(std::move(engine)) {}

    // Failures are only logged.
    void Log(std::string_view route, std::string_view method, std::string_view contentType,
             std::string_view body);

    const std::string Dir;

private:
    const std::string engine;
    std::atomic<std::uint64_t> counter = 0;
};

// For the engine at `address`. Null unless the debug setting asks for one.
base::Result<std::unique_ptr<inferenceRequestLogger>> initRequestLogging(const std::string& address);
net::Layer withInferenceRequestLogging(inferenceRequestLogger& logger, std::string route);

}  // namespace orchestrator
