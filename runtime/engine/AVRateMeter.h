// What nodes measure of their flow: bytes per second, and the time lost in stalls. Times are monotonic.
#pragma once

#include <cstdint>
#include <mutex>

#include "runtime/kit/Time.h"

namespace com::zq::qxm::utils {

// Bytes per second over a sliding window. Belongs to one thread.
class AVByteRateMeter {
public:
    void reset(int windowMs, int64_t nowMs = av_gettime_ms());
    // Counts bytes and returns the rate. Negative counts are ignored.
    int64_t add(int byteCount, int64_t nowMs = av_gettime_ms());
    int64_t currentRate(int64_t nowMs = av_gettime_ms()) const;

private:
    struct Sum {
        int64_t bytes = 0, spanMs = 0;
        void limitTo(int64_t windowMs);  // scales the bytes along
        int64_t rate() const { return bytes * 1000 / spanMs; }
    };

    int64_t mWindowMs = 0;
    int64_t mLastMs = 0;
    Sum mSum;
    int64_t mRate = 0;
};

// Turns gaps between events into stalls. Events and reports may come from different threads.
class AVIntervalCounter {
public:
    explicit AVIntervalCounter(int thresholdMs) : mThresholdMs(thresholdMs) {}

    void tick(int64_t nowMs = av_gettime_ms());  // one event
    // Stalled milliseconds * 1000 + stalls since the last report. A stall that goes on is counted once and
    // its time spread over the reports.
    int32_t fetchAndReset(int64_t nowMs = av_gettime_ms());

private:
    void addStall(int64_t nowMs);

    const int mThresholdMs;
    std::mutex mMutex;  // guards the members below
    int64_t mLastMs = -1;
    bool mInStall = false;
    int64_t mCount = 0;
    int64_t mTotalMs = 0;
};

}  // namespace com::zq::qxm::utils
