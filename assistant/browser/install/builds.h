// Our own build of the browser: downloaded from the release server, and kept up to date.
#pragma once
#include <functional>
#include <memory>
#include <string>

#include "assistant/browser/install/progress.h"
#include "base/context.h"
#include "base/hold.h"

namespace browser {

// Safe to use from several threads. Its end stops a download.
class Builds {
public:
    virtual ~Builds() = default;

    virtual std::string Program() const = 0;  // of the newest one; empty when none is installed
    // Installs one when there is none, or looks for a newer one once a day. Returns at once.
    virtual void Prepare() = 0;
    virtual base::Result<std::string> Await(base::Context& ctx) = 0;  // Prepare, then the program
    virtual EngineState State() const = 0;
    virtual base::Hold OnChange(
        std::function<void()> changed) = 0;  // of State; one at a time, and it must not wait
};

std::shared_ptr<Builds> NewBuilds(std::string folder, std::string manifestAddress);

}  // namespace browser
