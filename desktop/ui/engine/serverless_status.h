// The engine's copy of the cloud's catalogue of models.
#pragma once
#include "base/context.h"
#include "sdk/models.h"

namespace ui {

// `model`: one that is asked about. A cloud without a list is taken to have it.
base::Result<sdk::ServerlessStatusResponse> FetchServerlessStatus(base::Context& ctx, std::string_view model,
                                                                  std::chrono::seconds limit,
                                                                  std::size_t mostBytes);

}  // namespace ui
