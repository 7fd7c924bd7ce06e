// While it lives, the process's log is kept here, debug lines too.
#pragma once
#include <mutex>
#include <string>

#include "base/log.h"

namespace test {

class Log {
public:
    Log() {
        const auto keep = [this](std::string_view line) {
            std::lock_guard lock(mutex);
            lines += line;
        };
        base::log::Configure({.Level = base::log::LevelDebug, .Sink = keep});
    }
    ~Log() { base::log::Configure({}); }

    std::string Text() const {
        std::lock_guard lock(mutex);
        return lines;
    }

private:
    mutable std::mutex mutex;
    std::string lines;
};

}  // namespace test
