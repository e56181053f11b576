// Every container but FLV, through libavformat: MPEG-TS, MP4, plain audio and subtitle files.
//
// The library reads through our own sources, so that TLS, time-outs and interrupts are the same everywhere,
// and opens nothing itself.
#pragma once

#include <chrono>

#include "engine/demux/Demuxer.h"
#include "engine/demux/LibraryObjects.h"
#include "engine/demux/NalUnits.h"
#include "engine/demux/PacketAligner.h"

namespace com::zq::qxm::player {

class LibraryDemuxer final : public Demuxer {
public:
    LibraryDemuxer(std::unique_ptr<ByteSource> source, const InputContext& context);
    ~LibraryDemuxer() override;

    int32_t open();
    int32_t read(AVPacket* packet) override { return mAligner.read(packet); }
    int32_t seek(int64_t timeMs) override;
    bool isSeekable() const override { return mDurationMs > 0; }
    bool hasLength() const override { return mSource->isSeekable(); }

private:
    class Io;
    using Clock = std::chrono::steady_clock;

    static constexpr int64_t kMaxTimeMs = int64_t{1} << 50;  // sums of a few times don't overflow
    static int64_t toMs(int64_t time, AVRational base);

    int32_t openInput();
    int32_t openInput(bool isMp4, int flags);
    void allowReading();
    void claimVvcStreams();
    void chooseTracks();
    TrackFormat formatOf(AVStream& stream) const;

    int32_t readNext(AVPacket* packet);
    void stamp(AVPacket* packet, int32_t kind);

    // Times, in LibraryDemuxerSeek.cpp.
    void measure();
    int64_t extrapolatedMs();
    int64_t lastTimeMs();
    bool isCutShort();
    int32_t seekTrack(int32_t kind, int64_t timeMs);
    int32_t seekToByte(int64_t position);
    bool hasPicturesNear(int64_t timeMs);
    int32_t stepBackToKeyFrame(int64_t position);

    AVStream& streamOf(int32_t kind) const;
    bool isIndexed() const;
    bool lacksTimes() const;

    const InputContext& mContext;
    std::unique_ptr<ByteSource> mSource;
    const bool mIsFromServer;  // which may mean us harm
    std::unique_ptr<Io> mIo;
    AVFormatContext* mInput = nullptr;

    int32_t mSourceFailure = 0;  // of the last read; the library makes an end of some
    bool mIsAstray = false;      // the source may be elsewhere than the library believes
    int64_t mBytesLeft = 0;      // that the library may read before it has to bring something
    Clock::time_point mIndexDeadline = Clock::time_point::max();
    Clock::time_point mSeekDeadline = Clock::time_point::max();
    bool mIsOpening = true;
    std::vector<uint8_t> mOpeningBytes;  // all that was read meanwhile

    std::array<int, kMediaKinds> mStreams = {-1, -1, -1};
    std::array<int64_t, kMediaKinds> mNextDts = {};
    std::optional<int64_t> mStartMs;     // is taken off all times
    std::optional<NalFraming> mFraming;  // of the pictures
    bool mMarksEveryPicture = false;     // as a key frame

    // Since the last seek.
    PacketAligner mAligner{[this](AVPacket* packet) { return readNext(packet); }};
    bool mIsAtEnd = false;
};

}  // namespace com::zq::qxm::player
