/*
 * Opens addresses and starts the application through the open tool, and asks the loader and the C
 * runtime about this process. OpenAddress does not wait for the tool; the two calls for the
 * application do, so that its message can become the error. The path is worked out once during
 * start-up, as a relative one only holds from the folder where the program was started.
 */
#include "platform/system.h"

#include <crt_externs.h>
#include <mach-o/dyld.h>

#include <filesystem>
#include <thread>

#include "base/process/process.h"
#include "base/text.h"

namespace platform {
namespace {

// Taken before anything can change the working folder.
const std::string startPath = [] {
    std::uint32_t size = 0;
    // Without a buffer the call only sets size to what is needed, the ending zero included.
    _NSGetExecutablePath(nullptr, &size);
    std::string given(size, '\0');
    if (_NSGetExecutablePath(given.data(), &size) != 0) return std::string();
    // The ending zero must not stay in the path, or whatever is appended or compared later would
    // go wrong.
    given.resize(given.find('\0'));
    if (given.starts_with('/')) return given;
    std::error_code failed;
    const auto folder = std::filesystem::current_path(failed);
    // Started in /opt, both "./tool" and "tool" become /opt/tool.
    return failed ? std::string() : (folder / (given.starts_with("./") ? given.substr(2) : given)).string();
}();

// "open" ends as soon as the application is starting, and says what went wrong.
base::Result<> open(base::Context& ctx, std::vector<std::string> arguments) {
    arguments.insert(arguments.begin(), "/usr/bin/open");
    const auto ended = TRY(base::Run(ctx, {.Arguments = std::move(arguments)}));
    if (ended.Status != 0) return base::Error("open: " + std::string(text::Trim(ended.Errors)));
    return {};
}

}  // namespace

base::Result<> OpenAddress(const std::string& address) {
    return base::StartDetached({.Arguments = {"open", address}});
}

base::Result<> StartApplicationHidden(base::Context& ctx, const std::string& bundle) {
    // -j starts it hidden, and what follows --args goes to the application itself.
    return open(ctx, {"-j", "-a", bundle, "--args", "--fast-startup"});
}

base::Result<> HandToApplication(base::Context& ctx, const std::string& bundle, const std::string& address) {
    // -g leaves it in the background. The address stands before any --args, so it is something to
    // open and also reaches an application that is already running.
    return open(ctx, {"-g", "-a", bundle, address});
}

base::Result<std::string> OwnPath() {
    if (startPath.empty()) return base::Error("the system does not tell where this program is");
    return startPath;
}

base::Result<std::vector<std::string>> OwnArguments() {
    auto** given = *_NSGetArgv();
    return std::vector<std::string>(given, given + *_NSGetArgc());
}

int UsableProcessors() { return static_cast<int>(std::thread::hardware_concurrency()); }

}  // namespace platform
