// Plays what an HLS playlist leads to: the pictures and the sound may each have a list of their own.
#pragma once

#include "engine/demux/LibraryDemuxer.h"
#include "engine/demux/PacketAligner.h"
#include "engine/demux/Playlist.h"
#include "engine/demux/SegmentSource.h"

namespace com::zq::qxm::player {

class HlsDemuxer final : public Demuxer {
public:
    HlsDemuxer(std::unique_ptr<ByteSource> source, const InputContext& context);

    int32_t open();
    int32_t read(AVPacket* packet) override { return mAligner.read(packet); }
    int32_t seek(int64_t timeMs) override;
    bool isSeekable() const override { return mDurationMs > 0; }
    bool isInterleaved() const override {
        return mInputs.size() > 1 || !mInputs.front().playlist.segments.front().header;
    }

private:
    // Of one playlist, all tracks or some.
    struct Input {
        Playlist playlist;
        std::unique_ptr<SegmentSource> segments = nullptr;
        std::unique_ptr<LibraryDemuxer> demuxer = nullptr;  // reads them until the source ends
        double leftMs = 0;                                  // of the playlist, where it was begun
        int64_t offsetMs = 0;                               // of its packets' times
        PacketPtr next = makePacket();
        bool hasNext = false, isAtEnd = false;
        std::optional<int64_t> placeMs = {};  // of the next packet, in a time that doesn't jump
        int64_t shiftMs = 0;                  // from the packets' times to that one
    };

    void lookTwice();
    int32_t choosePlaylists(Playlist list, int depth);
    int32_t chooseSound(const Playlist& list, const std::string& group);
    int32_t openList(const Playlist& parent, const std::string& address, Playlist* out);
    int32_t openInputs(int64_t fromMs);
    int32_t openInput(Input& input, int64_t fromMs, std::optional<double> picturesLeftMs);
    int32_t beginSound();
    int32_t openDemuxer(Input& input);
    int32_t readAhead(Input& input);
    void findPlace(Input& input);
    int32_t readNext(AVPacket* packet);
    const Input& inputOf(int32_t kind) const;

    const InputContext& mContext;
    const std::unique_ptr<ByteSource> mSource;
    std::vector<Input> mInputs;  // the first has the pictures, the second, if any, the sound
    int mListsLeft = 64;         // that may be asked for

    // Since the last seek.
    PacketAligner mAligner{[this](AVPacket* packet) { return readNext(packet); }};
    int64_t mBeginMs = 0;
    std::optional<int64_t> mStartMs;  // is taken off all times
    bool mIsAtEnd = false;
};

}  // namespace com::zq::qxm::player
