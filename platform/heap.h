// The C library's heap.
#pragma once

#include <malloc.h>

#include <mutex>

namespace platform {

// The heap keeps what is freed for the thread that allocated it. Each play has new threads, so without this
// the process would come to hold the pictures of many plays.
inline void returnFreedMemory() {
    // In a host with another allocator the first call starts glibc's, and two at once abort the process
    // later.
    static std::mutex mutex;
    std::lock_guard lock(mutex);
    malloc_trim(0);
}

}  // namespace platform
