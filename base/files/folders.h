// Folders that others fill too: what is in them may be endless, and a name may be taken.
#pragma once
#include <climits>
#include <string>
#include <string_view>
#include <vector>

#include "base/files/files.h"

namespace base::files {

bool IsFolder(const std::string& path);  // or a link to one

// As List, but of a larger folder only `count` entries: those that the system gives first. Reading and sorting
// a million names takes seconds.
Result<std::vector<Entry>> ListAtMost(const std::string& folder, std::size_t count = 10'000);

// ErrExist when anything has that name, a link that leads nowhere too. No part of a file stays behind.
Result<> WriteNew(const std::string& path, std::string_view data, mode_t mode = 0644);

// Writes a new file STEM.EXT; when that name is taken, STEM-2.EXT, STEM-3.EXT… Gives its path. Nothing is ever
// replaced, and no part of a file stays behind. The folder must exist; `extension` has its dot. ErrExist
// when `most` names are taken.
Result<std::string> WriteUnderFreeName(const std::string& stem, std::string_view extension,
                                       std::string_view data, mode_t mode = 0644, int most = INT_MAX);

}  // namespace base::files
