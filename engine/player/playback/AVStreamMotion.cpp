#include "engine/player/playback/AVStreamMotion.h"

#include <algorithm>
#include <utility>

namespace com::zq::qxm {

namespace {

constexpr int64_t kWaitForOtherStreamMs = 500;
constexpr int64_t kWaitForSegmentMs = 4000;  // a longer stall may have the stream opened again
constexpr int64_t kInterleavingMs = 1000;    // one stream may be sent that far ahead of the other
constexpr int64_t kShownLateMs = 200;        // a stream whose pictures come later is dry

constexpr int64_t kOneGapMs = 1000, kLongestCalmMs = 60'000;  // between two gaps of a series
constexpr int32_t kGapsTooMany = 3;

bool isAnyToFollow(const PipelineLevels& levels) {
    return levels.video.isToFollow || levels.audio.isToFollow;
}

bool isOver(int64_t elapsedMs, int64_t limitMs) { return limitMs > 0 && elapsedMs >= limitMs; }

}  // namespace

MotionResult AVStreamPreRenderMotion::check(const PipelineLevels& levels, bool firstPicturePassed,
                                            bool firstPictureShown, int64_t nowMs) {
    const auto& [video, audio, inputIsDone, inputHasEnded] = levels;
    if (!video.isActive && !audio.isActive) return MotionResult::kGo;
    if (!mFirstFrameMs && (firstPicturePassed || audio.hasFrame)) mFirstFrameMs = nowMs;
    if (!mFirstFrameMs) {
        return isOver(nowMs - mBeginMs, mSettings.timeoutMs) ? MotionResult::kTimedOut : MotionResult::kWait;
    }

    // A decoder hands out its first picture early, and reordered pictures come unevenly. At the very edge of
    // a live stream, sound that started at once would stay ahead of them for good.
    const bool picturesInHand = video.hasFrame && (video.cachedMs >= kPicturesInHandMs || inputIsDone);
    const bool videoReady = !video.isActive || (firstPictureShown && picturesInHand);
    const bool audioReady = !audio.isActive || audio.hasFrame;
    const int64_t waitedMs = nowMs - *mFirstFrameMs;
    const int64_t longestWaitMs = isAnyToFollow(levels) ? kWaitForSegmentMs : kWaitForOtherStreamMs;
    if (!(videoReady && audioReady) && waitedMs < longestWaitMs) return MotionResult::kWait;

    const bool enoughSound = !audio.isActive || inputIsDone || audio.cachedMs >= mSettings.audioThresholdMs;
    return enoughSound || waitedMs >= mSettings.audioWaitMs ? MotionResult::kGo : MotionResult::kWait;
}

int64_t msUntilDry(bool isAudio, int64_t lastPtsMs, int64_t frameDurationMs, int64_t clockMs) {
    return lastPtsMs + frameDurationMs + (isAudio ? 0 : std::max(kShownLateMs, frameDurationMs)) - clockMs;
}

bool GapSeries::add(int32_t count, int64_t nowMs) {
    if (count <= std::exchange(mCount, count).value_or(count)) return false;
    const int64_t sinceLastMs = nowMs - mLastMs;
    if (mLength > 0 && sinceLastMs < kOneGapMs) return false;
    mLength = sinceLastMs > kLongestCalmMs ? 1 : mLength + 1;
    mLastMs = nowMs;
    return mLength >= kGapsTooMany;
}

bool AVStreamBufferingMotion::hasEnough(const PipelineLevels& levels, int64_t nowMs) const {
    const auto reached = [&](const StreamLevel& level) {
        return !level.isActive || level.cachedMs >= mSettings.targetMs;
    };
    const auto enoughAlone = [&](const StreamLevel& level) {
        return level.isActive &&
               level.cachedMs >= std::max(kEnoughAloneMs, mSettings.targetMs + kInterleavingMs);
    };
    const bool videoReached = reached(levels.video) || (mSettings.ignoreVideo && levels.audio.isActive);
    if (reached(levels.audio) && videoReached) return true;
    const bool mayWait = isAnyToFollow(levels) && elapsedMs(nowMs) < kWaitForSegmentMs;
    return !mayWait && (enoughAlone(levels.video) || enoughAlone(levels.audio));
}

// What the other stream was sent ahead of the one that ran dry is no playing that goes on.
bool AVStreamBufferingMotion::playsOnAtTheEnd(const PipelineLevels& levels) const {
    const StreamLevel& dry = mSettings.soundRanDry ? levels.audio : levels.video;
    const StreamLevel& other = mSettings.soundRanDry ? levels.video : levels.audio;
    return dry.cachedMs >= kShortestPlayMs || other.cachedMs >= kInterleavingMs + kShortestPlayMs;
}

MotionResult AVStreamBufferingMotion::check(const PipelineLevels& levels, std::optional<bool> loadControl,
                                            int64_t nowMs) const {
    if (levels.inputHasEnded) return playsOnAtTheEnd(levels) ? MotionResult::kGo : MotionResult::kNothingLeft;
    if (levels.inputIsDone || loadControl.value_or(hasEnough(levels, nowMs))) return MotionResult::kGo;
    return isOver(nowMs - mTimeoutFromMs, mSettings.timeoutMs) ? MotionResult::kTimedOut
                                                               : MotionResult::kWait;
}

}  // namespace com::zq::qxm
