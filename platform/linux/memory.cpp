/*
 * Takes a program's resident memory from /proc, which counts in pages: 500 pages of 4096 bytes are
 * 2,048,000 bytes.
 */
#include "platform/memory.h"

#include <unistd.h>

#include "base/files/files.h"
#include "base/text.h"

namespace platform {

std::uint64_t ResidentBytes(pid_t program) {
    // For a program that has ended there is nothing to read, and the result is 0.
    const auto sizes = files::Read("/proc/" + std::to_string(program) + "/statm").value_or("");
    const auto pages = text::Words(sizes);  // all of it, then what is resident
    if (pages.size() < 2) return 0;
    return text::Parse<std::uint64_t>(pages[1]).value_or(0) *
           static_cast<std::uint64_t>(::sysconf(_SC_PAGESIZE));
}

}  // namespace platform
