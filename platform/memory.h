// How much memory another program takes.
#pragma once
#include <sys/types.h>

#include <cstdint>

namespace platform {

std::uint64_t ResidentBytes(pid_t program);  // 0 when it has ended

}  // namespace platform
