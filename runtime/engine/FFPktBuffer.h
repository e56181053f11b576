// The buffer that carries a compressed packet of the media library, sharing its data.
#pragma once

#include <vector>

#include "runtime/engine/AVFieldBuffer.h"

struct AVPacket;

namespace com::zq::qxm::player {

// Owns a packet. release() drops the packet's content and keeps its shell for the next use.
class FFPktBuffer final : public AVFieldBuffer {
public:
    // What key::kPacketPairs holds a list of.
    struct Pair {
        int64_t value;
        uint8_t flag;
    };

    FFPktBuffer();
    ~FFPktBuffer() override;

    void* data() override;
    const void* data() const override;
    int64_t size() const override;
    // Takes over another packet. Its caller has taken the present one out with key::kPacket and owns it
    // now.
    int setData(void* packet, uint64_t size) override;
    int release() override;

    AVBuffer* clone() override;
    void copyTo(AVBuffer* target) override;
    int copyFrom(AVBuffer* source) override;

    int32_t getIntValue(uint32_t key, int32_t defaultValue) override;
    int setIntValue(uint32_t key, int32_t value) override;
    int64_t getInt64Value(uint32_t key, int64_t defaultValue) override;
    void* getPtrValue(uint32_t key) override;
    int setPtrValue(uint32_t key, void* value) override;  // key::kPacketPairs copies the list

protected:
    int32_t* intField(uint32_t id) override;
    int64_t* int64Field(uint32_t id) override;

private:
    void findSideData();

    AVPacket* mPacket;             // null only when its owner has taken it
    uint8_t* mSideData = nullptr;  // new codec parameters inside the packet
    int32_t mSideDataSize = 0;

    int32_t mMediaType = 0;
    int32_t mCodecId = 0;
    int32_t mSerial = 0;
    int32_t mPixelFormat = -1;
    int32_t mColorSpace = -1, mColorPrimaries = -1, mColorTransfer = -1;
    // Values that this layer only carries.
    int32_t mFlags = 0;
    int32_t mPacketTag = 0, mPacketMark = 0;
    int64_t mSourceTimeTag = -1;
    std::vector<Pair> mPairs;
};

}  // namespace com::zq::qxm::player
