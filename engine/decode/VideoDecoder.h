// The video decoder node. With option::kDecodeExternInfo it also hands on what the stream's SEI messages
// carry.
#pragma once

#include <optional>

#include "engine/decode/AVDecoder.h"
#include "engine/demux/BufferRecycler.h"

namespace com::zq::qxm::player {

class VideoDecoder final : public AVDecoder {
public:
    explicit VideoDecoder(const NodeContext& context);

    int32_t getIntValue(uint32_t key, int32_t defaultValue) override;

private:
    struct PictureFormat {
        int32_t width = 0, height = 0, pixelFormat = -1;
        int32_t aspectNumerator = 0, aspectDenominator = 0;
        int32_t space = 0, primaries = 0, transfer = 0, range = 0;

        bool operator==(const PictureFormat&) const = default;
        int32_t packedColor() const { return transfer << 14 | primaries << 8 | space << 2 | range; }
    };

    int32_t maxQueuedFrames() const override;
    void onRunBegun() override;
    void onPacket(const AVPacket& packet) override;
    bool passesOver(const AVPacket& packet) override;
    bool toleratesFailure(int32_t failuresInARow) override;
    void onFrame(AVFrame* frame) override;
    void onSei(uint32_t type, Bytes payload, int64_t ptsMs) override;

    bool goesAhead(uint32_t type) const;
    int64_t timeForMoreSei(int64_t bytes);
    bool playsSoundOnly(const AVPacket& packet);
    int64_t aheadOfSoundMs(const AVPacket& packet);
    bool isTooLate(const AVPacket& packet);
    void announce(const PictureFormat& format);
    PictureFormat format() const;

    const Strong<BufferRecycler<ffmpeg::FFVideoBuffer>> mFrames =
        makeStrong<BufferRecycler<ffmpeg::FFVideoBuffer>>();
    int64_t mLastPts = 0;

    // Pictures that failed, less those that came since.
    struct {
        int64_t ms = 0;
        bool isPastKeyFrame = false;  // which should have ended the loss
        int32_t picturesSince = 0;
    } mLoss;
    int64_t mPacketMs = 0;

    int32_t mSeiOfPacket = 0;
    int64_t mSeiDebtBytes = 0, mSeiDebtTimeMs = 0;

    // Packets that are passed over, in radio mode or to catch up with the sound.
    struct {
        int32_t serial = 0;
        std::optional<int64_t> endPts = {};  // it ends where decoding can begin from there on
        bool isWanted = false;               // by the host
        std::optional<int64_t> lateSinceMs = {};
    } mGap;

    mutable std::mutex mMutex;  // guards mFormat
    PictureFormat mFormat;
};

}  // namespace com::zq::qxm::player
