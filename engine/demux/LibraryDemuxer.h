// Every container but FLV, through libavformat: MPEG-TS, MP4, HLS, plain audio and subtitle files.
//
// The library reads through our own sources, so that TLS, time-outs and interrupts are the same everywhere
// and a playlist from a server can't name a local file.
#pragma once

#include <list>

#include "engine/demux/Demuxer.h"
#include "engine/demux/NalUnits.h"

struct AVDictionary;
struct AVFormatContext;
struct AVIOContext;
struct AVStream;

namespace com::zq::qxm::player {

class LibraryDemuxer final : public Demuxer {
public:
    LibraryDemuxer(std::unique_ptr<ByteSource> source, const InputContext& context);
    ~LibraryDemuxer() override;

    int32_t open();
    int32_t read(AVPacket* packet) override;
    int32_t seek(int64_t timeMs) override;
    bool isSeekable() const override { return mDurationMs > 0; }

private:
    class Io;

    int32_t openInput(bool withoutParsers);
    void closeInput();
    bool claimVvcStreams();
    void chooseTracks();
    TrackFormat formatOf(AVStream& stream) const;
    void stamp(AVPacket* packet, int32_t kind);

    // What a playlist names.
    int openNested(AVIOContext** out, const std::string& name, const AVDictionary* options);
    void closeNested(AVIOContext* context);

    const InputContext& mContext;
    const std::unique_ptr<ByteSource> mSource;
    bool mIsPlaylist = false;
    std::list<Io> mIos;  // the first one reads mSource
    AVFormatContext* mInput = nullptr;

    int32_t mSourceFailure = 0;  // of the last open or read; the library makes an end of some
    bool mIsOpening = true;
    std::vector<uint8_t> mOpeningBytes;  // all that was read meanwhile

    std::array<int, kMediaKinds> mStreams = {-1, -1, -1};
    std::array<int64_t, kMediaKinds> mNextDts = {};
    std::optional<int64_t> mStartMs;        // is taken off all times
    std::optional<NalFraming> mVvcFraming;  // when the container marks no key frames
};

}  // namespace com::zq::qxm::player
