/*
 * Climbs from a path to the root until a folder holds a ".git", be it folder, file or link; a
 * blank path has none.
 */
#include "assistant/settings/repository.h"

#include "base/files/files.h"
#include "base/text.h"

namespace assistant {

bool IsGitRepository(const std::string& path) {
    if (text::Trim(path).empty()) return false;
    const auto absolute = files::Absolute(path);
    if (!absolute) return false;
    for (auto folder = *absolute;; folder = files::Folder(folder)) {
        if (files::LStat(files::Join(folder, ".git"))) return true;
        if (folder == "/") return false;
    }
}

}  // namespace assistant
