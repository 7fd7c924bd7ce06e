#include "base/process/spawn.h"

#include <fcntl.h>
#include <fmt/format.h>
#include <signal.h>
#include <spawn.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdlib>

#include "base/files/files.h"
#include "base/text.h"

extern char** environ;

namespace base {
namespace {

std::vector<std::string> mergedEnvironment(const std::vector<std::string>& changes) {
    auto nameOf = [](std::string_view entry) { return entry.substr(0, entry.find('=')); };
    std::vector<std::string> merged;
    for (char** entry = environ; entry && *entry; entry++) merged.emplace_back(*entry);
    for (const auto& change : changes) {
        std::erase_if(merged, [&](const auto& entry) { return nameOf(entry) == nameOf(change); });
        if (change.contains('=')) merged.push_back(change);
    }
    return merged;
}

std::vector<char*> pointersTo(std::vector<std::string>& texts) {
    std::vector<char*> pointers;
    for (auto& text : texts) pointers.push_back(text.data());
    pointers.push_back(nullptr);
    return pointers;
}

// Everything the system wants to know, made before there is a process.
class plan {
public:
    plan(std::string program, const ProcessOptions& options, const Streams& streams)
        : program(std::move(program)),
          arguments(options.Arguments),
          environment(mergedEnvironment(options.Environment)),
          argumentPointers(pointersTo(arguments)),
          environmentPointers(pointersTo(environment)) {
        posix_spawn_file_actions_init(&actions);
        posix_spawnattr_init(&attributes);

        // Signals as a new program expects them, whatever this thread blocks or this process ignores.
        sigset_t none, all;
        sigemptyset(&none);
        sigfillset(&all);
        posix_spawnattr_setsigmask(&attributes, &none);
        posix_spawnattr_setsigdefault(&attributes, &all);
        int flags = POSIX_SPAWN_SETSIGMASK | POSIX_SPAWN_SETSIGDEF;
        // A session, not only a group: in ours, one that asks for a password would write over the person's
        // screen and be stopped at its first read. Without a terminal it fails at once, and says why.
        const bool ownTerminal = !streams.Terminal.empty();
        if (ownTerminal || !streams.Foreground) flags |= POSIX_SPAWN_SETSID;

        if (ownTerminal) {
            // The first terminal that the leader of a session opens becomes its own.
            posix_spawn_file_actions_addopen(&actions, 0, streams.Terminal.c_str(), O_RDWR, 0);
            posix_spawn_file_actions_adddup2(&actions, 0, 1);
            posix_spawn_file_actions_adddup2(&actions, 0, 2);
        } else {
            connect(streams.Input, 0, O_RDONLY);
            connect(streams.Output, 1, O_WRONLY);
            connect(streams.Errors, 2, O_WRONLY);
        }
        passOn(options.Descriptors);
        // Libraries open files and sockets too, and not all of them think of close-on-exec.
#if defined(__APPLE__)
        flags |= POSIX_SPAWN_CLOEXEC_DEFAULT;
#else
        posix_spawn_file_actions_addclosefrom_np(&actions, 3 + static_cast<int>(options.Descriptors.size()));
#endif
        posix_spawnattr_setflags(&attributes, static_cast<short>(flags));
        if (!options.Folder.empty()) posix_spawn_file_actions_addchdir_np(&actions, options.Folder.c_str());
    }
    ~plan() {
        posix_spawn_file_actions_destroy(&actions);
        posix_spawnattr_destroy(&attributes);
    }
    plan(const plan&) = delete;

    // 0, or the error's number.
    int Start(pid_t& pid) const {
        return ::posix_spawn(&pid, program.c_str(), &actions, &attributes, argumentPointers.data(),
                             environmentPointers.data());
    }

private:
    void connect(int from, int to, int access) {
        if (from >= 0)
            posix_spawn_file_actions_adddup2(&actions, from, to);
        else
            posix_spawn_file_actions_addopen(&actions, to, "/dev/null", access, 0);
    }

    // By way of numbers above them all: one's new number may be another's old one.
    void passOn(const std::vector<int>& descriptors) {
        if (descriptors.empty()) return;
        const int count = static_cast<int>(descriptors.size());
        const int spare = std::max(std::ranges::max(descriptors), 2 + count) + 1;
        for (int i = 0; i < count; i++) posix_spawn_file_actions_adddup2(&actions, descriptors[i], spare + i);
        for (int i = 0; i < count; i++) {
            posix_spawn_file_actions_adddup2(&actions, spare + i, 3 + i);
            posix_spawn_file_actions_addclose(&actions, spare + i);
        }
    }

    const std::string program;
    std::vector<std::string> arguments, environment;
    const std::vector<char*> argumentPointers, environmentPointers;
    posix_spawn_file_actions_t actions;
    posix_spawnattr_t attributes;
};

// The file to execute. A name with a "/" counts from the folder that the program starts in.
Result<std::string> programOf(const ProcessOptions& options) {
    if (options.Arguments.empty()) return Error("no program to start");
    const auto& name = options.Arguments[0];
    // The program would get only what stands before it: another command than the one that was judged.
    for (const auto& argument : options.Arguments)
        if (argument.contains('\0')) return Error(fmt::format("start {}: an argument holds a NUL byte", name));
    // The system has one answer for a missing folder and a missing program.
    if (!options.Folder.empty() && !TRY(files::Stat(options.Folder), "start " + name).IsFolder)
        return Error::System(fmt::format("start {}: {}", name, options.Folder), ENOTDIR);
    return name.find('/') == name.npos ? FindProgram(name) : name;
}

Result<> started(const std::string& program, int error) {
    if (error == 0) return {};
    const auto failed = Error::System("start " + program, error);
    return error == E2BIG ? failed.WithKind(ErrTooLong) : failed;
}

}  // namespace

Result<pid_t> Spawn(const ProcessOptions& options, const Streams& streams) {
    auto program = TRY(programOf(options));
    pid_t pid = 0;
    TRY(started(program, plan(program, options, streams).Start(pid)));
    return pid;
}

Result<> StartDetached(const ProcessOptions& options) {
    auto program = TRY(programOf(options));
    plan prepared(program, options, {});
    // A process in between that ends at once: the program then belongs to the system, which clears it away
    // when it ends. Between fork and _exit nothing may allocate or lock, since other threads' locks are
    // copied as they were.
    auto between = ::fork();
    if (between < 0) return Error::System("start " + program, errno);
    if (between == 0) {
        ::setsid();  // a closing terminal does not end it
        pid_t pid;
        ::_exit(prepared.Start(pid));
    }
    int status = 0;
    while (::waitpid(between, &status, 0) < 0 && errno == EINTR) {
    }
    return started(program, WIFEXITED(status) ? WEXITSTATUS(status) : EAGAIN);
}

Result<std::string> FindProgram(std::string_view name) {
    auto usable = [](const std::string& path) {
        auto info = files::Stat(path);
        return info && !info->IsFolder && ::access(path.c_str(), X_OK) == 0;
    };
    if (name.find('/') != name.npos) {
        if (std::string path(name); usable(path)) return path;
    } else if (auto* folders = std::getenv("PATH")) {
        for (auto folder : text::Split(folders, ":")) {
            // Whatever lies in the folder we happen to stand in is not meant by a plain name.
            if (!folder.starts_with('/')) continue;
            if (auto path = files::Join(folder, name); !name.empty() && usable(path)) return path;
        }
    }
    return Error(ErrNoProgram, fmt::format("{}: {}", text::Quote(name), ErrNoProgram.Text));
}

}  // namespace base
