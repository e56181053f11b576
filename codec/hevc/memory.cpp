#include "codec/hevc/memory.h"

#include <cstdlib>
#include <cstring>

namespace {
constexpr size_t kAlignment = 64;
constexpr size_t kLargest = 0x7FFFFFBF;
}  // namespace

void* qx_malloc(size_t size, const char*) {
    if (size > kLargest) return nullptr;
    // aligned_alloc wants whole multiples of the alignment.
    return std::aligned_alloc(kAlignment, (size + kAlignment) & ~(kAlignment - 1));
}

void* qx_mallocz(size_t size, const char* tag) {
    void* memory = qx_malloc(size, tag);
    if (memory) memset(memory, 0, size);
    return memory;
}

void qx_free(void* memory) { std::free(memory); }
