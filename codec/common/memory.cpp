#include "codec/common/memory.h"

#include <cstdint>
#include <cstdlib>

// The system hands out large blocks zeroed and takes memory for them only as they are written. That matters
// where a stream announces pictures of any size and sends next to nothing.
void* qx_mallocz(size_t size, const char*) {
    constexpr size_t kAlignment = 64, kLargest = 0x7FFFFFBF;
    if (size > kLargest) return nullptr;
    auto* const block = static_cast<uint8_t*>(std::calloc(size + kAlignment, 1));
    if (!block) return nullptr;
    // The byte before the aligned address holds its distance from the block's start.
    const size_t distance = kAlignment - reinterpret_cast<uintptr_t>(block) % kAlignment;
    block[distance - 1] = static_cast<uint8_t>(distance);
    return block + distance;
}

void qx_free(void* memory) {
    if (!memory) return;
    auto* const aligned = static_cast<uint8_t*>(memory);
    std::free(aligned - aligned[-1]);
}
