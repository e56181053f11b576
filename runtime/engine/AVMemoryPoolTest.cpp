/*
 * Tests the block pool through exact chunk addresses, then under four threads, and finally the
 * aligned allocator with the pool off and on. The address tests rely on the pool's layout, in
 * which a header precedes each chunk and new chunks follow one another without gaps. The thread
 * test instead fills chunks with marks and looks for foreign bytes. The last test changes the
 * global configuration and the shared MemoryPool, and frees its blocks before switching.
 */
#include "runtime/engine/AVMemoryPool.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>
#include <limits>
#include <map>
#include <random>
#include <thread>
#include <vector>

#include "runtime/engine/AVBuffer.h"
#include "runtime/engine/QxGlobalConfig.h"

namespace com::zq::qxm {
namespace {

// Equals the size of the pool's private header, a size_t and a pointer on 64-bit platforms, and
// must change with it.
constexpr size_t kHeader = 16;

uint8_t* alloc(AVMemoryPool& pool, size_t size) { return static_cast<uint8_t*>(pool.alloc(size)); }

TEST(BlockPool, CarvesChunksAndReusesFreedOnes) {
    AVMemoryPool pool(1000);
    EXPECT_EQ(pool.alloc(0), nullptr);
    // With the header of 16 added, this size would wrap around to 7.
    EXPECT_EQ(pool.alloc(std::numeric_limits<size_t>::max() - 8), nullptr);
    uint8_t* a = alloc(pool, 101);
    uint8_t* b = alloc(pool, 50);
    uint8_t* c = alloc(pool, 50);
    EXPECT_EQ(b, a + 101 + kHeader);
    EXPECT_EQ(c, b + 50 + kHeader);
    // c lies behind b, so b goes to the free list instead of shortening the block.
    pool.free(b);
    pool.free(a);  // merges with b
    EXPECT_EQ(alloc(pool, 101 + kHeader + 50), a);
    // The free list is empty again, so this chunk is carved behind c.
    EXPECT_EQ(alloc(pool, 10), c + 50 + kHeader);
}

TEST(BlockPool, ReallocGrowsTheLastChunkInPlace) {
    AVMemoryPool pool(1000);
    EXPECT_EQ(pool.realloc(nullptr, 5), nullptr);
    uint8_t* a = alloc(pool, 3);
    memcpy(a, "abc", 3);
    EXPECT_EQ(pool.realloc(a, 100), a);
    EXPECT_EQ(pool.realloc(a, 1), a);
    // Takes the place behind a, so that the next growth has to move it.
    alloc(pool, 1);
    auto* moved = static_cast<uint8_t*>(pool.realloc(a, 200));
    EXPECT_NE(moved, a);
    EXPECT_EQ(memcmp(moved, "abc", 3), 0);
    // Neither growing in place nor a new chunk is possible, and the old chunk must survive that.
    EXPECT_EQ(pool.realloc(moved, std::numeric_limits<size_t>::max() - 8), nullptr);
    EXPECT_EQ(memcmp(moved, "abc", 3), 0);
}

// Any order of calls keeps all chunks apart; the sanitizer sees blocks that are lost or freed too early.
TEST(BlockPool, ChunksNeverOverlap) {
    AVMemoryPool pool(4096);
    std::vector<std::thread> threads;
    for (int seed = 0; seed < 4; ++seed) {
        threads.emplace_back([&pool, seed] {
            std::minstd_rand random(seed + 1);
            std::vector<std::pair<uint8_t*, size_t>> chunks;
            for (int i = 0; i < 5000; ++i) {
                // Each thread has its own 50 values, such as 50 to 99 for seed 1, so a byte
                // written by another thread shows up.
                const auto mark = static_cast<uint8_t>(seed * 50 + i % 50);
                if (chunks.size() < 30 && random() % 2) {
                    // About one size in eight is drawn from up to 6000, so some chunks exceed the
                    // block size of 4096.
                    const size_t size = 1 + random() % (random() % 8 ? 300 : 6000);
                    chunks.push_back({alloc(pool, size), size});
                    memset(chunks.back().first, chunks.back().first ? mark : 0, size);
                } else if (!chunks.empty()) {
                    auto& [chunk, size] = chunks[random() % chunks.size()];
                    ASSERT_TRUE(std::all_of(chunk, chunk + size, [&](uint8_t b) { return b == *chunk; }));
                    if (random() % 4 == 0) {
                        const uint8_t first = *chunk;
                        chunk = static_cast<uint8_t*>(pool.realloc(chunk, size + 100));
                        ASSERT_EQ(*chunk, first);
                        size += 100;
                        memset(chunk, mark, size);
                    } else {
                        pool.free(chunk);
                        // Fills the gap with the last entry, so the vector holds live chunks only.
                        chunk = chunks.back().first;
                        size = chunks.back().second;
                        chunks.pop_back();
                    }
                }
            }
            for (const auto& [chunk, size] : chunks) pool.free(chunk);
        });
    }
    for (std::thread& thread : threads) thread.join();
}

TEST(MemoryPool, AlignsWithAndWithoutThePool) {
    MemoryPool& memory = MemoryPool::instance();
    // The order matters: initialize() returns early for 0 and wouldn't clear a pool set before.
    for (const int enabled : {0, 1}) {
        QxGlobalConfig::instance().setIntValue(QxGlobalConfig::kEnableMemoryPool, enabled);
        QxGlobalConfig::instance().setIntValue(QxGlobalConfig::kEnableBufferReuse, 1);
        memory.initialize();
        EXPECT_EQ(memory.bufferPool() != nullptr, enabled == 1);
        for (const size_t alignment : {1, 8, 64, 4096}) {
            void* block = memory.ffMemAlloc(100, alignment);
            EXPECT_EQ(reinterpret_cast<uintptr_t>(block) % alignment, 0u);
            memset(block, 1, 100);
            memory.ffMemFree(block);
        }
        EXPECT_EQ(memory.ffMemAlloc(100, 48), nullptr);
        EXPECT_EQ(memory.ffMemAlloc(0, 64), nullptr);
        // The 71 extra bytes for alignment 64 would make this size wrap around.
        EXPECT_EQ(memory.ffMemAlloc(std::numeric_limits<size_t>::max() - 32, 64), nullptr);

        AVBuffer buffer, copy;
        buffer.assign(reinterpret_cast<const uint8_t*>("abc"), 3, 1);
        copy.copyFrom(&buffer);
        EXPECT_STREQ(static_cast<char*>(buffer.data()), "abc");
        EXPECT_EQ(memcmp(copy.data(), "abc", 3), 0);
    }
}

}  // namespace
}  // namespace com::zq::qxm
