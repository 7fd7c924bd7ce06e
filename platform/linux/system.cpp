/*
 * Opens addresses, starts the application, and tells this process's path, arguments and usable
 * processors. Programs are started detached, so success does not tell how they ended. The path is
 * worked out once during start-up, as a relative one only holds from the folder where the program
 * was started.
 */
#include "platform/system.h"

#include <sched.h>
#include <sys/auxv.h>

#include <filesystem>
#include <thread>

#include "base/files/files.h"
#include "base/process/process.h"
#include "base/text.h"

namespace platform {
namespace {

// Taken before anything can change the working folder.
const std::string startPath = [] {
    // The path as it was given when the program was executed, which may be relative.
    const auto* given = reinterpret_cast<const char*>(getauxval(AT_EXECFN));
    // An absolute path is kept as it is; a missing one becomes empty, which OwnPath reports as an
    // error.
    if (!given || !*given || *given == '/') return std::string(given ? given : "");
    std::error_code failed;
    const auto folder = std::filesystem::current_path(failed);
    if (failed) return std::string();
    // Started in /opt, both "./tool" and "tool" become /opt/tool.
    return (folder / (std::string_view(given).starts_with("./") ? given + 2 : given)).string();
}();

base::Result<> startApplication(const std::string& bundle, std::vector<std::string> arguments) {
    arguments.insert(arguments.begin(), bundle + "/Contents/MacOS/KovoWenlo");
    return base::StartDetached({.Arguments = std::move(arguments)});
}

}  // namespace

base::Result<> OpenAddress(const std::string& address) {
    return base::StartDetached({.Arguments = {"xdg-open", address}});
}

base::Result<> StartApplicationHidden(base::Context&, const std::string& bundle) {
    return startApplication(bundle, {"hidden", "--fast-startup"});
}

base::Result<> HandToApplication(base::Context&, const std::string& bundle, const std::string& address) {
    return startApplication(bundle, {"hidden", address});
}

base::Result<std::string> OwnPath() {
    if (startPath.empty()) return base::Error("the system does not tell where this program is");
    return startPath;
}

base::Result<std::vector<std::string>> OwnArguments() {
    auto line = TRY(files::Read("/proc/self/cmdline"));
    std::vector<std::string> arguments;
    // A zero byte ends each argument, the last one too, so nothing is left over when no more are
    // found. The length of 1 is needed because "\0" alone would be an empty text.
    for (std::string_view rest = line; auto next = text::Cut(rest, std::string_view("\0", 1));) {
        arguments.emplace_back(next->first);
        rest = next->second;
    }
    return arguments;
}

int UsableProcessors() {
    cpu_set_t allowed;
    // Counts the processors that this process may run on: bound to four of sixteen, it gives 4.
    if (::sched_getaffinity(0, sizeof allowed, &allowed) == 0) return CPU_COUNT(&allowed);
    return static_cast<int>(std::thread::hardware_concurrency());  // more than a cpu_set_t can hold
}

}  // namespace platform
