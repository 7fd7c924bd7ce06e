// A file that is written only where there is none.
#pragma once
#include <string>
#include <string_view>

#include "base/files.h"

namespace base::files {

// ErrExist when anything has that name, a link that leads nowhere too. No part of a file stays behind.
Result<> WriteNew(const std::string& path, std::string_view data, mode_t mode = 0644);

}  // namespace base::files
