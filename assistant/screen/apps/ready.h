// Waits for an application that was just opened.
#pragma once
#include "assistant/screen/access/driver.h"

namespace screen {

struct ReadyLimits {
    std::chrono::milliseconds Answer = std::chrono::seconds(15);
    std::chrono::milliseconds Window = std::chrono::seconds(3);   // from its first answer: some never open one
    std::chrono::milliseconds Silence = std::chrono::seconds(3);  // from its first window: some never answer
};

struct StartedApp {
    AXApp App{};
    bool HasWindow = false;
    bool Answers = true;
};

// ErrAXUnavailable, at once, where no application's controls can be read.
base::Result<StartedApp> WaitReady(base::Context& ctx, AXDriver& driver, std::string_view name,
                                   ReadyLimits limits = {});

}  // namespace screen
