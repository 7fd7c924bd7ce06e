// How much each of the cloud's models can read at once, which tells a run when to compact.
#pragma once
#include <cstdint>
#include <mutex>
#include <string>
#include <vector>

#include "base/context.h"

namespace ui {

// Asks the engine until it has once named some models. Safe to use from several threads.
class ContextLengths {
public:
    // In tokens; 0 when it is not known. Waits three seconds at most.
    std::int64_t ServerlessContextLength(base::Context& ctx, std::string_view model);

private:
    using lengths = std::vector<std::pair<std::string, std::int64_t>>;
    lengths known(base::Context& ctx);

    // Guarded by mutex.
    std::mutex mutex;
    lengths snapshot;
};

}  // namespace ui
