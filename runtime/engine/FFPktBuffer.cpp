/*
 * Puts an AVPacket behind the engine's keyed value interface. A packet comes in by setData, which
 * takes it over, or by copyFrom, which makes a reference to another buffer's packet; both then
 * look up the side data afresh. Getters answer from the packet where it has the value itself, and
 * otherwise from the members or the base class. Since the packet can be taken out with
 * key::kPacket, readers check mPacket for null first.
 */
#include "runtime/engine/FFPktBuffer.h"

#include "runtime/engine/AVNumbers.h"

extern "C" {
#include <libavcodec/packet.h>
}

namespace com::zq::qxm::player {

namespace {

// The bit that a key of its own reads and writes in the flags; 0 for other keys.
int32_t flagBit(uint32_t id) {
    switch (id) {
        case key::kPacketFlagBit0: return 1 << 0;
        case key::kPacketFlagBit1: return 1 << 1;
        case key::kPacketFlagBit2: return 1 << 2;
        default: return 0;
    }
}

}  // namespace

FFPktBuffer::FFPktBuffer() : AVFieldBuffer(kPacket), mPacket(av_packet_alloc()) {}

// av_packet_free does nothing for a null packet, so a buffer whose packet was taken out can be
// destroyed as well.
FFPktBuffer::~FFPktBuffer() { av_packet_free(&mPacket); }

void* FFPktBuffer::data() { return mPacket ? mPacket->data : nullptr; }

const void* FFPktBuffer::data() const { return mPacket ? mPacket->data : nullptr; }

int64_t FFPktBuffer::size() const { return mPacket ? mPacket->size : 0; }

// Expects an AVPacket, although data() answers that packet's bytes. The former pointer is
// overwritten and not freed, as it belongs to whoever took it out.
int FFPktBuffer::setData(void* packet, uint64_t size) {
    mPacket = static_cast<AVPacket*>(packet);
    mSize = static_cast<int64_t>(size);
    findSideData();
    return 0;
}

// mSideData points into the packet and isn't owned, so it has to be looked up again whenever the
// packet changes. Without such side data it is null and the size 0.
void FFPktBuffer::findSideData() {
    size_t size = 0;
    mSideData = mPacket ? av_packet_get_side_data(mPacket, AV_PKT_DATA_NEW_EXTRADATA, &size) : nullptr;
    mSideDataSize = static_cast<int32_t>(size);
}

int FFPktBuffer::release() {
    // Unref also puts the packet's fields back to their defaults: pts and dts read AV_NOPTS_VALUE
    // until it is filled again. The side data goes with it, hence the cleared pointer.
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
    // A source that answers null here leaves the present packet as it is; the fields below are
    // copied all the same.
    if (const auto* packet = static_cast<const AVPacket*>(source->getPtrValue(key::kPacket))) {
        if (!mPacket) mPacket = av_packet_alloc();
        // av_packet_ref overwrites its target without releasing it, so the old content must go
        // first or its reference would leak.
        av_packet_unref(mPacket);
        av_packet_ref(mPacket, packet);
        findSideData();
    }
    // The result of intField is written through unchecked, so a key added to this list needs its
    // case there too. What the source doesn't know becomes -1.
    for (const uint32_t id : {key::kMediaType, key::kCodecId, key::kPixelFormat, key::kSerial,
                              key::kColorSpace, key::kColorPrimaries, key::kColorTransfer, key::kPacketTag}) {
        *intField(id) = source->getIntValue(id, -1);
    }
    mFlags = source->getIntValue(key::kFlags, -1);
    mSourceTimeTag = source->getInt64Value(key::kSourceTimeTag, -1);
    return 0;
}

int32_t* FFPktBuffer::intField(uint32_t id) {
    switch (id) {
        case key::kMediaType: return &mMediaType;
        case key::kCodecId: return &mCodecId;
        case key::kPixelFormat: return &mPixelFormat;
        case key::kSerial: return &mSerial;
        case key::kColorSpace: return &mColorSpace;
        case key::kColorPrimaries: return &mColorPrimaries;
        case key::kColorTransfer: return &mColorTransfer;
        case key::kPacketTag: return &mPacketTag;
        case key::kPacketMark: return &mPacketMark;
        default: return nullptr;
    }
}

int64_t* FFPktBuffer::int64Field(uint32_t id) {
    return id == key::kSourceTimeTag ? &mSourceTimeTag : nullptr;
}

int32_t FFPktBuffer::getIntValue(uint32_t key, int32_t defaultValue) {
    const uint32_t id = keyId(key);
    // The single bits come before the switch and answer 0 or 1: with mFlags 5, bits 0 and 2 answer
    // 1 and bit 1 answers 0.
    if (const int32_t bit = flagBit(id)) return (mFlags & bit) != 0;
    switch (id) {
        case key::kStreamIndex: return mMediaType;
        case key::kSourceStreamIndex: return mPacket ? mPacket->stream_index : defaultValue;
        case key::kFlags: return mFlags;
        case key::kPacketFlags: return mPacket ? mPacket->flags : defaultValue;
        case key::kSideDataSize: return mSideDataSize;
        default: return AVFieldBuffer::getIntValue(key, defaultValue);
    }
}

int FFPktBuffer::setIntValue(uint32_t key, int32_t value) {
    const int32_t bit = flagBit(keyId(key));
    if (bit == 0) return AVFieldBuffer::setIntValue(key, value);
    // Other bits stay untouched: from 5, setting bit 1 gives 7, and clearing bit 0 gives 4. Any
    // value but 0 sets the bit.
    mFlags = value != 0 ? mFlags | bit : mFlags & ~bit;
    return 0;
}

int64_t FFPktBuffer::getInt64Value(uint32_t key, int64_t defaultValue) {
    // The packet's numbers are handed on unscaled, and an unset pts comes as AV_NOPTS_VALUE, not
    // as defaultValue.
    if (mPacket) {
        switch (keyId(key)) {
            case key::kPts: return mPacket->pts;
            case key::kDts: return mPacket->dts;
            case key::kFrameDurationMs: return mPacket->duration;
            case key::kPacketPosition: return mPacket->pos;
        }
    }
    return AVFieldBuffer::getInt64Value(key, defaultValue);
}

void* FFPktBuffer::getPtrValue(uint32_t key) {
    switch (keyId(key)) {
        case key::kPacket: return mPacket;
        case key::kSideData: return mSideData;
        case key::kPacketPairs: return &mPairs;
        default: return nullptr;
    }
}

int FFPktBuffer::setPtrValue(uint32_t key, void* value) {
    if (keyId(key) != key::kPacketPairs) return -1;
    // Null empties the list. The cast can't check the type, so the caller must pass a std::vector
    // of Pair.
    mPairs = value ? *static_cast<const std::vector<Pair>*>(value) : std::vector<Pair>();
    return 0;
}

}  // namespace com::zq::qxm::player
