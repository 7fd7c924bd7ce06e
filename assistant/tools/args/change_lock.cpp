#include "assistant/tools/args/change_lock.h"

#include <fmt/format.h>

#include "base/files/folders.h"

#if defined(__APPLE__)
#define st_mtim st_mtimespec
#endif

namespace tools {
namespace {

std::string placeOf(const std::string& workingDir, const std::string& path) {
    return path.starts_with('/') ? path : files::Join(workingDir, path);
}

}  // namespace

std::optional<base::FolderLock> LockForChange(const std::string& workingDir, const std::string& path) {
    const auto file = placeOf(workingDir, path);
    // Taking the lock would make the folder.
    if (!files::IsFolder(std::string(files::Folder(file)))) return std::nullopt;
    auto lock = base::FolderLock::TakeFor(file);
    return lock ? std::optional(*std::move(lock)) : std::nullopt;
}

FileThen::FileThen(const std::string& workingDir, const std::string& path)
    : name(path), file(placeOf(workingDir, path)) {
    (void)::lstat(file.c_str(), &then);  // nothing there is an answer too
}

base::Result<> FileThen::CheckUnchanged() const {
    struct ::stat now = {};
    (void)::lstat(file.c_str(), &now);
    if (now.st_ino == then.st_ino && now.st_size == then.st_size && now.st_mtim.tv_sec == then.st_mtim.tv_sec &&
        now.st_mtim.tv_nsec == then.st_mtim.tv_nsec)
        return {};
    return base::Error(name +
                       " was changed just now by the user or another program, so nothing was written. Read it "
                       "again, and then repeat this");
}

std::string NoteIfOpenElsewhere(const std::string& workingDir, const std::string& path) {
    const auto file = placeOf(workingDir, path);
    const auto folder = files::Folder(file), own = files::Base(file);
    for (const auto& sign : {fmt::format(".~lock.{}#", own), fmt::format("~${}", own)})
        if (files::Exists(files::Join(folder, sign)))
            return fmt::format(
                "\n\n{} seems to be open in another program, which doesn't show this change and would "
                "undo it when it saves. Tell the user to open the file anew.",
                own);
    return "";
}

}  // namespace tools
