// The other programs that run on this computer.
#pragma once
#include <sys/types.h>

#include <string>
#include <vector>

#include "base/context.h"

namespace platform {

std::vector<pid_t> RunningPrograms();
std::string WorkingFolder(base::Context& ctx, pid_t program);  // empty when the system does not tell

}  // namespace platform
