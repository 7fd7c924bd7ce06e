// For files that several programs, or several threads, read, change and write back.
#pragma once
#include <string>

#include "base/descriptor.h"

namespace base {

// While it lives, nobody else holds the lock of the same folder: in this process or in another. Held only for
// as long as reading and writing takes; the system releases it when the process dies.
class FolderLock {
public:
    // Waits for its turn. Makes the folder when it is missing.
    static Result<FolderLock> Take(const std::string& folder);

private:
    explicit FolderLock(Descriptor folder) : folder(std::move(folder)) {}
    Descriptor folder;
};

}  // namespace base
