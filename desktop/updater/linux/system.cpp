#include <fcntl.h>
#include <fmt/format.h>
#include <unistd.h>

#include <cstdio>

#include "base/files/files.h"
#include "base/log.h"
#include "base/process/process.h"
#include "base/text.h"
#include "config/environment.h"
#include "desktop/updater/bundle.h"

namespace updater {
namespace {

// pkexec's own statuses.
constexpr int dismissed = 126, notAuthorized = 127;

}  // namespace

// pkexec words its question itself: another text would need a policy file that only a package can install.
base::Result<> RunScriptWithAuthorization(base::Context& ctx, Purpose purpose, const std::string& script) {
    base::log::Info(fmt::format("requesting right {}.{}", BundleIdentifier, purpose.Right));
    Command command{"/bin/sh", "-c", "{ " + script + "; } || exit 1"};
    if (::geteuid() != 0) command.insert(command.begin(), {"pkexec", "--disable-internal-agent"});
    const auto ended = TRY(base::Run(ctx, {.Arguments = std::move(command)}));
    if (ended.Status == dismissed) {
        base::log::Info(fmt::format("User cancelled authorization. Status = {}", ended.Status));
        return ErrNotAuthorized;
    }
    if (ended.Status == notAuthorized) {
        base::log::Info(fmt::format("failed to grant authorization. Status = {}", ended.Status));
        return ErrNotAuthorized;
    }
    if (ended.Status != 0)
        return base::Error(fmt::format("exit status {}: {}", ended.Status, text::Trim(ended.Errors)));
    return {};
}

// The folder too: the new bundle is unpacked there, and here no group of administrators may write to it.
base::Result<> ChownWithAuthorization(base::Context& ctx, const std::string& user) {
    const std::string folder(files::Folder(SystemWidePath));
    return RunWithAuthorization(ctx, ToInstall,
                                {{"chown", "-R", user, SystemWidePath}, {"chown", user, folder}});
}

base::Result<> Exchange(const std::string& one, const std::string& other) {
    if (::renameat2(AT_FDCWD, one.c_str(), AT_FDCWD, other.c_str(), RENAME_EXCHANGE) == 0) return {};
    return base::Error::System(fmt::format("exchange {} and {}", one, other), errno == EPERM ? EACCES : errno);
}

base::Result<std::string> UserCacheFolder() {
    if (auto folder = config::QuotedVar("XDG_CACHE_HOME"); folder.starts_with('/')) return folder;
    return TRY(files::Home()) + "/.cache";
}

}  // namespace updater
