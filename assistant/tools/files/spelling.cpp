#include "assistant/tools/files/spelling.h"

#include <fmt/format.h>

#include <algorithm>

#include "assistant/tool_batch.h"
#include "assistant/tools/args/workspace.h"
#include "base/text.h"

namespace tools {
namespace {

// One call may name the file by its whole path, and the next from the working directory.
std::string keyOf(const std::string& workingDir, const std::string& path) {
    return "written " + CleanWorkspacePath(workingDir, path).value_or(path);
}
std::string keyOf(const std::string& workingDir, const std::string& path, const std::string& typed) {
    return fmt::format("{} as {}", keyOf(workingDir, path), files::Base(MeantPath(workingDir, typed)));
}

}  // namespace

void NoteWritten(base::Context& ctx, const std::string& workingDir, const std::string& path,
                 const std::string& typed) {
    const auto batch = assistant::ToolBatchFrom(ctx);
    batch->Use(keyOf(workingDir, path));
    batch->Use(keyOf(workingDir, path, typed));
}

bool WasWrittenAsAnother(base::Context& ctx, const std::string& workingDir, const std::string& path,
                         const std::string& typed) {
    const auto batch = assistant::ToolBatchFrom(ctx);
    return batch->Use(keyOf(workingDir, path)) > 0 && batch->Use(keyOf(workingDir, path, typed)) == 0;
}

bool OnlyRespells(const std::string& workingDir, const std::string& from, const std::string& to) {
    if (text::Fold(files::Clean(from)) != text::Fold(files::Clean(to))) return false;
    const auto target = CleanWorkspacePath(workingDir, to);
    const auto root = OpenWorkingRoot(workingDir);
    const auto entries = target && root ? root->List(std::string(files::Folder(*target))) : ErrEscapes;
    return entries && std::ranges::none_of(*entries, [&](const files::Entry& entry) {
               return entry.Name == files::Base(*target);
           });
}

}  // namespace tools
