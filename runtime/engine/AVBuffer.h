// What moves through the pipeline: packets, frames, parameters, commands and message payloads are buffers.
#pragma once

#include "runtime/engine/AVValue.h"

namespace com::zq::qxm {

class AVBuffer;
class AVMemoryPool;

// Takes back the buffers that it has handed out, on the thread that releases them.
class AVRecycle : public virtual BaseRef {
public:
    virtual void recycle(AVBuffer* buffer) = 0;
};

// Has one owner at a time, who passes it on or calls release(). Holds an optional block of bytes.
class AVBuffer : public AVValue {
public:
    enum Kind : int32_t {
        kPlain = -1,
        kControl = 0,  // packs and parameters: key::kPackCode tells them apart
        kVideoFrame = 1,
        kAudioFrame = 2,
        kPacket = 3,
        kMessage = 4,
    };

    explicit AVBuffer(int32_t kind = kPlain);
    ~AVBuffer() override;
    AVBuffer(const AVBuffer&) = delete;
    AVBuffer& operator=(const AVBuffer&) = delete;

    // A buffer without texts empties the holder.
    int getStringValue(uint32_t key, Strong<RefStr>* out) override;

    // Takes over a block that came from this buffer's allocator; a block held before is not freed.
    virtual int setData(void* block, uint64_t size);
    // Room for n bytes: the present block when it is large enough, else a new one without the old content.
    virtual uint8_t* reserve(uint64_t n);
    // Copies the bytes and puts zeros behind them, which don't count for the size.
    virtual void assign(const uint8_t* source, int32_t length, int32_t zeroTail);
    virtual int32_t setSize(int32_t size);
    virtual int64_t setOffset(int32_t offset);  // at most the size

    // Ends the owner's use: the buffer goes back to its recycler, or is deleted.
    virtual int release();

    virtual AVBuffer* clone();               // a plain buffer, unless a class says otherwise
    virtual void copyTo(AVBuffer* target);   // kind and bytes
    virtual int copyFrom(AVBuffer* source);  // bytes of a buffer of the same kind; any other empties this one

    virtual void* data() { return mData; }
    virtual const void* data() const { return mData; }
    virtual int64_t size() const { return mSize; }
    int64_t offset() const { return mOffset; }
    int32_t kind() const { return mKind; }

    void setLink(AVRecycle* recycler) { mRecycler = Strong<AVRecycle>(recycler); }

protected:
    int64_t mSize = 0;

private:
    void freeBlock();
    void copyBytes(const AVBuffer& source);

    Strong<AVRecycle> mRecycler;
    int32_t mKind;
    int64_t mOffset = 0;
    int64_t mCapacity = 0;
    uint8_t* mData = nullptr;
    AVMemoryPool* const mPool;  // null: the heap
};

// How a list or a pool ends an item that it still holds.
inline void disposeItem(AVBuffer* buffer) { buffer->release(); }

}  // namespace com::zq::qxm
