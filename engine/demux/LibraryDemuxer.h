// Every container but FLV, through libavformat: MPEG-TS, MP4, HLS, plain audio and subtitle files.
//
// The library reads through our own sources, so that TLS, time-outs and interrupts are the same everywhere
// and a playlist from a server can't name a local file.
#pragma once

#include <deque>
#include <list>

#include "engine/demux/Demuxer.h"
#include "engine/demux/LibraryObjects.h"
#include "engine/demux/NalUnits.h"
#include "engine/demux/Playlist.h"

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

    static constexpr int64_t kMaxTimeMs = int64_t{1} << 50;  // sums of a few times don't overflow
    static int64_t toMs(int64_t time, AVRational base);

    int32_t openTracks();
    int32_t openInput(bool withoutParsers);
    void closeInput();
    bool claimVvcStreams();
    void chooseTracks();
    TrackFormat formatOf(AVStream& stream) const;

    int32_t readNext(AVPacket* packet);
    void stamp(AVPacket* packet, int32_t kind);

    // Times, in LibraryDemuxerSeek.cpp.
    void measure();
    int64_t lastTimeMs();
    bool isCutShort();
    int32_t reopenAt(int64_t timeMs);
    int32_t seekInFile(int64_t timeMs);
    int32_t seekTrack(int32_t kind, int64_t timeMs);
    int32_t seekToByte(int64_t position);
    bool hasPicturesNear(int64_t timeMs);
    int32_t stepBackToKeyFrame(int64_t position);
    void alignTracks(int32_t leading, int64_t timeMs);

    // What a playlist names.
    int openNested(AVIOContext** out, const std::string& name, const AVDictionary* options);
    int32_t takePlaylist(ByteSource& source, size_t addressSize, PlaylistGuard::Role role, std::string* text);
    std::unique_ptr<ByteSource> playlistSource(const std::string& text);
    void closeNested(AVIOContext* context);

    AVStream& streamOf(int32_t kind) const;
    bool isIndexed() const;

    const InputContext& mContext;
    const std::unique_ptr<ByteSource> mSource;
    std::string mPlaylist;  // empty when the source is none
    PlaylistGuard mPlaylistGuard;
    std::list<Io> mIos;  // the first one reads mSource
    AVFormatContext* mInput = nullptr;

    int32_t mSourceFailure = 0;  // of the last open or read; the library makes an end of some
    int32_t mRefusal = 0;        // of the playlists; the library would pass over it
    bool mIsOpening = true;
    std::vector<uint8_t> mOpeningBytes;  // all that was read meanwhile

    std::array<int, kMediaKinds> mStreams = {-1, -1, -1};
    std::array<int64_t, kMediaKinds> mNextDts = {};
    std::optional<int64_t> mStartMs;        // is taken off all times
    std::optional<NalFraming> mVvcFraming;  // when the container marks no key frames

    // Since the last seek.
    std::optional<int64_t> mPlaylistFromMs;  // what lies before is not offered to the library
    int64_t mPlaylistBeginMs = 0;            // the time of the first packet
    std::deque<PacketPtr> mReadAhead;
    std::array<std::optional<int64_t>, kMediaKinds> mBeginMs;  // of each track's next packet
    bool mIsAtEnd = false;
};

}  // namespace com::zq::qxm::player
