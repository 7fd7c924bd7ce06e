/*
 * Finds programs and their working folders in /proc, where each has a folder named by its number.
 */
#include "platform/programs.h"

#include <filesystem>

#include "base/files/files.h"
#include "base/text.h"

namespace platform {

std::vector<pid_t> RunningPrograms() {
    std::vector<pid_t> programs;
    // Names that are not numbers, such as "self", are passed over.
    for (const auto& entry : files::List("/proc").value_or(std::vector<files::Entry>()))
        if (const auto program = text::Parse<pid_t>(entry.Name)) programs.push_back(*program);
    return programs;
}

std::string WorkingFolder(base::Context&, pid_t program) {
    std::error_code failed;
    // With an error code given, a program that has ended yields an empty path and no exception.
    return std::filesystem::read_symlink("/proc/" + std::to_string(program) + "/cwd", failed);
}

}  // namespace platform
