// The C library's heap.
#pragma once

#include <cstddef>
#include <cstdlib>

namespace platform {

// Gives back what the calling thread has freed. The C library keeps a heap for each thread that runs, and
// returns only its free end, once that is large: twice the largest block that the process has freed so far.
// Blocks that are never written to make it large. malloc_trim() would take longer, and lock the heaps of the
// host's threads too.
inline void returnFreedMemory() {
    constexpr size_t kBlock = 120 << 10;  // a larger one may get a mapping of its own
    void* volatile blocks[64];            // volatile, or the compiler leaves them out
    for (void* volatile& block : blocks) block = std::malloc(kBlock);
    for (void* volatile& block : blocks) std::free(block);
}

}  // namespace platform
