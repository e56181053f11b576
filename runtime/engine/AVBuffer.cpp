/*
 * Manages one block of bytes from the pool found at construction, or from the heap without one;
 * the choice never changes, so reserve() and freeBlock() use the same allocator. assign() and the
 * copies get their room through reserve(), which replaces a block that is too small. release()
 * ends a use through the recycler or by deleting the buffer.
 */
#include "runtime/engine/AVBuffer.h"

#include <algorithm>
#include <cstring>
#include <new>

#include "runtime/engine/AVMemoryPool.h"

namespace com::zq::qxm {

AVBuffer::AVBuffer(int32_t kind) : mKind(kind), mPool(MemoryPool::instance().bufferPool()) {}

AVBuffer::~AVBuffer() { freeBlock(); }

int AVBuffer::getStringValue(uint32_t /*key*/, Strong<RefStr>* out) {
    if (out) out->reset();
    return -1;
}

void AVBuffer::freeBlock() {
    if (mPool) {
        mPool->free(mData);
    } else {
        delete[] mData;
    }
    mData = nullptr;
    mCapacity = 0;
}

int AVBuffer::setData(void* block, uint64_t size) {
    mData = static_cast<uint8_t*>(block);
    mCapacity = mSize = static_cast<int64_t>(size);
    return 0;
}

uint8_t* AVBuffer::reserve(uint64_t n) {
    if (n == 0) return nullptr;
    if (mData && static_cast<uint64_t>(mCapacity) >= n) return mData;
    // The old block goes first, so a failed allocation leaves an empty buffer with no capacity.
    freeBlock();
    mSize = 0;
    mData = mPool ? static_cast<uint8_t*>(mPool->alloc(n)) : new (std::nothrow) uint8_t[n];
    if (mData) mCapacity = static_cast<int64_t>(n);
    return mData;
}

void AVBuffer::assign(const uint8_t* source, int32_t length, int32_t zeroTail) {
    if (!source || length < 0 || zeroTail < 0 || length + int64_t{zeroTail} <= 0) return;
    uint8_t* block = reserve(int64_t{length} + zeroTail);
    if (!block) return;
    memcpy(block, source, length);
    memset(block + length, 0, zeroTail);
    mSize = length;
}

int32_t AVBuffer::setSize(int32_t size) {
    mSize = size;
    return size;
}

int64_t AVBuffer::setOffset(int32_t offset) {
    // A negative offset becomes a huge unsigned number and so ends up at the size: -1 with 300
    // bytes gives 300.
    mOffset = static_cast<int64_t>(std::min<uint64_t>(int64_t{offset}, mSize));
    return mOffset;
}

int AVBuffer::release() {
    mOffset = 0;
    // The link is moved out, so it serves one release: unless setLink() is called again, the next
    // release() deletes the buffer.
    if (const Strong<AVRecycle> recycler = std::move(mRecycler)) {
        recycler->recycle(this);
    } else {
        delete this;
    }
    return 0;
}

AVBuffer* AVBuffer::clone() {
    auto* copy = new AVBuffer(mKind);
    copyTo(copy);
    return copy;
}

void AVBuffer::copyTo(AVBuffer* target) {
    target->mKind = mKind;
    target->copyBytes(*this);
}

int AVBuffer::copyFrom(AVBuffer* source) {
    if (!source || source == this) return 0;
    if (mKind == source->mKind) {
        copyBytes(*source);
    } else {
        // Only the size goes; the block stays for the next reserve().
        mSize = 0;
    }
    return 0;
}

// Looks at the fields, not at data() and size(): a frame buffer answers its frame there.
void AVBuffer::copyBytes(const AVBuffer& source) {
    mSize = 0;
    if (!source.mData || source.mSize <= 0) return;
    if (uint8_t* block = reserve(source.mSize)) {
        memcpy(block, source.mData, source.mSize);
        mSize = source.mSize;
    }
}

}  // namespace com::zq::qxm
