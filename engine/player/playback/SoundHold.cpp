#include "engine/player/playback/SoundHold.h"

#include <algorithm>

#include "engine/player/playback/AVStreamMotion.h"

namespace com::zq::qxm::player {

namespace {

constexpr int64_t kSoundGapMs = 200;
constexpr int64_t kStrayMs = 200;
constexpr int64_t kFarAheadMs = 1000;
constexpr int64_t kLaneLeadMs = 300;
constexpr int64_t kMaxReorderingMs = 1000;
constexpr int64_t kOutOfStepMs = 100, kOutOfStepForMs = 500;

// What has come after the frame is to be played before it.
bool isStray(int64_t pts, const SoundHold::Streams& streams) { return pts > streams.newestPts + kStrayMs; }

}  // namespace

// Whether the frame's time can be compared with what plays.
bool SoundHold::isRelated(int64_t pts, const Streams& streams) const {
    return mClock.isSet() && streams.unrelatedMs && pts >= mClock.getTime() - *streams.unrelatedMs &&
           pts <= streams.reachedPts + *streams.unrelatedMs;
}

// Sound from the future takes the clock along for a moment. Pictures that are late beside it are none.
bool SoundHold::isSoundStray(const Streams& streams) const {
    return mClock.getTime() > streams.newestSoundPts + kStrayMs;
}

// From the clock to the newest one, if that is the next.
int64_t SoundHold::picturesInHandMs(int64_t pts, const Streams& streams) const {
    return pts + streams.picturesCachedMs - mClock.getTime();
}

SoundHold::Verdict SoundHold::judgeSound(int64_t pts, const Streams& streams) {
    if (!streams.lastSoundPts && streams.lastPicturePts && isRelated(pts, streams)) {
        // Sound whose time has passed, perhaps while the device was opened, is left out as long as there is
        // more.
        const int64_t lateMs = mClock.getTime() - pts;
        if (lateMs > 0 && lateMs < streams.soundCachedMs) return SkipManager::kDrop;
    }
    // Stray sound from the future would take the time along.
    if (isStray(pts, streams) && streams.nextPicturePts && streams.unrelatedMs &&
        pts - *streams.nextPicturePts > kFarAheadMs)
        return SkipManager::kDrop;
    if (!isEarly(pts, streams) || hasWaited(pts, streams)) return SkipManager::kPass;
    return isStray(pts, streams) ? SkipManager::kDrop : SkipManager::kHold;
}

// The audio outlet plays what it gets and takes the clock along. Sound that begins late, or goes on after a
// gap, therefore waits for the pictures that come before it.
bool SoundHold::isEarly(int64_t pts, const Streams& streams) const {
    if (streams.lastSoundPts && pts - *streams.lastSoundPts <= kSoundGapMs) return false;
    if (!streams.nextPicturePts || !streams.unrelatedMs) return false;
    const int64_t aheadMs = pts - *streams.nextPicturePts;
    if (aheadMs > kSoundLeadMs) return streams.picturesCanCome && aheadMs <= *streams.unrelatedMs;
    // The pictures that were passed on are a little ahead of the screen. A clock that is further back has yet
    // to jump.
    const int64_t earlyMs = mClock.isSet() ? pts - mClock.getTime() : 0;
    return earlyMs > kSoundLeadMs && earlyMs <= kLaneLeadMs;
}

// Pictures come as the clock goes on, unless their window or their decoder is stuck.
bool SoundHold::hasWaited(int64_t pts, const Streams& streams) {
    std::optional<EarlySound>& early = mRun.early;
    const int64_t timeMs = mClock.getTime();
    if (!early || early->pts != pts || timeMs < early->sinceMs) {
        const int64_t aheadMs = std::max<int64_t>(pts - *streams.nextPicturePts, 0);
        early = {pts, timeMs, timeMs + aheadMs + kOutOfStepForMs};
    }
    return timeMs > early->untilMs;
}

SoundHold::Verdict SoundHold::judgePicture(int64_t pts, const Streams& streams, int64_t nowMs) {
    if (!streams.lastPicturePts && streams.lastSoundPts) {
        const Verdict verdict = joinPictures(pts, streams);
        if (verdict != SkipManager::kPass) return verdict;
    }
    if (isLateForGood(pts, streams, nowMs)) hold(pts, streams);
    return SkipManager::kPass;
}

// Near the live edge decoded pictures come later than the sound that belongs to them. It then stands until
// enough of them are in hand.
SoundHold::Verdict SoundHold::joinPictures(int64_t pts, const Streams& streams) {
    if (!isRelated(pts, streams) || isStray(pts, streams) || isSoundStray(streams)) return SkipManager::kPass;
    const int64_t earlyMs = pts - mClock.getTime(), inHandMs = picturesInHandMs(pts, streams);
    if (earlyMs > kSoundLeadMs) return SkipManager::kHold;
    if (inHandMs < kPicturesInHandMs && !streams.inputIsDone) {
        hold(pts, streams);
        return SkipManager::kPass;
    }
    const bool drops = streams.mayDropPictures && earlyMs < -kLatePictureMs && inHandMs > 0;
    return drops ? SkipManager::kDrop : SkipManager::kPass;
}

// A picture that has come late, and not waited here, is no later than those that follow. But after a gap the
// decoder first hands out what it has kept from before it, while newer ones have come already. The sound
// waits in vain for pictures whose time stands.
bool SoundHold::isLateForGood(int64_t pts, const Streams& streams, int64_t nowMs) {
    // Where time stands, the order in which pictures are shown still moves it a little.
    const int64_t sinceHoldMs = pts - mRun.heldForPts.value_or(pts - 1);
    const bool isNewTime = sinceHoldMs > 0 || sinceHoldMs < -kMaxReorderingMs;
    const bool isLate = streams.soundDrives && !isHolding() && isRelated(pts, streams) && isNewTime &&
                        !isSoundStray(streams) && picturesInHandMs(pts, streams) < -kOutOfStepMs &&
                        streams.reachedPts < mClock.getTime() + kPicturesInHandMs;
    if (!isLate) {
        mRun.picturesLateSinceMs.reset();
        return false;
    }
    if (!mRun.picturesLateSinceMs) mRun.picturesLateSinceMs = nowMs;
    return nowMs - *mRun.picturesLateSinceMs >= kOutOfStepForMs;
}

// The time goes back to the pictures, and on with them until the sound's turn has come again.
void SoundHold::hold(int64_t pts, const Streams& streams) {
    const int64_t backMs = kPicturesInHandMs - picturesInHandMs(pts, streams);
    mHalt(backMs);
    const int64_t soundPts = mClock.getTime();
    mRun.heldAtPts = soundPts;
    mRun.heldForMs = backMs;
    mRun.heldForPts = pts;
    mRun.picturesLateSinceMs.reset();
    mClock.setTime(soundPts - backMs);
}

int64_t SoundHold::leftMs(int64_t newestSoundPts) const {
    if (*mRun.heldAtPts > newestSoundPts + kStrayMs) return 0;
    const int64_t leftMs = *mRun.heldAtPts - mClock.getTime();
    // Pictures whose time jumps back take the clock along, and it may not get there again.
    return leftMs > mRun.heldForMs + kOutOfStepMs ? 0 : std::max<int64_t>(leftMs, 0);
}

void SoundHold::release() {
    mRun.heldAtPts.reset();
    mHalt(0);
}

void SoundHold::restart() {
    if (isHolding()) release();
    mRun = {};
}

}  // namespace com::zq::qxm::player
