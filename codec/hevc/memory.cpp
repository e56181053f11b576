#include "codec/hevc/memory.h"

#include <cstdint>
#include <cstdlib>

namespace {

constexpr size_t kAlignment = 64;
constexpr size_t kLargest = 0x7FFFFFBF;

// The first boundary inside the block. The byte before it holds its distance from the block's start.
void* align(void* block) {
    if (!block) return nullptr;
    auto* const start = static_cast<uint8_t*>(block);
    const size_t distance = kAlignment - reinterpret_cast<uintptr_t>(start) % kAlignment;
    start[distance - 1] = static_cast<uint8_t>(distance);
    return start + distance;
}

}  // namespace

void* qx_malloc(size_t size, const char*) {
    return size > kLargest ? nullptr : align(std::malloc(size + kAlignment));
}

// The system hands out large blocks zeroed and takes memory for them only as they are written. That matters
// where a stream announces pictures of any size and sends next to nothing.
void* qx_mallocz(size_t size, const char*) {
    return size > kLargest ? nullptr : align(std::calloc(size + kAlignment, 1));
}

void qx_free(void* memory) {
    if (!memory) return;
    auto* const aligned = static_cast<uint8_t*>(memory);
    std::free(aligned - aligned[-1]);
}
