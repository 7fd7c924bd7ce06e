// Files that are open already, for who must not find them by their path a second time.
#pragma once
#include <string>
#include <string_view>

#include "base/descriptor.h"
#include "base/files/files.h"

namespace base::files {

// In both, `path` only names the file in errors.
Result<std::string> ReadUpTo(int file, std::size_t size,
                             const std::string& path = {});  // fewer only at its end
Result<> WriteAll(int file, const std::string& path, std::string_view data);

// New, empty and the owner's alone. It stays until somebody removes it.
struct TemporaryFile {
    std::string Path;
    Descriptor File;
};
Result<TemporaryFile> MakeTemporaryFile(std::string_view prefix, std::string_view suffix = {});

}  // namespace base::files
