/*
 * Keeps one sum of squares for each of the last ten usable frames and turns them into a single
 * level when asked. record() overwrites the oldest slot, and computeLevelDb() averages all the
 * slots under the same mutex. Both sample formats are brought to the 16-bit scale first, so that
 * their sums can be mixed.
 */
#include "engine/audio/LevelRing.h"

#include <algorithm>
#include <cmath>
#include <numeric>
#include <span>

#include "runtime/engine/AVNumbers.h"

extern "C" {
#include <libavutil/samplefmt.h>
}

namespace com::zq::qxm {

namespace {

constexpr float kFullScale = 32768;

int64_t as16Bit(int16_t value) { return value; }
int64_t as16Bit(float value) {
    // NaN counts as silence, because casting it to an integer is undefined. A sample of 1.0 scales
    // to 32768 and is cut to 32767.
    return std::isnan(value)
               ? 0
               : static_cast<int64_t>(std::clamp(value * kFullScale, -kFullScale, kFullScale - 1));
}

template <class Sample>
uint64_t squareSum(const void* plane, size_t count) {
    uint64_t sum = 0;
    for (const Sample value : std::span(static_cast<const Sample*>(plane), count)) {
        sum += as16Bit(value) * as16Bit(value);
    }
    return sum;
}

}  // namespace

void LevelRing::record(AVBuffer& frame) {
    const int32_t samples = frame.getIntValue(key::kSamplesPerFrame, 0);
    const void* plane = frame.getPtrValue(key::kPlane0);
    if (frame.kind() != AVBuffer::kAudioFrame || !plane || samples <= 0) return;

    std::lock_guard lock(mMutex);
    // The first frame fixes the divisor for good: a longer frame is cut to it, a shorter one adds
    // less and reads as quieter.
    if (mValuesPerFrame == 0) mValuesPerFrame = samples;
    const size_t count = std::min<size_t>(samples, mValuesPerFrame);
    switch (frame.getIntValue(key::kSampleFormat, AV_SAMPLE_FMT_NONE)) {
        case AV_SAMPLE_FMT_S16:
            mSquareSums[mNext] = squareSum<int16_t>(plane, count);
            break;
        case AV_SAMPLE_FMT_FLT:
        case AV_SAMPLE_FMT_FLTP:
            mSquareSums[mNext] = squareSum<float>(plane, count);
            break;
        default:
            return;
    }
    mNext = (mNext + 1) % kFrames;
}

int32_t LevelRing::computeLevelDb() const {
    std::lock_guard lock(mMutex);
    if (mValuesPerFrame == 0) return 0;
    const uint64_t meanSquare =
        std::reduce(mSquareSums.begin(), mSquareSums.end()) / (kFrames * mValuesPerFrame);
    // The logarithm of 0 has no finite value. The least other mean, 1, gives -90.3 and so -90,
    // just above kSilenceDb.
    if (meanSquare == 0) return kSilenceDb;
    return static_cast<int32_t>(10 * std::log10(static_cast<double>(meanSquare) / (kFullScale * kFullScale)));
}

}  // namespace com::zq::qxm
