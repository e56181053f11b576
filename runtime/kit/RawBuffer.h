// Reference-counted bytes that belong to someone else, and the handle that passes them on without copying.
#pragma once

#include <cstdint>

#include "runtime/kit/RefPtr.h"

namespace com::zq::plinthkit {

enum BufferFlag : uint32_t {
    kMutableBuffer = 1,  // a sole owner may change the bytes
};

class ORVANE_EXPORT RawBuffer final : public BaseRef {
public:
    using Release = void(void* opaque, uint8_t* data);

    RawBuffer(uint8_t* data, uint64_t size, Release* release, void* opaque, BufferFlag flags)
        : mData(data), mSize(size), mRelease(release), mOpaque(opaque), mFlags(flags) {}
    ~RawBuffer() override;

    uint8_t* data() const { return mData; }
    uint64_t size() const { return mSize; }
    BufferFlag flags() const { return mFlags; }

private:
    uint8_t* const mData;
    const uint64_t mSize;
    Release* const mRelease;
    void* const mOpaque;
    const BufferFlag mFlags;
};

// Holds a buffer, nothing, or an error code in place of one.
class ORVANE_EXPORT RawBufferRef {
public:
    using BufferFlag = plinthkit::BufferFlag;

    // `release` is called when the last reference goes; without one the data is deleted as an array. No data
    // or size 0 gives an empty handle, and the data stays with the caller.
    static RawBufferRef create(uint8_t* data, uint64_t size, RawBuffer::Release* release, void* opaque,
                               BufferFlag flags);
    static RawBufferRef withError(int code);

    RawBufferRef() = default;
    RawBufferRef(const RawBufferRef& other);
    RawBufferRef(RawBufferRef&& other) noexcept;
    RawBufferRef& operator=(RawBufferRef other) noexcept;

    const uint8_t* data() const { return mData; }
    int size() const { return mSize; }  // or the error code, below 0
    BufferFlag flags() const { return mBuffer ? mBuffer->flags() : BufferFlag{}; }

    // Gives up the buffer for writing when this is its only handle and it is mutable, else returns null. The
    // handle's data and size stay valid as long as the buffer lives.
    RefPtr<RawBuffer> mutData();

    // Drops a reference from UnSafe::refBufferOpaque. Fits the release callback of a media library's buffer.
    static void unrefOpaque(void* opaque, uint8_t* data);

private:
    friend struct UnSafe;
    void* refOpaque() const;

    RefPtr<RawBuffer> mBuffer;
    const uint8_t* mData = nullptr;
    int32_t mSize = 0;
};

}  // namespace com::zq::plinthkit
