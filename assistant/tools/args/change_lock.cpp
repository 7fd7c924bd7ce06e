#include "assistant/tools/args/change_lock.h"

#include "base/files/folders.h"

namespace tools {

std::optional<base::FolderLock> LockForChange(const std::string& workingDir, const std::string& path) {
    const auto file = path.starts_with('/') ? path : files::Join(workingDir, path);
    // Taking the lock would make the folder.
    if (!files::IsFolder(std::string(files::Folder(file)))) return std::nullopt;
    auto lock = base::FolderLock::TakeFor(file);
    return lock ? std::optional(*std::move(lock)) : std::nullopt;
}

}  // namespace tools
