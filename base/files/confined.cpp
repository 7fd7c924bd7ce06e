/*
 * Lets a path through when it stays in its folder with links followed, and hands it back with
 * those links unresolved.
 */
#include "base/files/confined.h"

#include "base/files/files.h"

namespace base::files {

Result<std::string> Confined(const std::string& folder, const std::string& path) {
    if (folder.empty()) return path;
    auto full = path.starts_with('/') ? path : TRY(Absolute(Join(folder, path)));
    // IsInside is also false for a path that can't be resolved, so a loop of links ends here too.
    if (!IsInside(folder, full)) return Error(ErrLeadsOut, full + " leads out of the project");
    return full;
}

}  // namespace base::files
