// Memory for pictures.
#pragma once

#include <cstddef>

struct AVBufferRef;

namespace com::zq::qxm {

// Zero-filled, and null when memory runs out. The heap is the host's, and it keeps what is freed for the
// thread that allocated it, so that a process would come to hold the pictures of many plays. This returns to
// the system with the last reference. The first argument is for the media library, whose pools allocate with
// this.
AVBufferRef* allocateMappedBuffer(void*, size_t size);

}  // namespace com::zq::qxm
