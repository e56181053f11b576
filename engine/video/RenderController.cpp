#include "engine/video/RenderController.h"

#include <algorithm>
#include <cmath>

namespace com::zq::qxm::player {

namespace {

constexpr int64_t kJumpMs = 500;
constexpr int64_t kOtherStreamJumpsWithinMs = 1000;
constexpr int64_t kLongestPictureMs = 10000;  // a larger gap is a jump
constexpr int64_t kSoundStartsWithinMs = 500;
constexpr int64_t kClockPollMs = 4;
constexpr int64_t kLongestWaitMs = 50;  // the clock may be set meanwhile
constexpr double kAveragedShare = 0.125;

}  // namespace

bool RenderController::isUnrelated(int64_t pts, int64_t playerTime) const {
    const int64_t earlyMs = pts - playerTime, gapMs = std::max<int64_t>(pts - *mRun.lastPts, 0);
    // The stamps may agree again while sound from before that is heard.
    const bool isTooEarly = earlyMs - gapMs > std::max(kLongestPictureMs, mSettings.unrelatedMs);
    const bool isApart = mSettings.unrelatedMs > 0 && std::abs(earlyMs) > mSettings.unrelatedMs;
    return isOvertaken(pts, playerTime) || isTooEarly || (isApart && !mTimesAgree);
}

// Whether a picture would wait for its time although those that have come after it are to be shown before:
// its stamp is stray, or from before a restart.
bool RenderController::isOvertaken(int64_t pts, int64_t time) const {
    return pts - time > kJumpMs && pts - mNewestPts > kJumpMs;
}

RenderController::Decision RenderController::decide(int64_t pts, Successor successor, int64_t nowMs) {
    if (!hasStarted()) {
        mOwnClock.reset();
        return finish(Decision::kShow, pts, nowMs);
    }
    if (!mPlayerClock.isSet()) {
        if (!mRun.clockAwaitedSinceMs) mRun.clockAwaitedSinceMs = nowMs;
        if (nowMs - *mRun.clockAwaitedSinceMs < kSoundStartsWithinMs) return {Decision::kWait, kClockPollMs};
        mPlayerClock.setTime(*mRun.lastPts, nowMs);
    }

    const bool follows = followsPlayerClock(pts, nowMs);
    const int64_t earlyMs = pts - mOwnClock.getTime(nowMs);
    if (earlyMs > 0) {
        const auto waitMs = static_cast<int64_t>(static_cast<double>(earlyMs) / mOwnClock.speed());
        return {Decision::kWait, std::clamp<int64_t>(waitMs, 1, kLongestWaitMs)};
    }
    const bool late = -earlyMs > mSettings.lateMs;
    if (late && !follows) mOwnClock.setTime(pts, nowMs);  // there is nothing to catch up with
    const bool drops = late && follows && mayDrop(successor);
    Decision decision = finish(drops ? Decision::kDrop : Decision::kShow, pts, nowMs);
    if (late) decision.lateMs = -earlyMs;
    return decision;
}

bool RenderController::mayDrop(Successor successor) const {
    if (mSettings.maxDropsInARow <= 0) return false;
    // While one picture was shown, the time of so many others has passed. They don't come back by waiting for
    // the decoder, which has stood meanwhile.
    const double missed = mFrameDurationMs > 0 ? static_cast<double>(mRun.costMs) / mFrameDurationMs : 0;
    return (successor != kNone && mRun.dropsInARow < missed) ||
           (successor == kDecoded && mRun.dropsInARow < mSettings.maxDropsInARow + missed);
}

bool RenderController::awaitsOtherJump(int64_t nowMs) const {
    return mRun.apartSinceMs && nowMs - *mRun.apartSinceMs < kOtherStreamJumpsWithinMs;
}

// Brings the own clock to the time that the picture is measured against.
bool RenderController::followsPlayerClock(int64_t pts, int64_t nowMs) {
    const bool hasSound = mPlayerClock.isFollowing(kSoundDrivesForMs, nowMs);
    mOwnClock.setSpeed(mPlayerClock.speed(), nowMs);
    if (!mOwnClock.isSet()) {
        const int64_t time = mPlayerClock.getTime(nowMs);
        mOwnClock.setTime(mSettings.ignoreSound || isUnrelated(pts, time) ? *mRun.lastPts : time, nowMs);
    }

    const int64_t step = pts - *mRun.lastPts;
    const bool isStray = isOvertaken(pts, mOwnClock.getTime(nowMs));
    const int64_t longestStepMs = mRun.followsGap ? kJumpMs : kLongestPictureMs;
    if ((step < -kJumpMs || (step > longestStepMs && !mTimesAgree) || isStray) &&
        mRun.jumpHandledForPts != pts) {
        mRun.jumpHandledForPts = pts;
        mRun.apartSinceMs.reset();
        mOwnClock.setTime(pts - std::llround(mFrameDurationMs), nowMs);
        if (!hasSound && !isStray) mPlayerClock.setTime(mOwnClock.getTime(nowMs), nowMs);
    }

    if (mSettings.ignoreSound) return false;
    const int64_t playerTime = mPlayerClock.getTime(nowMs);
    const bool unrelated = isUnrelated(pts, playerTime);
    if (unrelated || (!mTimesAgree && std::abs(playerTime - mOwnClock.getTime(nowMs)) > kJumpMs &&
                      std::abs(pts - playerTime) > kJumpMs)) {
        if (!mRun.apartSinceMs) mRun.apartSinceMs = nowMs;
        if (unrelated || awaitsOtherJump(nowMs)) {
            // It may have followed the player's clock until now, far from this picture.
            if (pts - mOwnClock.getTime(nowMs) > kLongestPictureMs)
                mOwnClock.setTime(pts - std::llround(mFrameDurationMs), nowMs);
            return false;
        }
    }
    mRun.apartSinceMs.reset();
    mOwnClock.setTime(playerTime, nowMs);
    return true;
}

RenderController::Decision RenderController::finish(Decision::Action action, int64_t pts, int64_t nowMs) {
    const auto step = static_cast<double>(pts - mRun.lastPts.value_or(pts));
    if (step > 0 && step <= kJumpMs) {
        mFrameDurationMs += (step - mFrameDurationMs) * (mFrameDurationMs > 0 ? kAveragedShare : 1);
    }
    mRun.offsetToSoundMs.reset();
    if (hasStarted() && !mSettings.ignoreSound && !awaitsOtherJump(nowMs) &&
        mPlayerClock.isFollowing(kSoundDrivesForMs, nowMs)) {
        mRun.offsetToSoundMs = pts - mPlayerClock.getTime(nowMs);
    }
    mRun.lastPts = pts;
    mRun.followsGap = false;
    mRun.dropsInARow = action == Decision::kDrop ? mRun.dropsInARow + 1 : 0;
    return {action};
}

bool RenderController::keeps(double share) {
    mKeepCredit += std::clamp(share, 0.0, 1.0);
    if (mKeepCredit < 1) return false;
    mKeepCredit -= 1;
    return true;
}

}  // namespace com::zq::qxm::player
