// A picture as a tool's result, within what a model takes.
#pragma once
#include "assistant/tool.h"

namespace tools {

inline constexpr std::size_t MaxImageFileBytes = 64u << 20;

bool IsImagePath(std::string_view path);
base::Result<> RejectLargeImage(std::uint64_t size, std::string_view name);
// The one picture of the result has at most 3,932,160 bytes and 2,000 pixels on either side.
base::Result<assistant::ToolResult> ReadImageResult(std::string bytes, std::string_view name);

}  // namespace tools
