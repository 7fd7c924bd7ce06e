// The page's choosers. Each waits for the person, and gives the page's answer as JSON: null for every failure.
#pragma once
#include <span>
#include <string>

#include "base/context.h"

namespace app {

std::string SelectFiles(base::Context& ctx);
std::string SelectMediaFiles(base::Context& ctx);
std::string SelectUploadFiles(base::Context& ctx, bool several);
std::string SelectWorkingDirectory(base::Context& ctx);

// What the first two make of the chosen paths. Files of another kind, or too large, are left out.
std::string ReadSupportedFiles(std::span<const std::string> paths);
std::string ReadMediaFiles(std::span<const std::string> paths);
// Also media. The others come without their content, so that the page can say that they are left out.
std::string ReadDroppedFiles(std::span<const std::string> paths);

}  // namespace app
