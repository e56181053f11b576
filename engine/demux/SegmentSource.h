// The segments of a playlist as one stream of bytes.
#pragma once

#include <chrono>
#include <optional>

#include "engine/demux/Playlist.h"

namespace com::zq::qxm::player {

// Reads a live playlist again and again, as long as the server adds to it. A segment that can't be had is
// left out, and a list that can't be had is asked for again; several failures in a row are an error.
//
// It ends wherever the format may change, since a demuxer would take no notice, and reading goes on for the
// next one. The sound also ends where its list pauses, so that the pictures needn't wait.
class SegmentSource final : public ByteSource {
public:
    // The playlist has segments. A finished one begins with that which holds the time. The sound of live
    // pictures begins where as much is left as of them, and the context doesn't count its segments.
    SegmentSource(const InputContext& context, Playlist playlist, int64_t fromMs,
                  std::optional<double> picturesLeftMs = {});

    // At an end: whether it was the last, and whether the next read will bring bytes or an error without a
    // wait.
    bool isOver() const { return mNumber >= mPlaylist.endNumber() && (mIsCounted || mPlaylist.isFinished); }
    bool isReady();
    int64_t beginMs() const { return mBeginMs; }  // where in the finished playlist it began
    double leftMs() const;                        // of the playlist
    int64_t size() const override { return -1; }
    std::string url() const override { return mPlaylist.url; }

private:
    using Clock = std::chrono::steady_clock;

    int64_t readSome(std::span<uint8_t> out) override;
    int32_t seekTo(int64_t position) override;

    void notePlace(int64_t bytesRead);
    bool needsHeader(const Playlist::Segment& segment) const;
    int32_t findSegment(Playlist::Segment** segment);
    int32_t open(Playlist::Segment& segment);
    int32_t open(const Playlist::Part& part);
    Clock::time_point nextLoadTime() const;
    int32_t reload();

    const InputContext& mContext;
    const bool mIsCounted;
    Playlist mPlaylist;
    int64_t mNumber;  // of the next segment
    int64_t mBeginMs = 0;

    std::shared_ptr<const Playlist::Part> mHeader;  // the last that was read
    bool mHasBegun = false;                         // to bring bytes, since it ended last
    std::unique_ptr<ByteSource> mPart;              // being read: a segment, or a header
    bool mIsHeader = false;
    int mLostInARow = 0;  // segments, though their headers may have come
    int64_t mPartBytesLeft = 0, mPartBytesRead = 0;
    int mSegmentsOpened = 0;

    Clock::time_point mLoadedTime = Clock::now();
    bool mHasBroughtNews = true;  // the last load
};

}  // namespace com::zq::qxm::player
