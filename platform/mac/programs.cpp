/*
 * Gets the running programs from the kernel, and a working folder from lsof.
 */
#include "platform/programs.h"

#include <libproc.h>

#include <algorithm>

#include "base/process/process.h"
#include "base/text.h"

namespace platform {

std::vector<pid_t> RunningPrograms() {
    constexpr int startedMeanwhile = 64;
    // The first call only counts. More programs may start before the second, hence the spare room;
    // the list is then cut to what was filled in, and a negative result counts as 0.
    std::vector<pid_t> programs(std::max(proc_listallpids(nullptr, 0), 0) + startedMeanwhile);
    programs.resize(std::max(proc_listallpids(programs.data(), int(programs.size() * sizeof(pid_t))), 0));
    return programs;
}

std::string WorkingFolder(base::Context& ctx, pid_t program) {
    const auto ended = base::Run(
        ctx, {.Arguments = {"/usr/sbin/lsof", "-a", "-p", std::to_string(program), "-d", "cwd", "-Fn"}});
    if (!ended) return {};
    // With -Fn each line begins with a letter for its field: "n/Users/me" gives /Users/me.
    for (const auto line : text::Split(ended->Output, "\n"))
        if (line.starts_with('n')) return std::string(line.substr(1));
    return {};
}

}  // namespace platform
