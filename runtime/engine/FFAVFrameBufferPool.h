// Recycled memory for the pictures and samples that the media library's software decoders write.
//
// A decoder draws its frames from here while its context's get_buffer2 is ffGetBuffer2 and its opaque points
// to an FFGetBufferContext. A frame's memory comes back when the last reference to it goes, on whatever
// thread.
#pragma once

#include <cstddef>
#include <cstdint>
#include <deque>
#include <limits>
#include <memory>
#include <mutex>

struct AVCodec;
struct AVCodecContext;
struct AVFrame;

namespace com::zq::qxm::ffmpeg {

class FFAVFrameBuffer {
public:
    // The layouts of pictures.
    enum Type : int32_t {
        kYuv420 = 1,
        kYuv422 = 2,
        kYuv444 = 3,
        kYuv420High = 4,  // these three: 10 bits in two bytes
        kYuv422High = 5,
        kYuv444High = 6,
    };

    virtual ~FFAVFrameBuffer() = default;
    virtual int32_t getType() const { return 0; }

    bool isUsable() const { return mMemory != nullptr; }  // false when memory ran out
    void clear();

protected:
    // Room for that many bytes and for what the library's kernels touch behind a picture.
    void reserve(size_t size);

    struct Deleter {
        void operator()(uint8_t* memory) const;
    };
    std::unique_ptr<uint8_t, Deleter> mMemory;

private:
    size_t mReserved = 0;
};

// Three planes, back to back.
class FFVideoFrameBuffer final : public FFAVFrameBuffer {
public:
    FFVideoFrameBuffer(int32_t width, int32_t height, Type type) { configure(width, height, type); }

    void configure(int32_t width, int32_t height, Type type);
    bool matches(int32_t width, int32_t height, Type type) const {
        return width == mWidth && height == mHeight && type == mType;
    }
    int32_t getType() const override { return mType; }

    uint8_t* plane(int i) const { return mMemory.get() + mOffsets[i]; }
    size_t planeSize(int i) const { return size_t{1} * lineSize(i) * (i == 0 ? mHeight : mChromaHeight); }
    int32_t lineSize(int i) const { return mBytesPerSample * (i == 0 ? mWidth : mChromaWidth); }
    size_t capacity() const { return mCapacity; }

private:
    Type mType{};
    int32_t mWidth = 0, mHeight = 0;
    int32_t mChromaWidth = 0, mChromaHeight = 0;
    int32_t mBytesPerSample = 0;
    size_t mOffsets[3] = {};
    size_t mCapacity = 0;
};

// Equal planes, back to back.
class FFAudioFrameBuffer final : public FFAVFrameBuffer {
public:
    FFAudioFrameBuffer(int32_t planes, int32_t planeSize) { configure(planes, planeSize); }

    void configure(int32_t planes, int32_t planeSize);
    bool matches(int32_t planes, int32_t planeSize) const {
        return planes == mPlanes && planeSize == mPlaneSize;
    }

    uint8_t* plane(int i) const { return mMemory.get() + size_t{1} * i * mPlaneSize; }
    size_t planeSize(int) const { return mPlaneSize; }

private:
    int32_t mPlanes = 0, mPlaneSize = 0;
};

class FFAVFrameBufferPool {
public:
    using Handle = std::unique_ptr<FFAVFrameBuffer>;
    static constexpr uint64_t kNoLimit = std::numeric_limits<uint64_t>::max();

    // With zeroFill new buffers are cleared, reused ones never.
    explicit FFAVFrameBufferPool(bool zeroFill, uint64_t limit = kNoLimit);
    ~FFAVFrameBufferPool();
    FFAVFrameBufferPool(const FFAVFrameBufferPool&) = delete;
    FFAVFrameBufferPool& operator=(const FFAVFrameBufferPool&) = delete;

    // The process-wide one. The first call's arguments count.
    static const std::shared_ptr<FFAVFrameBufferPool>& instance(bool zeroFill, uint64_t limit);

    int32_t getFrameBuffer(Handle& out);  // -1 when the pool is empty
    // -1 leaves it with the caller: more than `limit` wait already.
    int32_t returnFrameBuffer(Handle& handle);
    void release();  // frees what waits

    // A buffer of the pool when there is one, else a new one. Null when memory runs out.
    std::unique_ptr<FFVideoFrameBuffer> createVideoBuffer(int32_t width, int32_t height,
                                                          FFAVFrameBuffer::Type type) {
        return create<FFVideoFrameBuffer>(width, height, type);
    }
    std::unique_ptr<FFAudioFrameBuffer> createAudioBuffer(int32_t planes, int32_t planeSize) {
        return create<FFAudioFrameBuffer>(planes, planeSize);
    }

private:
    template <class Buffer, class... Layout>
    std::unique_ptr<Buffer> create(Layout... layout);

    const bool mZeroFill;
    const uint64_t mLimit;
    std::mutex mMutex;
    std::deque<Handle> mHandles;  // guarded by mMutex; oldest first
};

// What a codec wrapper keeps for its decoder. Frames may outlive it.
struct FFGetBufferContext {
    // Before the decoder is opened: lets it draw its frames from here when that is wanted and the codec can.
    // Pictures in other formats than those of FFAVFrameBuffer::Type still come from the library.
    void install(AVCodecContext* context, const AVCodec* codec, bool enable);

    static constexpr uint64_t kSharedLimit = 40;

    // The decoder's own pool serves pictures, the shared one sound.
    const std::shared_ptr<FFAVFrameBufferPool> ownPool = std::make_shared<FFAVFrameBufferPool>(true);
    const std::shared_ptr<FFAVFrameBufferPool> sharedPool = FFAVFrameBufferPool::instance(true, kSharedLimit);
};

// The get_buffer2 callback. Negative for formats and sizes that the pools don't serve.
int ffGetBuffer2(AVCodecContext* context, AVFrame* frame, int flags);

}  // namespace com::zq::qxm::ffmpeg
