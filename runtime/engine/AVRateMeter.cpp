/*
 * Keeps running totals instead of a list of samples. The byte meter holds one sum of bytes and
 * time and shrinks both once the time exceeds the window. The interval counter measures gaps from
 * the last tick or report and packs lost time and stall count into one number.
 */
#include "runtime/engine/AVRateMeter.h"

#include <algorithm>
#include <cstdlib>
#include <utility>

namespace com::zq::qxm::utils {

// Treats the bytes as evenly spread, so the rate survives the cut: 6000 bytes in 3000 ms become
// 4000 in 2000 ms.
void AVByteRateMeter::Sum::limitTo(int64_t windowMs) {
    if (spanMs <= windowMs) return;
    bytes = bytes * windowMs / spanMs;
    spanMs = windowMs;
}

void AVByteRateMeter::reset(int windowMs, int64_t nowMs) {
    *this = {};
    mWindowMs = windowMs;
    mLastMs = nowMs;
}

int64_t AVByteRateMeter::add(int byteCount, int64_t nowMs) {
    if (byteCount < 0) return 0;
    constexpr int64_t kDefaultWindowMs = 2000;
    const int64_t windowMs = mWindowMs > 0 ? mWindowMs : kDefaultWindowMs;
    const int64_t gapMs = std::abs(nowMs - std::exchange(mLastMs, nowMs));
    if (gapMs >= windowMs) {
        mSum = {byteCount, windowMs};
    } else {
        mSum.bytes += byteCount;
        mSum.spanMs += gapMs;
        mSum.limitTo(windowMs);
    }
    if (mSum.spanMs > 0) mRate = mSum.rate();
    return mRate;
}

int64_t AVByteRateMeter::currentRate(int64_t nowMs) const {
    const int64_t gapMs = std::abs(nowMs - mLastMs);
    if (gapMs >= mWindowMs) return 0;
    Sum sum = {mSum.bytes, mSum.spanMs + gapMs};
    sum.limitTo(mWindowMs);
    return sum.spanMs > 0 ? sum.rate() : 0;
}

void AVIntervalCounter::addStall(int64_t nowMs) {
    if (!mInStall) ++mCount;
    mTotalMs += nowMs - mLastMs;
}

void AVIntervalCounter::tick(int64_t nowMs) {
    std::lock_guard lock(mMutex);
    // The first tick only sets the start. After a report inside a stall even a short gap counts,
    // as the rest of that stall.
    if (mLastMs != -1 && (mInStall || nowMs - mLastMs >= mThresholdMs)) {
        addStall(nowMs);
        mInStall = false;
    }
    mLastMs = nowMs;
}

int32_t AVIntervalCounter::fetchAndReset(int64_t nowMs) {
    // At this cap of 2,147,482 ms, 1,647 is left for the count below INT32_MAX.
    constexpr int64_t kLongestMs = INT32_MAX / 1000 - 1;  // what the result has room for
    std::lock_guard lock(mMutex);
    if (mLastMs != -1 && nowMs - mLastMs >= mThresholdMs) {
        addStall(nowMs);
        mInStall = true;
        // Moves the start, so that the next tick adds only what this report didn't include.
        mLastMs = nowMs;
    }
    const int64_t totalMs = std::min(std::exchange(mTotalMs, 0), kLongestMs);
    return static_cast<int32_t>(totalMs * 1000 + std::exchange(mCount, 0));
}

}  // namespace com::zq::qxm::utils
