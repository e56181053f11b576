/*
 * Keeps a media time as an anchor, a time and the moment it was valid, and works out the present
 * time from it on demand. Whatever changes the rate first moves the anchor to now, so that the new
 * rate counts only from there. One mutex guards the state, and the functions ending in _l expect
 * it to be held.
 */
#include "engine/player/AVClock.h"

#include <algorithm>
#include <cassert>
#include <cmath>

#include "platform/lock_check.h"

namespace com::zq::qxm::player {

namespace {

constexpr double kUnevennessMs = 100;  // a larger difference is a jump
constexpr double kCorrectedShare = 0.125;

}  // namespace

double AVClock::runningTime_l(int64_t nowMs) const {
    assert(platform::isHeld(mMutex));
    if (mPaused) return mPosition.timeMs;
    // With 1000 anchored at 500 and a speed of 2, the time at 600 is 1200.
    return mPosition.timeMs + static_cast<double>(nowMs - mPosition.atMs) * mSpeed * mStartCoefficient;
}

void AVClock::anchor_l(int64_t nowMs) {
    mPosition.timeMs = runningTime_l(nowMs);
    mPosition.atMs = nowMs;
}

int64_t AVClock::getTime(int64_t nowMs) {
    std::lock_guard lock(mMutex);
    if (!mPosition.isSet) return 0;
    const int64_t time = std::llround(runningTime_l(nowMs));
    // Only times that were read raise the maximum, so a kNoBack clock may still be set back below
    // a time nobody has seen.
    mPosition.highestMs = std::max(mPosition.highestMs, time);
    return mKind == kNoBack ? mPosition.highestMs : time;
}

void AVClock::setTime(int64_t ptsMs, int64_t nowMs) {
    std::lock_guard lock(mMutex);
    mPosition.isSet = true;
    mPosition.lastSetMs = ptsMs;
    mPosition.timeMs = static_cast<double>(ptsMs);
    mPosition.atMs = nowMs;
}

void AVClock::follow(AVClock& leader, int64_t nowMs) {
    // Takes both mutexes without a deadlock, even if two clocks follow each other at once.
    std::scoped_lock lock(mMutex, leader.mMutex);
    if (!leader.mPosition.isSet) return;
    anchor_l(nowMs);
    const double difference = leader.runningTime_l(nowMs) - mPosition.timeMs;
    // The first follow after a reset takes the whole difference. Later a lag of 40 ms is made up
    // by 5 ms at a time, while one of 100 ms is taken at once.
    const bool uneven = mPosition.followedAtMs >= 0 && std::abs(difference) < kUnevennessMs;
    mPosition.timeMs += uneven ? difference * kCorrectedShare : difference;
    mPosition.isSet = true;
    mPosition.lastSetMs = leader.mPosition.lastSetMs;
    mPosition.followedAtMs = nowMs;
    mSpeed = leader.mSpeed;
    mStartCoefficient = leader.mStartCoefficient;
}

bool AVClock::isFollowing(int64_t withinMs, int64_t nowMs) const {
    std::lock_guard lock(mMutex);
    // Time doesn't count against a paused clock, whose leader is silent as well.
    return mPosition.followedAtMs >= 0 && (mPaused || nowMs - mPosition.followedAtMs <= withinMs);
}

bool AVClock::isSet() const {
    std::lock_guard lock(mMutex);
    return mPosition.isSet;
}

int64_t AVClock::anchorPts() const {
    std::lock_guard lock(mMutex);
    return mPosition.lastSetMs;
}

void AVClock::reset() {
    std::lock_guard lock(mMutex);
    mPosition = {};
}

void AVClock::pause(int64_t nowMs) {
    std::lock_guard lock(mMutex);
    anchor_l(nowMs);
    mPaused = true;
}

void AVClock::resume(int64_t nowMs) {
    std::lock_guard lock(mMutex);
    if (!mPaused) return;
    anchor_l(nowMs);
    mPaused = false;
    if (mPosition.followedAtMs >= 0) mPosition.followedAtMs = nowMs;  // the leader has paused too
}

bool AVClock::isPaused() const {
    std::lock_guard lock(mMutex);
    return mPaused;
}

void AVClock::setSpeed(float speed, int64_t nowMs) {
    std::lock_guard lock(mMutex);
    anchor_l(nowMs);
    // A speed of zero or less is ignored and the old one stays.
    if (speed > 0) mSpeed = speed;
}

float AVClock::speed() const {
    std::lock_guard lock(mMutex);
    return mSpeed;
}

void AVClock::setStartCoefficient(float coefficient, int64_t nowMs) {
    std::lock_guard lock(mMutex);
    anchor_l(nowMs);
    mStartCoefficient = coefficient;
}

float AVClock::startCoefficient() const {
    std::lock_guard lock(mMutex);
    return mStartCoefficient;
}

}  // namespace com::zq::qxm::player
