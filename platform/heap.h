// The C library's heap.
#pragma once

#include <malloc.h>

namespace platform {

// The heap keeps what is freed for the thread that allocated it. Each play has new threads, so without this the
// process would come to hold the pictures of many plays.
inline void returnFreedMemory() { malloc_trim(0); }

}  // namespace platform
