// The files of a tar archive, without a copy.
#pragma once
#include <map>
#include <string>
#include <string_view>

#include "base/error.h"

namespace ui {

using ArchiveFiles = std::map<std::string, std::string_view, std::less<>>;  // "assets/main.js": its bytes

// The regular files, as views into `tar`. Reads what tar and CMake write: ustar, and both kinds of long names.
base::Result<ArchiveFiles> IndexArchive(std::string_view tar);

}  // namespace ui
