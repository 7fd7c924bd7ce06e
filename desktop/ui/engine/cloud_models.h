// What the cloud says of its models: how much each can read at once, which tells a run when to compact, and
// whether it takes pictures.
#pragma once
#include <cstdint>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

#include "base/context.h"
#include "sdk/models.h"

namespace ui {

// Asks the engine again for a model that it does not know, and each minute. Safe to use from several threads.
class CloudModels {
public:
    // In tokens; 0 when it is not known. Waits three seconds at most.
    std::int64_t ServerlessContextLength(base::Context& ctx, std::string_view model);
    // `told` is the page's word, which holds. False too when the engine does not answer.
    bool ModelAcceptsImages(base::Context& ctx, const std::string& model, std::optional<bool> told);

private:
    std::optional<sdk::ServerlessModel> find(base::Context& ctx, std::string_view name,
                                             std::chrono::seconds patience);
    std::optional<sdk::ServerlessModel> findLocked(std::string_view name) const;

    // Guarded by mutex, which is not held while the engine is asked.
    std::mutex mutex;
    std::vector<sdk::ServerlessModel> models;
    base::Context::Clock::time_point freshUntil;
};

}  // namespace ui
