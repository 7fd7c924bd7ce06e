#include "base/heap.h"

#include <mutex>
#ifdef __GLIBC__
#include <malloc.h>
#endif

namespace base {

void KeepHeapSmall() {
#ifdef __GLIBC__
    mallopt(M_ARENA_MAX, 8);
    mallopt(M_MMAP_THRESHOLD, 256 << 10);
    mallopt(M_TRIM_THRESHOLD, 1 << 20);
#endif
}

void TrimHeap() {
#ifdef __GLIBC__
    // Where another allocator is in use, as under the address checks, the first call sets this one up.
    static std::mutex one;
    std::lock_guard lock(one);
    malloc_trim(0);
#endif
}

}  // namespace base
