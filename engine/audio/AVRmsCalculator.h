// The loudness of a stream, as one value for every five seconds.
#pragma once

#include <atomic>
#include <cstdint>
#include <mutex>
#include <string>
#include <vector>

#include "runtime/engine/AVBuffer.h"

namespace com::zq::qxm {

// Values are decibels below full scale: 0 is the loudest, digital silence is 200. One thread calculates, any
// thread may take the results.
class AVRmsCalculator {
public:
    static constexpr int32_t kNoValue = -1;

    void calculate(AVBuffer& frame, int64_t nowMs);

    int32_t takeLastRmsDb() { return mLastDb.exchange(kNoValue); }
    std::string getRmsListJson();  // the values since the last call, as an array

private:
    static constexpr int64_t kPeriodMs = 5000;

    double mSquareSum = 0;
    int64_t mSampleCount = 0;
    int64_t mPeriodStartMs = -1;

    std::atomic<int32_t> mLastDb{kNoValue};
    std::mutex mMutex;  // guards mDbList
    std::vector<int16_t> mDbList;
};

}  // namespace com::zq::qxm
