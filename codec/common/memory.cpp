#include "codec/common/memory.h"

#include <sys/mman.h>

#include <cstdint>
#include <cstdlib>

namespace {

constexpr size_t kAlignment = 64, kLargest = 0x7FFFFFBF;
constexpr size_t kHugePage = 2 << 20;

// Lies right before the memory that is handed out.
struct Origin {
    void* block;
    size_t mapped_size;  // 0 for a block of the heap
};

// The address sanitizer guards the heap only. GCC and Clang tell of it in different ways.
#if !defined(__has_feature)
#define __has_feature(feature) 0
#endif
#if defined(__SANITIZE_ADDRESS__) || __has_feature(address_sanitizer)
constexpr size_t kLeastForHugePages = SIZE_MAX;
#else
constexpr size_t kLeastForHugePages = kHugePage / 2;
#endif

uint8_t* align_up(void* address, size_t alignment) {
    return static_cast<uint8_t*>(address) + (-reinterpret_cast<uintptr_t>(address) & (alignment - 1));
}

void* hand_out(uint8_t* memory, const Origin& origin) {
    reinterpret_cast<Origin*>(memory)[-1] = origin;
    return memory;
}

// The first touch of a picture in small pages takes a good part of the time that decoding it does, above all
// in a virtual machine, and motion compensation misses the TLB less with large ones.
void* map_huge_pages(size_t size) {
    const size_t used = (size + kAlignment + kHugePage - 1) & -kHugePage, mapped = used + kHugePage;
    void* const block = mmap(nullptr, mapped, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
    if (block == MAP_FAILED) return nullptr;
    uint8_t* const first_page = align_up(block, kHugePage);
    madvise(first_page, used, MADV_HUGEPAGE);  // where it is refused, small pages serve
    return hand_out(first_page + kAlignment, {block, mapped});
}

}  // namespace

// The system hands out large blocks zeroed and takes memory for them only as they are written. That matters
// where a stream announces pictures of any size and sends next to nothing.
void* qx_mallocz(size_t size, const char*) {
    if (size > kLargest) return nullptr;
    if (size >= kLeastForHugePages) return map_huge_pages(size);
    auto* const block = static_cast<uint8_t*>(std::calloc(size + sizeof(Origin) + kAlignment, 1));
    return block ? hand_out(align_up(block + sizeof(Origin), kAlignment), {block, 0}) : nullptr;
}

void qx_free(void* memory) {
    if (!memory) return;
    const Origin origin = static_cast<Origin*>(memory)[-1];
    if (origin.mapped_size)
        munmap(origin.block, origin.mapped_size);
    else
        std::free(origin.block);
}
