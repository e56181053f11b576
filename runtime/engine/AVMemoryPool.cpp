/*
 * Carves chunks out of malloc'ed blocks, and serves aligned allocations from that pool or from the
 * heap. The blocks form a doubly linked list whose last one serves new requests: first from its
 * free list, then by carving at its end, else from a new block linked behind it. A header before
 * each chunk names its block, so free() finds it without a search; the freed chunk then either
 * shortens the block or joins its free list. One mutex guards the blocks and headers. MemoryPool
 * notes the chunk's address below each aligned one, so allocating and freeing must see the same
 * mPool.
 */
#include "runtime/engine/AVMemoryPool.h"

#include <algorithm>
#include <bit>
#include <cstdlib>
#include <cstring>
#include <limits>

#include "runtime/engine/AVLogger.h"
#include "runtime/engine/QxGlobalConfig.h"

namespace com::zq::qxm {

namespace {

constexpr char kLogFile[] = "av_memory_pool";
constexpr size_t kDefaultBlockSize = 5 * 1024 * 1024;

}  // namespace

// Stands before every chunk, at any alignment: read and written as bytes only.
struct AVMemoryPool::Header {
    static Header of(const void* chunk) {
        Header header;
        memcpy(&header, static_cast<const uint8_t*>(chunk) - sizeof(Header), sizeof(Header));
        return header;
    }
    void store(void* chunk) const {
        memcpy(static_cast<uint8_t*>(chunk) - sizeof(Header), this, sizeof(Header));
    }

    size_t size;  // of the chunk without this header
    void* link;   // the chunk's block; while the chunk is free, the next free chunk
};

// Sits at the front of its own malloc, with the chunks' bytes right behind it. used never exceeds
// capacity, and liveChunks tells when the whole block can go.
struct AVMemoryPool::Block {
    uint8_t* data() { return reinterpret_cast<uint8_t*>(this + 1); }
    uint8_t* end() { return data() + used; }

    size_t capacity;
    size_t used = 0;  // bytes carved so far, with their headers
    Block* next = nullptr;
    Block* previous = nullptr;
    size_t liveChunks = 0;
    void* freeList = nullptr;
    // Lets takeFreeChunk() skip a hopeless scan. Taking a chunk doesn't lower it, so a scan may
    // still find nothing.
    size_t largestFree = 0;  // no free chunk is larger
};

// When malloc fails here, mCurrent stays null and alloc() tries again to get a block.
AVMemoryPool::AVMemoryPool(size_t blockSize) : mBlockSize(blockSize) { createMemoryBlock(blockSize); }

AVMemoryPool::~AVMemoryPool() {
    while (Block* block = mFirst) {
        mFirst = block->next;
        std::free(block);
    }
}

AVMemoryPool& AVMemoryPool::defaultPool() {
    static AVMemoryPool& pool = *new AVMemoryPool([] {
        const int32_t configured = getGlobalIntValue(QxGlobalConfig::kMemoryPoolBlockSize, 0);
        // The setting counts units of 1000 bytes: 2000 gives blocks of 2,000,000 bytes.
        // Multiplying as size_t keeps large settings from overflowing int32_t.
        return configured > 0 ? size_t{1000} * configured : kDefaultBlockSize;
    }());
    return pool;
}

int32_t AVMemoryPool::createMemoryBlock(size_t capacity) {
    void* memory = malloc(sizeof(Block) + capacity);
    if (!memory) return -1;
    Block* block = new (memory) Block{.capacity = capacity, .previous = mCurrent};
    AV_LOGW(this, "create block: %zu, p: %p", capacity, memory);
    (mCurrent ? mCurrent->next : mFirst) = block;
    mCurrent = block;
    return 0;
}

void AVMemoryPool::deleteBlock(Block* block) {
    (block->previous ? block->previous->next : mFirst) = block->next;
    (block->next ? block->next->previous : mCurrent) = block->previous;
    AV_LOGW(this, "delete block: %p", static_cast<void*>(block));
    // Needs the std:: because a plain free would name the member, which expects a chunk and takes
    // the mutex.
    std::free(block);
}

void* AVMemoryPool::alloc(size_t size) {
    // Leaves room for the chunk's header and the block's, so that adding them to size can't wrap
    // around.
    constexpr size_t kMaxSize = std::numeric_limits<size_t>::max() - sizeof(Header) - sizeof(Block);
    if (size == 0 || size > kMaxSize) return nullptr;
    std::lock_guard lock(mMutex);
    if (mCurrent) {
        // Only the last block's free list is searched. Free chunks of earlier blocks wait until
        // their block empties or becomes the last again.
        if (void* chunk = takeFreeChunk(mCurrent, size)) return chunk;
    }
    const size_t need = size + sizeof(Header);
    // An exact fit opens a new block too: with 100 bytes left, a need of 100 doesn't go in here.
    if (!mCurrent || need >= mCurrent->capacity - mCurrent->used) {
        Block* full = mCurrent;
        // A request above mBlockSize gets a block of just its own size. On failure the list of
        // blocks is unchanged.
        if (createMemoryBlock(std::max(need, mBlockSize)) != 0) return nullptr;
        // Nothing would ever be freed in it again, so that it would stay for good.
        if (full && full->liveChunks == 0) deleteBlock(full);
    }
    uint8_t* chunk = mCurrent->end() + sizeof(Header);
    Header{size, mCurrent}.store(chunk);
    mCurrent->used += need;
    ++mCurrent->liveChunks;
    return chunk;
}

// Takes the first chunk that is large enough and hands it out whole. Its header keeps the full
// size, so a request for 10 bytes may get a chunk of 167, and a later realloc() can use the rest.
void* AVMemoryPool::takeFreeChunk(Block* block, size_t size) {
    if (block->largestFree < size) return nullptr;
    void* previous = nullptr;
    for (void* chunk = block->freeList; chunk;) {
        const Header header = Header::of(chunk);
        if (header.size >= size) {
            if (previous) {
                Header{Header::of(previous).size, header.link}.store(previous);
            } else {
                block->freeList = header.link;
            }
            Header{header.size, block}.store(chunk);
            ++block->liveChunks;
            return chunk;
        }
        previous = chunk;
        chunk = header.link;
    }
    return nullptr;
}

void* AVMemoryPool::realloc(void* chunk, size_t size) {
    if (!chunk) return nullptr;
    size_t oldSize = 0;
    {
        // The lock ends with this scope, since alloc() and free() below take the same mutex, which
        // isn't recursive.
        std::lock_guard lock(mMutex);
        const Header header = Header::of(chunk);
        oldSize = header.size;
        if (oldSize >= size) return chunk;
        auto* block = static_cast<Block*>(header.link);
        const bool isTail = static_cast<uint8_t*>(chunk) + oldSize == block->end();
        // Only the last chunk can grow in place, as nothing lies behind it. Comparing differences
        // avoids a sum that could overflow for a huge size.
        if (isTail && size - oldSize < block->capacity - block->used) {
            block->used += size - oldSize;
            Header{size, block}.store(chunk);
            return chunk;
        }
    }
    void* moved = alloc(size);
    if (!moved) return nullptr;
    memcpy(moved, chunk, oldSize);
    free(chunk);
    return moved;
}

// The chunk must be live: once it is free, its link names another free chunk instead of the block.
void AVMemoryPool::free(void* chunk) {
    if (!chunk) return;
    std::lock_guard lock(mMutex);
    const Header header = Header::of(chunk);
    auto* block = static_cast<Block*>(header.link);
    --block->liveChunks;
    if (static_cast<uint8_t*>(chunk) + header.size == block->end()) {
        block->used -= header.size + sizeof(Header);
    } else {
        insertFreeChunk(block, static_cast<uint8_t*>(chunk), header.size);
    }
    if (block->liveChunks > 0) return;
    // With several blocks the empty one goes; if it was the last, its predecessor serves new
    // chunks again. A sole block is kept and rewound, which drops its free list as well.
    if (mFirst != mCurrent) {
        deleteBlock(block);
    } else {
        block->used = 0;
        block->freeList = nullptr;
        block->largestFree = 0;
    }
}

// Merges the chunk with the first free neighbour that the list holds.
void AVMemoryPool::insertFreeChunk(Block* block, uint8_t* chunk, size_t size) {
    void* previous = nullptr;
    for (void* listed = block->freeList; listed;) {
        const Header header = Header::of(listed);
        auto* other = static_cast<uint8_t*>(listed);
        // The header between the two neighbours becomes usable space: 101 and 50 bytes merge to
        // 101 + 16 + 50 = 167 with a header of 16.
        const size_t merged = size + sizeof(Header) + header.size;
        if (other + header.size + sizeof(Header) == chunk) {
            Header{merged, header.link}.store(listed);
            block->largestFree = std::max(block->largestFree, merged);
            return;
        }
        if (chunk + size + sizeof(Header) == other) {
            Header{merged, header.link}.store(chunk);
            if (previous) {
                Header{Header::of(previous).size, chunk}.store(previous);
            } else {
                block->freeList = chunk;
            }
            block->largestFree = std::max(block->largestFree, merged);
            return;
        }
        previous = listed;
        listed = header.link;
    }
    Header{size, block->freeList}.store(chunk);
    block->freeList = chunk;
    block->largestFree = std::max(block->largestFree, size);
}

void MemoryPool::initialize() {
    if (getGlobalIntValue(QxGlobalConfig::kEnableMemoryPool, 0) == 0) return;
    mPool = &AVMemoryPool::defaultPool();
    AV_LOGI(this, "enable allocator");
    mEnableAVBufferReuse = getGlobalIntValue(QxGlobalConfig::kEnableBufferReuse, 0);
    AV_LOGI(this, "mEnableAVBufferReuse:%d", mEnableAVBufferReuse);
}

void* MemoryPool::ffMemAlloc(size_t size, size_t alignment) {
    if (size == 0) return nullptr;
    if (!std::has_single_bit(alignment)) {
        AV_LOGI(this, "invalid alignment:%zu", alignment);
        return nullptr;
    }
    // The chunk's own address is kept right below the aligned one.
    const size_t extra = alignment + sizeof(void*) - 1;
    void* chunk = nullptr;
    if (size <= std::numeric_limits<size_t>::max() - extra) {
        chunk = mPool ? mPool->alloc(size + extra) : malloc(size + extra);
    }
    if (!chunk) {
        AV_LOGI(this, "Couldn't allocate memory, size:%zu, alignment:%zu", size, alignment);
        return nullptr;
    }
    const uintptr_t lowest = reinterpret_cast<uintptr_t>(chunk) + sizeof(void*);
    // Rounds up to the alignment, after leaving room for the pointer. For alignment 64 and a chunk
    // at 0x1003, lowest is 0x100B and memory 0x1040. The rounding adds at most alignment - 1,
    // which extra covers.
    auto* memory = reinterpret_cast<uint8_t*>((lowest + alignment - 1) & ~(alignment - 1));
    memcpy(memory - sizeof(void*), &chunk, sizeof(void*));
    return memory;
}

void MemoryPool::ffMemFree(void* memory) {
    if (!memory) return;
    void* chunk = nullptr;
    memcpy(&chunk, static_cast<uint8_t*>(memory) - sizeof(void*), sizeof(void*));
    // Nothing in the memory tells where it came from, so mPool must be the same as when it was
    // allocated.
    if (mPool) {
        mPool->free(chunk);
    } else {
        std::free(chunk);
    }
}

}  // namespace com::zq::qxm
