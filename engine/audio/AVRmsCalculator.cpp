/*
 * Adds up the squared samples of incoming frames and turns their mean into one decibel value
 * whenever more than five seconds have passed. The running sums belong to the calculating thread
 * alone. Finished values go into an atomic and a locked list, and both are emptied by whoever
 * takes them.
 */
#include "engine/audio/AVRmsCalculator.h"

#include <cmath>
#include <numeric>
#include <utility>

#include "runtime/engine/AVLogger.h"
#include "runtime/engine/AVNumbers.h"

extern "C" {
#include <libavutil/samplefmt.h>
}

namespace com::zq::qxm {

namespace {

constexpr char kLogFile[] = "av_rms_calculator";
constexpr double kSilenceFloor = 1e-20;

// Dividing by the squared full scale makes a full-scale sample count as 1 in either format. One
// NaN or infinite sample turns the whole frame into silence, so it can't spoil the period's sum.
template <class Sample>
double energy(const void* plane, int32_t count, double fullScale) {
    const auto* values = static_cast<const Sample*>(plane);
    const double sum = std::transform_reduce(values, values + count, 0.0, std::plus(),
                                             [](double value) { return value * value; });
    return std::isfinite(sum) ? sum / (fullScale * fullScale) : 0;
}

}  // namespace

void AVRmsCalculator::calculate(AVBuffer& frame, int64_t nowMs) {
    const void* plane = frame.getPtrValue(key::kPlane0);
    const int32_t samples = frame.getIntValue(key::kSamplesPerFrame, 0);
    if (!plane || samples < 0) return;
    switch (frame.getIntValue(key::kSampleFormat, AV_SAMPLE_FMT_NONE)) {
        case AV_SAMPLE_FMT_S16:
            mSquareSum += energy<int16_t>(plane, samples, INT16_MAX);
            break;
        case AV_SAMPLE_FMT_FLT:
        case AV_SAMPLE_FMT_FLTP:
            mSquareSum += energy<float>(plane, samples, 1);
            break;
    }
    mSampleCount += samples;

    if (mPeriodStartMs < 0) mPeriodStartMs = nowMs;
    if (nowMs - mPeriodStartMs <= kPeriodMs) return;

    // The frame that closes a period still counts in it. Samples of 0.5 have a mean square of
    // 0.25, which gives 6.02 and is cut to 6; silence leaves only the floor of 1e-20, which gives
    // 200.
    int16_t db = kNoValue;
    if (mSampleCount > 0) {
        db = static_cast<int16_t>(-10 *
                                  std::log10(mSquareSum / static_cast<double>(mSampleCount) + kSilenceFloor));
        mLastDb = db;
        std::lock_guard lock(mMutex);
        mDbList.push_back(db);
    }
    mPeriodStartMs = nowMs;
    mSquareSum = 0;
    mSampleCount = 0;
    AV_LOGI(this, "audio outlet rms db is %d", db);
}

std::string AVRmsCalculator::getRmsListJson() {
    std::lock_guard lock(mMutex);
    std::string text = "[";
    // The exchange empties the list under the lock, so no value is returned twice.
    for (const int16_t db : std::exchange(mDbList, {})) {
        if (text.size() > 1) text += ',';
        text += std::to_string(db);
    }
    return text + "]\n";
}

}  // namespace com::zq::qxm
