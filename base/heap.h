// For programs that run for weeks. One conversation full of pictures can take a hundred megabytes for a moment,
// and by itself the C library keeps such memory, for each thread anew.
#pragma once

namespace base {

void KeepHeapSmall();  // from now on, large blocks go back to the system as they are freed
void TrimHeap();       // so do the gaps between small ones, once; it holds other threads up for a moment

}  // namespace base
