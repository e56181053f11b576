// One track of the formater: its cache of packets and the figures that the player asks of it.
#pragma once

#include <optional>

#include "engine/demux/MeteredQueue.h"
#include "engine/demux/StageStalls.h"
#include "engine/demux/TrackFormat.h"

struct AVPacket;

namespace com::zq::qxm::player {

// The queue and the atomics serve any thread; the rest is the formater's.
struct FormaterTrack {
    explicit FormaterTrack(int32_t mediaKind);

    void reset();    // for a new run
    void restart();  // after a seek

    // Queues a parameter unless the reader has this format already.
    void announce(const TrackFormat& next);
    bool hasReader() const { return !isDiscarded && !isMissing; }
    // Gives the packet its duration and counts it.
    void measure(AVPacket* packet);
    // A picture that would be shown long after it is decoded has a damaged time, and would hold up the
    // others.
    void mendPts(AVPacket* packet) const;

    const int32_t kind;
    MeteredQueue queue;
    StageStalls stalls;

    std::optional<TrackFormat> format;
    bool isDiscarded = false;    // by the host's wish
    bool isMissing = false;      // the other track plays, and this one has yet to begin
    int64_t keyFrameWaitMs = 0;  // its packets are left out up to a key frame, but no longer than that
    std::optional<int64_t> lastDts;
    int32_t segment = 0;  // of a playlist, that brought the last packet

    std::atomic<bool> isAbsent;    // as TrackPresence has it
    std::atomic<bool> isToFollow;  // as key::kIsToFollow
    std::atomic<int32_t> codecId;
    std::atomic<int64_t> firstPacketTime, firstPosition, firstPts, newestPts;
    std::atomic<int64_t> previousGopBitrate, meanBitrate;  // bits per second

private:
    int64_t mStepMs = 0;
    int64_t mGopBytes = 0, mGopMs = 0;
    int64_t mTotalBytes = 0, mTotalMs = 0;
};

}  // namespace com::zq::qxm::player
