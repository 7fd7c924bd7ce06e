#include "assistant/tools/shell/sandbox.h"

#include <re2/re2.h>
#include <seccomp.h>
#include <sys/ioctl.h>
#include <sys/mman.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <unistd.h>

#include <memory>

#include "base/files/files.h"
#include "base/files/folders.h"

namespace tools {
namespace {

constexpr std::chrono::seconds trialLimit{10};

// A read-only disk and a network of its own don't keep a program from the sockets that lie on that disk, nor
// from typing into the person's terminal. Not open when it can't be made.
base::Descriptor newFilter() {
    const std::unique_ptr<void, void (*)(void*)> filter(seccomp_init(SCMP_ACT_ALLOW), seccomp_release);
    if (!filter) return {};
    auto refuse = [&](int call, std::initializer_list<scmp_arg_cmp> when = {}) {
        return seccomp_rule_add_array(filter.get(), SCMP_ACT_ERRNO(EPERM), call,
                                      static_cast<unsigned>(when.size()), when.begin()) == 0;
    };
    // The system ignores the upper half of a request. Pairs of the datagram and raw kinds send to any named
    // socket; stream pairs stay, for programs that start children through them.
    const bool complete = refuse(SCMP_SYS(socket)) && refuse(SCMP_SYS(connect)) &&
                          refuse(SCMP_SYS(io_uring_setup)) &&
                          refuse(SCMP_SYS(ioctl), {{1, SCMP_CMP_MASKED_EQ, 0xffffffff, TIOCSTI}}) &&
                          refuse(SCMP_SYS(socketpair), {{1, SCMP_CMP_MASKED_EQ, 0xe, SOCK_DGRAM}});
    base::Descriptor file(::memfd_create("filter", MFD_CLOEXEC));
    if (!complete || !file.IsOpen() || seccomp_export_bpf(filter.get(), file.Number()) != 0) return {};
    ::lseek(file.Number(), 0, SEEK_SET);
    return file;
}

// What lies in place of a hidden file. Test runners and linters end at one that is no file, or can't be read;
// where settings are expected, this is a remark.
std::string newCover(const std::string& scratch) {
    auto path = files::Join(scratch, "hidden");
    return !scratch.empty() && files::Write(path, "# hidden in the sandbox\n") ? path : "/dev/null";
}

// What is connected can be seen, or a script says that there is no such port. Opened it can't be: a script
// would start the printer. Only a GPU can be used. The sandbox has consoles and memory devices of its own.
void addDevices(std::vector<std::string>& words) {
    static const RE2 passedOver(
        R"((console|loop|ram|tty|vcs\w*)\d*|core|fd|full|hugepages|log|mqueue|null|ptmx|pts)"
        R"(|u?random|shm|std(in|out|err)|zero)"),
        usable("dri/renderD.*|dxg|kfd|nvidia.*");
    const auto add = [&](const std::string& name) {
        if (RE2::FullMatch(name, passedOver)) return;
        const auto path = "/dev/" + name;
        words.insert(words.end(),
                     {RE2::FullMatch(name, usable) ? "--dev-bind-try" : "--ro-bind-try", path, path});
    };
    for (const auto& entry : files::List("/dev").value_or(std::vector<files::Entry>{})) add(entry.Name);
    for (const auto& entry : files::List("/dev/dri").value_or(std::vector<files::Entry>{}))
        add("dri/" + entry.Name);
}

// Being installed is not enough: many systems don't let it make its namespaces.
bool works(const base::ProcessOptions& trial) {
    base::Context always, ctx(always, trialLimit);
    const auto done = base::Run(ctx, trial);
    return done && done->Status == 0;
}

}  // namespace

bool SandboxAvailable() {
    const auto trial = WrapCommandInSandbox({.Arguments = {"true"}}, {});
    return trial && works(trial->Process);
}

bool SandboxReaches(const std::string& folder) {
    if (::geteuid() != 0) return true;
    for (auto path = files::Resolve(folder).value_or("/"); path != "/";
         path = std::string(files::Folder(path))) {
        struct stat info {};
        if (::stat(path.c_str(), &info) != 0) return false;
        const auto needed = info.st_uid == 0 ? S_IXUSR : info.st_gid == 0 ? S_IXGRP : S_IXOTH;
        if ((info.st_mode & needed) == 0) return false;
    }
    return true;
}

std::vector<std::string> WithoutNetwork() {
    const auto sandbox = base::FindProgram("bwrap");
    if (!sandbox) return {};
    std::vector<std::string> words{*sandbox,        "--dev-bind",        "/", "/",
                                   "--unshare-net", "--die-with-parent", "--"};
    auto trial = words;
    trial.emplace_back("true");
    return works({.Arguments = std::move(trial)}) ? words : std::vector<std::string>{};
}

std::optional<SandboxedCommand> WrapCommandInSandbox(base::ProcessOptions process, const SandboxRules& rules) {
    const auto sandbox = base::FindProgram("bwrap"), program = base::FindProgram(process.Arguments.front());
    const auto places = PlacesOf(rules);
    auto filter = newFilter();
    if (!sandbox || !program || !places || !filter.IsOpen()) return std::nullopt;

    // With its capabilities, root would mount the disk anew. There is no --new-session, so that killing the
    // process group ends everything inside.
    std::vector<std::string> before{*sandbox};
    auto add = [&](std::initializer_list<std::string> more) { before.insert(before.end(), more); };
    add({"--ro-bind", "/", "/", "--dev", "/dev", "--proc", "/proc", "--remount-ro", "/proc"});
    addDevices(before);
    add({"--unshare-all", "--cap-drop", "ALL", "--die-with-parent"});
    // Else it would run in the home folder where it can't enter this one.
    if (!process.Folder.empty()) add({"--chdir", files::Resolve(process.Folder).value_or(process.Folder)});
    const auto cover = rules.Visible.empty() ? "" : newCover(rules.Scratch);
    for (const auto& [path, isVisible] : rules.Visible) {
        if (isVisible)
            add({"--ro-bind-try", path, path});
        else if (files::IsFolder(path))
            add({"--perms", "0555", "--tmpfs", path, "--ro-bind", cover, path + "/hidden-in-the-sandbox"});
        else
            add({"--ro-bind", cover, path});
    }
    for (const auto& folder : places->Folders) add({"--bind-try", folder, folder});
    for (const auto& file : places->Files) add({"--bind", file, file});
    add({"--seccomp", std::to_string(3 + process.Descriptors.size()), "--"});

    process.Descriptors.push_back(filter.Number());
    process.Arguments.front() = *program;
    process.Arguments.insert(process.Arguments.begin(), before.begin(), before.end());
    return SandboxedCommand{std::move(process), std::move(filter)};
}

}  // namespace tools
