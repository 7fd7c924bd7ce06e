#include "base/files/file_lock.h"

#include <sys/file.h>

#include "base/files/files.h"

namespace base {

Result<FolderLock> FolderLock::TakeFor(const std::string& file, mode_t folderMode) {
    const std::string folder(files::Folder(files::Resolve(file).value_or(file)));
    TRY(files::MakeFolders(folder, folderMode));
    Descriptor opened(::open(folder.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
    if (!opened.IsOpen()) return Error::System("open " + folder, errno);
    while (::flock(opened.Number(), LOCK_EX) != 0) {
        if (errno == EINTR) continue;
        // Some network file systems have no locks. Better to save without than not to save at all.
        if (errno == ENOTSUP || errno == ENOLCK || errno == EBADF) break;
        return Error::System("lock " + folder, errno);
    }
    return FolderLock(std::move(opened));
}

}  // namespace base
