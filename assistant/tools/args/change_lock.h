// Keeps agents that work side by side from undoing each other's changes.
#pragma once
#include <optional>
#include <string>

#include "base/files/file_lock.h"

namespace tools {

// Held from the reading of a file until it is written again, by every tool that changes one. None where the
// folder is missing or can't be locked. `path` has been found to lie inside.
std::optional<base::FolderLock> LockForChange(const std::string& workingDir, const std::string& path);

}  // namespace tools
