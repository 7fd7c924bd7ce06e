// Whether a model takes pictures.
#pragma once
#include <mutex>
#include <optional>
#include <string>

#include "base/context.h"
#include "sdk/models.h"

namespace ui {

// Safe to use from several threads.
class Vision {
public:
    // `told` is the page's word, which holds. False too when the engine does not answer.
    bool ModelAcceptsImages(base::Context& ctx, const std::string& model, std::optional<bool> told);

private:
    base::Result<std::vector<sdk::ServerlessModel>> cloudModels(base::Context& ctx);
    bool cloudModelHasVision(base::Context& ctx, const std::string& name);

    // Guarded by mutex, which is not held while the engine is asked.
    std::mutex mutex;
    std::vector<sdk::ServerlessModel> models;
    base::Context::Clock::time_point freshUntil;
};

}  // namespace ui
