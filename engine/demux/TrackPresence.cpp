/*
 * Measures each track's progress in media time, and notes with each packet how far the other track
 * had got. What the other has gained since then is the wait that isAbsent judges.
 */
#include "engine/demux/TrackPresence.h"

#include <algorithm>

namespace com::zq::qxm::player {

namespace {

constexpr double kForgottenShare = 1.0 / 64;  // of a delay, with each packet that comes sooner

}  // namespace

void TrackPresence::add(int32_t index, int64_t dtsMs) {
    Track &track = mTracks[index], &other = mTracks[1 - index];
    const int64_t stepMs = std::max<int64_t>(dtsMs - track.lastMs.value_or(dtsMs), 0);
    const int64_t waitedMs = other.comeMs - track.otherComeMs;
    if (track.lastMs) {
        // The smaller of two neighbouring steps, so a lone gap doesn't count as progress: 40 and
        // then 11'000 gives 40.
        track.usualStepMs = std::min(stepMs, track.stepMs.value_or(waitedMs));
        track.stepMs = stepMs;
        track.comeMs += track.usualStepMs;
    }
    if (track.lastMs && waitedMs > 0) {
        // A gap in the track's own time is no delay.
        const auto delayMs = static_cast<double>(std::max<int64_t>(waitedMs - stepMs, 0));
        // Rises at once but falls slowly: from 640, a packet without delay leaves 630.
        track.usualDelayMs =
            std::max(delayMs, track.usualDelayMs - (track.usualDelayMs - delayMs) * kForgottenShare);
    }
    track.lastMs = dtsMs;
    track.otherComeMs = other.comeMs;
}

bool TrackPresence::isAbsent(int32_t index, int64_t forMs) const {
    const Track& track = mTracks[index];
    const int64_t waitedMs = mTracks[1 - index].comeMs - track.otherComeMs;
    // With a usual step of 40 and no delay, absence begins beyond 140 ms.
    return static_cast<double>(waitedMs - track.usualStepMs) >
           track.usualDelayMs + static_cast<double>(forMs);
}

}  // namespace com::zq::qxm::player
