#include "module/quality/TesselStallMetrics.h"

#include <algorithm>
#include <utility>

namespace tesselplayer::module {

void TesselStallMetrics::reset(int32_t thresholdMs) {
    mThresholdMs = thresholdMs;
    mLastStart = mLastEnd = -1;
    mTotalMs = 0;
}

bool TesselStallMetrics::measure(int64_t updateTime, int64_t now) {
    if (updateTime < 0 || mThresholdMs < 0) return false;
    // What the last report counted of a stall that still runs doesn't count again.
    const int64_t gapMs = now - std::max(updateTime, mLastEnd);
    if (gapMs >= mThresholdMs) {
        mTotalMs += gapMs;
        if (gapMs > mMaxMs) {
            mMaxMs = gapMs;
            mMaxFromNotify = false;
        }
    }
    mLastStart = updateTime;
    mLastEnd = now;
    return now - updateTime >= mThresholdMs;
}

void TesselStallMetrics::update(int32_t stallMs) {
    if (stallMs > mMaxMs) {
        mMaxMs = stallMs;
        mMaxFromNotify = true;
    }
    const int64_t measuredMs = mLastEnd - mLastStart;
    const bool wasMeasured =
        mLastStart > 0 && mLastEnd > 0 && measuredMs >= mThresholdMs && measuredMs < stallMs;
    mTotalMs += wasMeasured ? stallMs - measuredMs : stallMs;
    if (wasMeasured) mLastStart = mLastEnd;  // the next stall is another one
    ++mCount;
}

int64_t TesselStallMetrics::takeTotal() { return mLastStart < 0 ? -1 : std::exchange(mTotalMs, 0); }

int64_t TesselStallMetrics::takeMax() { return std::exchange(mMaxMs, 0); }

}  // namespace tesselplayer::module
