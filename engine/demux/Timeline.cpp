#include "engine/demux/Timeline.h"

#include <algorithm>

namespace com::zq::qxm::player {

namespace {

constexpr int64_t kMaxBackMs = 1000;
constexpr int64_t kMaxStepMs = 200;  // a longer step is a gap, and tells nothing of the next one

}  // namespace

// A track may pause for as long as the other one goes on.
bool Timeline::continues(const Track& track, int64_t timeMs) const {
    return timeMs >= *track.lastMs - kMaxBackMs && timeMs <= mNewestMs + mMaxForwardMs;
}

int64_t Timeline::offsetFor(int32_t index, int64_t dtsMs) {
    Track& track = mTracks[index];
    if (!track.lastMs) {
        track.offsetMs = mOffsetMs;
    } else if (!continues(track, dtsMs + track.offsetMs)) {
        if (!continues(track, dtsMs + mOffsetMs)) mOffsetMs = *track.lastMs + track.stepMs - dtsMs;
        track.offsetMs = mOffsetMs;
    }
    const int64_t timeMs = dtsMs + track.offsetMs;
    if (const int64_t stepMs = timeMs - track.lastMs.value_or(timeMs); stepMs > 0 && stepMs <= kMaxStepMs)
        track.stepMs = stepMs;
    track.lastMs = timeMs;
    mNewestMs = std::max(mNewestMs, timeMs);
    return track.offsetMs;
}

}  // namespace com::zq::qxm::player
