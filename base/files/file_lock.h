// For files that several programs, or several threads, read, change and write back.
#pragma once
#include <string>

#include "base/descriptor.h"

namespace base {

// While it lives, nobody else holds the lock of the same folder: in this process or in another. Held only for
// as long as reading and writing takes; the system releases it when the process dies.
class FolderLock {
public:
    // For the folder in which the file lies; a link counts as the file it leads to. Waits for its turn, and
    // makes the folder when it is missing. Who holds it already would wait for ever.
    static Result<FolderLock> TakeFor(const std::string& file, mode_t folderMode = 0755);

private:
    explicit FolderLock(Descriptor folder) : folder(std::move(folder)) {}
    Descriptor folder;
};

}  // namespace base
