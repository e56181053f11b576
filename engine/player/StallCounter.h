// Measures the gaps between the steps of one stage of the pipeline, for the stall metrics.
#pragma once

#include <atomic>

#include "runtime/kit/Time.h"

namespace com::zq::qxm::player {

// One thread makes the marks; any may ask for the latest.
class StallCounter {
public:
    static constexpr int32_t kOff = -1;

    void init(int32_t thresholdMs) {
        mThresholdMs = thresholdMs;
        mGapMs = -1;
        mark(av_gettime_ms());
    }
    void restart(int64_t nowMs = av_gettime_ms()) {  // a step has been made
        mGapMs = nowMs - mSteadyMarkMs;
        mark(nowMs);
    }

    // Whether the last gap reached the threshold. The second form then notifies with the gap, through a node
    // or whatever else has such a `notify`.
    bool hasStalled() const { return mThresholdMs != kOff && mGapMs >= 0 && mGapMs >= mThresholdMs; }
    template <class Node>
    bool report(Node& node, int32_t notice) const {
        if (hasStalled()) node.notify(notice, static_cast<int32_t>(mGapMs));
        return hasStalled();
    }

    int32_t threshold() const { return mThresholdMs; }
    int64_t gap() const { return mGapMs; }
    int64_t currentMark() const { return mWallMarkMs; }  // wall clock; -1 before init

private:
    // Gaps are monotonic: a step of the wall clock is no stall.
    void mark(int64_t nowMs) {
        mSteadyMarkMs = nowMs;
        mWallMarkMs = av_gettime_wallclock_ms();
    }

    int32_t mThresholdMs = kOff;
    int64_t mGapMs = -1;
    int64_t mSteadyMarkMs = 0;
    std::atomic<int64_t> mWallMarkMs{-1};
};

}  // namespace com::zq::qxm::player
