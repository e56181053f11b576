// A pool of memory blocks for the large buffers of playback, and the switchboard that decides which
// allocations of the engine use it.
#pragma once

#include <cstddef>
#include <cstdint>
#include <mutex>

namespace com::zq::qxm {

// Carves chunks out of large heap blocks, reuses freed ones and gives a block back when it empties, all but
// the last. Chunks start at any address. Any thread may call.
class AVMemoryPool {
public:
    explicit AVMemoryPool(size_t blockSize);
    ~AVMemoryPool();
    AVMemoryPool(const AVMemoryPool&) = delete;
    AVMemoryPool& operator=(const AVMemoryPool&) = delete;

    // Shared by all players, never destroyed.
    static AVMemoryPool& defaultPool();

    void* alloc(size_t size);  // null for size 0 or when memory runs out
    // Chunks never shrink. When there is no room the answer is null and the chunk stays as it is.
    void* realloc(void* chunk, size_t size);
    void free(void* chunk);  // null is ignored

private:
    struct Block;
    struct Header;

    int32_t createMemoryBlock(size_t capacity);
    void deleteBlock(Block* block);
    static void* takeFreeChunk(Block* block, size_t size);
    static void insertFreeChunk(Block* block, uint8_t* chunk, size_t size);

    const size_t mBlockSize;
    std::mutex mMutex;  // guards all blocks
    Block* mFirst = nullptr;
    Block* mCurrent = nullptr;  // the last one; new chunks come from it
};

class MemoryPool {
public:
    static MemoryPool& instance() {
        static constinit MemoryPool pool;
        return pool;
    }

    // Reads the global configuration. Called once, before any decoder or demuxer runs.
    void initialize();

    AVMemoryPool* getAVMemoryPool() const { return mPool; }  // null while the pool is disabled
    int32_t isAVBufferReuseEnabled() const { return mEnableAVBufferReuse; }
    // Where engine buffers take their blocks; null: the heap.
    AVMemoryPool* bufferPool() const { return mEnableAVBufferReuse ? mPool : nullptr; }

    // From the pool when it is enabled, else from the heap. The alignment is a power of two; null when it
    // isn't, for size 0 and when memory runs out.
    void* ffMemAlloc(size_t size, size_t alignment);
    void ffMemFree(void* memory);

private:
    AVMemoryPool* mPool = nullptr;
    int32_t mEnableAVBufferReuse = 0;
};

}  // namespace com::zq::qxm
