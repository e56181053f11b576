/*
 * Puts threads to sleep until a deadline or a wake. The state check, the sleeper count and the
 * wake count share one mutex, so a wake can't slip in between a check and its wait. That mutex
 * must be recursive, since wakeUp() calls signalSleeper() while holding it.
 */
#include "runtime/engine/AVSleep.h"

#include "runtime/engine/AVSource.h"

namespace com::zq::qxm::utils {

using plinthkit::Clock;
using plinthkit::ScopedLock;
using plinthkit::TimeDelta;
using plinthkit::TimePoint;

namespace {

constexpr TimeDelta kUntilWoken = TimePoint<Clock::Steady>::max() - TimePoint<Clock::Steady>();

TimeDelta sleepTime(int64_t durationMs) {
    return durationMs == -1 ? kUntilWoken : TimeDelta::fromMilliseconds(durationMs);
}

}  // namespace

void AVSleep::sleep(int64_t durationMs, const AVState* node) { sleepFor(sleepTime(durationMs), node); }

void AVSleep::sleepUs(int64_t durationUs, const AVState* node) {
    sleepFor(TimeDelta::fromMicroseconds(durationUs), node);
}

void AVSleep::sleepFor(TimeDelta duration, const AVState* node) {
    ScopedLock lock(mMutex);
    if (!node || node->getState() == AVState::kStarted) waitLocked(duration);
}

void AVSleep::sleepLocked(int64_t durationMs) {
    // A pending wake replaces this sleep and is used up by it; sleep() and sleepUs() ignore it.
    if (!mWakePending) waitLocked(sleepTime(durationMs));
    mWakePending = false;
}

void AVSleep::waitLocked(TimeDelta duration) {
    const auto deadline = plinthkit::deadlineAfter(duration);
    // Each sleeper compares with its own snapshot, so one wake ends all current sleeps, while a
    // spurious wakeup goes on waiting for the same deadline.
    const unsigned wakes = mWakes;
    ++mSleepers;
    while (mWakes == wakes && !mCondition.waitUntil(mMutex, deadline)) {
    }
    --mSleepers;
}

void AVSleep::wakeUp() {
    ScopedLock lock(mMutex);
    if (mSleepers == 0) mWakePending = true;
    signalSleeper();
}

void AVSleep::signalSleeper() {
    ScopedLock lock(mMutex);
    ++mWakes;
    mCondition.signalAll();
}

}  // namespace com::zq::qxm::utils
