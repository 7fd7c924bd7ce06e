/*
 * Has "open -R" select the item in the Finder, and returns the tool's own message when that fails.
 */
#include "platform/file_manager.h"

#include "base/process/process.h"
#include "base/text.h"

namespace platform {

base::Result<> RevealInFileManager(base::Context& ctx, const std::string& path) {
    const auto ended = TRY(base::Run(ctx, {.Arguments = {"open", "-R", path}}));
    if (ended.Status != 0) return base::Error("open: " + std::string(text::Trim(ended.Errors)));
    return {};
}

}  // namespace platform
