/*
 * Asks the kernel for a program's resident memory, which comes in bytes.
 */
#include "platform/memory.h"

#include <libproc.h>

namespace platform {

std::uint64_t ResidentBytes(pid_t program) {
    proc_taskinfo task{};
    // The call returns how many bytes it filled in; anything but the whole structure gives 0.
    if (proc_pidinfo(program, PROC_PIDTASKINFO, 0, &task, sizeof task) != sizeof task) return 0;
    return task.pti_resident_size;
}

}  // namespace platform
