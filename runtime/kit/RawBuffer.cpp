#include "runtime/kit/RawBuffer.h"

#include <algorithm>
#include <utility>

namespace com::zq::plinthkit {

RawBuffer::~RawBuffer() {
    if (mRelease) {
        mRelease(mOpaque, mData);
    } else {
        delete[] mData;
    }
}

RawBufferRef RawBufferRef::create(uint8_t* data, uint64_t size, RawBuffer::Release* release, void* opaque,
                                  BufferFlag flags) {
    RawBufferRef ref;
    if (data && size > 0) {
        ref.mBuffer = makeRef<RawBuffer>(data, size, release, opaque, flags);
        ref.mData = data;
        ref.mSize = static_cast<int32_t>(size);
    }
    return ref;
}

RawBufferRef RawBufferRef::withError(int code) {
    RawBufferRef ref;
    ref.mSize = code;
    return ref;
}

// Without a buffer only an error code is worth keeping.
RawBufferRef::RawBufferRef(const RawBufferRef& other)
    : mBuffer(other.mBuffer),
      mData(mBuffer ? other.mData : nullptr),
      mSize(mBuffer ? other.mSize : std::min(other.mSize, 0)) {}

RawBufferRef::RawBufferRef(RawBufferRef&& other) noexcept
    : mBuffer(std::move(other.mBuffer)),
      mData(mBuffer ? other.mData : nullptr),
      mSize(mBuffer ? other.mSize : std::min(other.mSize, 0)) {
    other.mData = nullptr;
    other.mSize = 0;
}

RawBufferRef& RawBufferRef::operator=(RawBufferRef other) noexcept {
    mBuffer.swap(other.mBuffer);
    mData = other.mData;
    mSize = other.mSize;
    return *this;
}

RefPtr<RawBuffer> RawBufferRef::mutData() {
    if (!(flags() & kMutableBuffer) || mBuffer->refCount() > 1) return {};
    return std::move(mBuffer);
}

void* RawBufferRef::refOpaque() const { return RefPtr<RawBuffer>(mBuffer).detach(); }

void RawBufferRef::unrefOpaque(void* opaque, uint8_t*) { UnSafe::decRef(static_cast<RawBuffer*>(opaque)); }

void* UnSafe::refBufferOpaque(RawBufferRef& ref) { return ref.refOpaque(); }

}  // namespace com::zq::plinthkit
