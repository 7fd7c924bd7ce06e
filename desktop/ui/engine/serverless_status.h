// The engine's copy of the cloud's catalogue of models.
#pragma once
#include "base/context.h"
#include "sdk/models.h"

namespace ui {

base::Result<sdk::ServerlessStatusResponse> FetchServerlessStatus(base::Context& ctx,
                                                                  std::chrono::seconds limit,
                                                                  std::size_t mostBytes);

}  // namespace ui
