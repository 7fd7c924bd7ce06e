// The document in which a cloud lists its models: the maker's, and those of other providers.
#pragma once
#include <cstddef>
#include <string_view>

#include "sdk/models.h"

namespace orchestrator {

inline constexpr std::size_t mostModels = 512;  // those that follow are left out

base::Result<sdk::ServerlessStatusResponse> readModelDocument(std::string_view text);

}  // namespace orchestrator
