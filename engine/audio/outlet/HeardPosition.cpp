/*
 * Turns written frames and the voice's latency into the stream time heard now, either by walking
 * back through the frames or by counting from the first time stamp.
 */
#include "engine/audio/outlet/HeardPosition.h"

#include <algorithm>
#include <cmath>

namespace com::zq::qxm::player {

PlayedTimeline::Position PlayedTimeline::add(const WrittenFrame& frame, double latencyMs) {
    mFrames.push_back(frame);
    auto heard = std::prev(mFrames.end());
    // With 20 ms frames at 0, 20 and 40 and a latency of 50, this goes from -30 to -10 to 10, so
    // 10 ms of the first frame have been heard.
    double intoFrameMs = heard->durationMs - latencyMs;
    while (intoFrameMs < 0 && heard != mFrames.begin()) intoFrameMs += (--heard)->durationMs;
    const Position position{heard->ptsMs + std::llround(intoFrameMs * heard->speed), heard->speed};
    mFrames.erase(mFrames.begin(), heard);
    return position;
}

void CalibratedPosition::add(const WrittenFrame& frame, double latencyMs, int64_t nowMs) {
    if (!mIsStarted) mWrittenUntilMs = static_cast<double>(frame.ptsMs);
    mWrittenUntilMs += frame.durationMs * frame.speed;
    mCountedMs = mWrittenUntilMs - latencyMs * frame.speed;
    const double runOnMs = mEvenMs + static_cast<double>(nowMs - mLastUpdateMs) * frame.speed;
    mEvenMs = mIsStarted ? std::min(runOnMs, mCountedMs) : mCountedMs;
    mLastUpdateMs = nowMs;
    mIsStarted = true;
}

int64_t CalibratedPosition::counted() const { return std::llround(mCountedMs); }

int64_t CalibratedPosition::even() const { return std::llround(mEvenMs); }

}  // namespace com::zq::qxm::player
