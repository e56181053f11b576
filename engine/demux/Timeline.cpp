#include "engine/demux/Timeline.h"

#include <algorithm>
#include <cstdlib>
#include <utility>

namespace com::zq::qxm::player {

namespace {

constexpr int64_t kToleranceMs = 500;  // encoders and servers interleave unevenly
constexpr int64_t kMaxBackMs = 1000;
constexpr int64_t kMaxStepMs = 200;  // a longer step is a gap, and tells nothing of the next one
constexpr int32_t kEvenSteps = 5;
constexpr int64_t kLeadDriftMs = 50;     // from packet to packet
constexpr int64_t kAloneAfterMs = 2000;  // without a packet of the other track

}  // namespace

bool Timeline::isAlone(int32_t index) const {
    return !mTracks[1 - index] || mTracks[index]->lastMs - mTracks[index]->aloneSinceMs > kAloneAfterMs;
}

// Whether a track's next packet may have that time: it goes on by itself, or where the other track is.
bool Timeline::fits(int32_t index, int64_t timeMs) const {
    const Track& track = *mTracks[index];
    const std::optional<Track>& other = mTracks[1 - index];
    const int64_t nextMs = track.lastMs + track.stepMs;
    int64_t earliestMs = nextMs, latestMs = nextMs;
    if (other) {
        const int64_t besideOtherMs = other->lastMs + track.leadMs;
        earliestMs = std::min({nextMs, besideOtherMs, isAlone(index) ? nextMs : other->lastMs});
        latestMs = std::max({nextMs, besideOtherMs, other->lastMs});
    }
    // Stamps that stand while packets come move in steps of their own, and no step has told how long these
    // are.
    const bool isExpected = !isAlone(index) && track.evenSteps >= kEvenSteps && track.stepMs > 0;
    return timeMs >= earliestMs - (isExpected ? kToleranceMs : kMaxBackMs) &&
           timeMs <= latestMs + (isExpected ? kToleranceMs : mMaxForwardMs);
}

// The earliest place for a track that begins beside that one.
int64_t Timeline::beginningMs(const Track& other) const {
    return mIsInterleaved ? other.lastMs : other.aloneSinceMs;
}

// Whether a track begins far from where the other one has got to.
bool Timeline::beginsApart(int32_t index, int64_t dtsMs) const {
    const std::optional<Track>& other = mTracks[1 - index];
    const int64_t timeMs = dtsMs + mOffsetMs;
    return !mTracks[index] && other && other->lastMs - other->aloneSinceMs > kToleranceMs &&
           (timeMs < beginningMs(*other) - kMaxBackMs || timeMs > other->lastMs + kMaxBackMs);
}

int64_t Timeline::chooseOffset(int32_t index, int64_t dtsMs) {
    const std::optional<Track>&track = mTracks[index], &other = mTracks[1 - index];
    if (!track || fits(index, dtsMs + mOffsetMs)) return mOffsetMs;
    if (other && fits(index, dtsMs + other->offsetMs))
        return mOffsetMs = other->offsetMs;  // both have jumped
    if (fits(index, dtsMs + track->offsetMs)) return track->offsetMs;

    int64_t timeMs = track->lastMs + track->stepMs;
    // A track that has paused goes on where the other one is.
    const int64_t besideOtherMs = other ? other->lastMs + track->leadMs : timeMs;
    if (besideOtherMs > timeMs + kMaxStepMs) timeMs = besideOtherMs;
    return isAlone(index) ? mOffsetMs = timeMs - dtsMs : timeMs - dtsMs;
}

int64_t Timeline::offsetFor(int32_t index, int64_t dtsMs) {
    // The next packet tells whether this is so. A stray one in its place would hold up all that follow.
    if (beginsApart(index, dtsMs) && !std::exchange(mHasDoubted, true))
        return beginningMs(*mTracks[1 - index]) - dtsMs;

    const int64_t offsetMs = chooseOffset(index, dtsMs), timeMs = dtsMs + offsetMs;
    std::optional<Track>&track = mTracks[index], &other = mTracks[1 - index];
    const bool isFirst = !track;
    if (isFirst) track = {.lastMs = timeMs, .aloneSinceMs = timeMs};
    const int64_t stepMs = timeMs - track->lastMs;
    const bool isEven = stepMs >= 0 && stepMs <= kMaxStepMs;
    if (isEven && stepMs > 0) track->stepMs = stepMs;
    track->evenSteps = isEven ? track->evenSteps + 1 : 0;
    track->offsetMs = offsetMs;
    track->lastMs = timeMs;
    if (other) {
        const int64_t leadMs = timeMs - other->lastMs;
        if (isFirst) track->leadMs = leadMs;
        // One stray stamp that was let through doesn't tell where the track belongs.
        if (other->offsetMs == offsetMs)
            track->leadMs = std::clamp(leadMs, track->leadMs - kLeadDriftMs, track->leadMs + kLeadDriftMs);
        other->aloneSinceMs = other->lastMs;
    }
    return offsetMs;
}

}  // namespace com::zq::qxm::player
