/*
 * Moves an undecodable state file to another name; if the rename fails, that error returns before
 * any warning.
 */
#include "base/files/state_file.h"

#include "base/log.h"

namespace base::files {

Result<> SetAside(const std::string& path, const Error& why) {
    TRY(Rename(path, path + ".corrupt"), "set a damaged file aside");
    log::Warn("a file could not be decoded and was set aside", {{"path", path + ".corrupt"}, {"error", why}});
    return {};
}

}  // namespace base::files
