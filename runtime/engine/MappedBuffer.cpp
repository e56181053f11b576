/*
 * Wraps an anonymous mapping in an AVBufferRef whose free callback unmaps it.
 */
#include "runtime/engine/MappedBuffer.h"

#include <sys/mman.h>

extern "C" {
#include <libavutil/buffer.h>
}

namespace com::zq::qxm {

AVBufferRef* allocateMappedBuffer(void*, size_t size) {
    void* memory = mmap(nullptr, size, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
    if (memory == MAP_FAILED) return nullptr;
    // munmap needs the length, so the size travels as the value of the callback's opaque pointer.
    const auto unmap = [](void* bytes, uint8_t* data) { munmap(data, reinterpret_cast<size_t>(bytes)); };
    AVBufferRef* buffer =
        av_buffer_create(static_cast<uint8_t*>(memory), size, unmap, reinterpret_cast<void*>(size), 0);
    if (!buffer) munmap(memory, size);
    return buffer;
}

}  // namespace com::zq::qxm
