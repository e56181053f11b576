#include "runtime/engine/FFPktBuffer.h"

extern "C" {
#include <libavcodec/packet.h>
}

namespace com::zq::qxm::player {

namespace {

// The bit that a key of its own reads and writes in the flags; 0 for other keys.
int32_t flagBit(uint32_t id) { return id == 881 ? 1 : id == 649 ? 2 : id == 1138 ? 4 : 0; }

}  // namespace

FFPktBuffer::FFPktBuffer() : AVFieldBuffer(3), mPacket(av_packet_alloc()) {}

FFPktBuffer::~FFPktBuffer() { av_packet_free(&mPacket); }

void* FFPktBuffer::data() { return mPacket ? mPacket->data : nullptr; }

const void* FFPktBuffer::data() const { return mPacket ? mPacket->data : nullptr; }

int64_t FFPktBuffer::size() const { return mPacket ? mPacket->size : 0; }

int FFPktBuffer::setData(void* packet, uint64_t size) {
    mPacket = static_cast<AVPacket*>(packet);
    mSize = static_cast<int64_t>(size);
    findSideData();
    return 0;
}

void FFPktBuffer::findSideData() {
    size_t size = 0;
    mSideData = mPacket ? av_packet_get_side_data(mPacket, AV_PKT_DATA_NEW_EXTRADATA, &size) : nullptr;
    mSideDataSize = static_cast<int32_t>(size);
}

int FFPktBuffer::release() {
    if (mPacket) av_packet_unref(mPacket);
    mSideData = nullptr;
    mSideDataSize = 0;
    mFlags = 0;
    return AVFieldBuffer::release();
}

AVBuffer* FFPktBuffer::clone() {
    auto* copy = new FFPktBuffer;
    copy->copyFrom(this);
    return copy;
}

void FFPktBuffer::copyTo(AVBuffer* target) { target->copyFrom(this); }

int FFPktBuffer::copyFrom(AVBuffer* source) {
    if (!source || source == this) return 0;
    AVFieldBuffer::copyFrom(source);
    if (const auto* packet = static_cast<const AVPacket*>(source->getPtrValue(76))) {
        if (!mPacket) mPacket = av_packet_alloc();
        av_packet_unref(mPacket);
        av_packet_ref(mPacket, packet);
        findSideData();
    }
    for (const uint32_t key : {2, 5, 31, 93, 200, 201, 202, 255}) {
        *intField(key) = source->getIntValue(key, -1);
    }
    mFlags = source->getIntValue(30, -1);
    mKey874 = source->getInt64Value(874, -1);
    return 0;
}

int32_t* FFPktBuffer::intField(uint32_t id) {
    switch (id) {
        case 2: return &mMediaType;
        case 5: return &mCodecId;
        case 31: return &mPixelFormat;
        case 93: return &mSerial;
        case 200: return &mColorSpace;
        case 201: return &mColorPrimaries;
        case 202: return &mColorTransfer;
        case 255: return &mKey255;
        case 336: return &mKey336;
        default: return nullptr;
    }
}

int64_t* FFPktBuffer::int64Field(uint32_t id) { return id == 874 ? &mKey874 : nullptr; }

int32_t FFPktBuffer::getIntValue(uint32_t key, int32_t defaultValue) {
    const uint32_t id = keyId(key);
    if (const int32_t bit = flagBit(id)) return (mFlags & bit) != 0;
    switch (id) {
        case 3: return mMediaType;
        case 4: return mPacket ? mPacket->stream_index : defaultValue;
        case 30: return mFlags;
        case 72: return mPacket ? mPacket->flags : defaultValue;
        case 78: return mSideDataSize;
        default: return AVFieldBuffer::getIntValue(key, defaultValue);
    }
}

int FFPktBuffer::setIntValue(uint32_t key, int32_t value) {
    const int32_t bit = flagBit(keyId(key));
    if (bit == 0) return AVFieldBuffer::setIntValue(key, value);
    mFlags = value != 0 ? mFlags | bit : mFlags & ~bit;
    return 0;
}

int64_t FFPktBuffer::getInt64Value(uint32_t key, int64_t defaultValue) {
    if (mPacket) {
        switch (keyId(key)) {
            case 64: return mPacket->pts;
            case 65: return mPacket->dts;
            case 73: return mPacket->duration;
            case 74: return mPacket->pos;
        }
    }
    return AVFieldBuffer::getInt64Value(key, defaultValue);
}

void* FFPktBuffer::getPtrValue(uint32_t key) {
    switch (keyId(key)) {
        case 76: return mPacket;
        case 77: return mSideData;
        case 289: return &mPairs;
        default: return nullptr;
    }
}

int FFPktBuffer::setPtrValue(uint32_t key, void* value) {
    if (keyId(key) != 289) return -1;
    mPairs = value ? *static_cast<const std::vector<Pair>*>(value) : std::vector<Pair>();
    return 0;
}

}  // namespace com::zq::qxm::player
