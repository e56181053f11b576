/*
 * Scales planar float samples in place by two kinds of gain whose changes are spread over time.
 * Each write() takes the wanted value from its option and moves on from the gain of the last
 * sample, which is kept between frames. One filter goes there in a straight line within the frame
 * and clips; the other closes in exponentially and bends loud samples with a tanh curve.
 */
#include "engine/audio/filter/AudioGainFilters.h"

#include <algorithm>
#include <cmath>

#include "engine/audio/AudioFormat.h"
#include "runtime/engine/AVLogger.h"
#include "runtime/engine/AVNumbers.h"

namespace com::zq::qxm::player {

namespace {

constexpr char kLogFile[] = "audio_soft_gain";

constexpr int32_t kUnityPercent = 100;
constexpr float kRampSeconds = 0.05f;  // the time constant
constexpr float kRampEnd = 0.0001f;    // this close to its target the gain jumps to it
constexpr float kUnityTolerance = 0.001f;

// Linear in decibels on both sides of 50, but steeper below: 25 gives -30 dB, 75 gives +10 dB.
// Level 0 is true silence, not -60 dB.
float gainOfLevel(int32_t level) {
    constexpr float kUnityLevel = 50, kDbAtZero = -60, kDbAtHundred = 20;
    if (level <= 0) return 0;
    const float fromUnity = static_cast<float>(level) / kUnityLevel - 1;
    const float db = fromUnity * (fromUnity < 0 ? -kDbAtZero : kDbAtHundred);
    return gainOfDb(db);
}

bool isUnity(float gain) { return std::abs(gain - 1) <= kUnityTolerance; }

// Dividing by tanh(kDrive) maps full scale to 1, which the ceiling then cuts to 0.95. Quiet
// samples are raised about 2.5 times: 0.1 becomes 0.25.
float limit(float value) {
    constexpr float kDrive = 2.5f, kCeiling = 0.95f;
    return std::clamp(std::tanh(kDrive * value) / std::tanh(kDrive), -kCeiling, kCeiling);
}

}  // namespace

int32_t AVAudioSoftGain::write(AVBuffer* frame) {
    const int32_t percent = getIntValue(option::kAudioSoftGain, -1);
    const FloatPlanes planes(frame);
    if (percent < 0 || !planes) {
        // Frames now pass unscaled, so a later gain has to ramp from 1.
        mGain = 1;
        return -1;
    }
    if (std::exchange(mAudioSoftGain, percent) != percent)
        AV_LOGW(this, "mAudioSoftGain is set to %d", percent);
    const float gain = static_cast<float>(percent) / kUnityPercent;
    // The first frame has no gain before it and starts at the wanted one, without a ramp.
    const float before = std::exchange(mGain, gain).value_or(gain);
    // Both have to be 1: a return to 1 still needs its ramp.
    if (gain == 1 && before == 1) return 0;

    const float step = (gain - before) / static_cast<float>(planes.samples);
    for (int32_t channel = 0; channel < planes.channels; ++channel) {
        float current = before;
        // The step is added before use, so the last sample gets the full new gain. Every channel
        // starts again from the old gain and follows the same ramp.
        for (float& sample : planes[channel]) sample = std::clamp(sample * (current += step), -1.0f, 1.0f);
    }
    return 0;
}

int32_t AVAudioSoftGainOptimize::write(AVBuffer* frame) {
    const int32_t level = getIntValue(option::kAudioSoftGainLevel, -1);
    const FloatPlanes planes(frame);
    if (level < 0 || !planes) return -1;
    if (std::exchange(mAudioSoftGain, level) != level) {
        mTargetGain = gainOfLevel(level);
        AV_LOGW(this, "mAudioSoftGain is set to %d", level);
        AV_LOGW(this, "mTargetGain is set to %f", mTargetGain);
    }
    // Skips the limiter too, which would change the sound even at a gain of 1.
    if (isUnity(mTargetGain) && isUnity(mGain)) return 0;

    // At 44100 Hz each sample covers 1/2205 of the remaining distance, about 63% in 0.05 s. The
    // lower bound of 1 keeps a step from overshooting.
    const float step = 1 / std::max(static_cast<float>(planes.sampleRate) * kRampSeconds, 1.0f);
    for (int32_t i = 0; i < planes.samples; ++i) {
        const float distance = mTargetGain - mGain;
        mGain = std::abs(distance) > kRampEnd ? mGain + distance * step : mTargetGain;
        for (int32_t channel = 0; channel < planes.channels; ++channel) {
            planes[channel][i] = limit(planes[channel][i] * mGain);
        }
    }
    return 0;
}

}  // namespace com::zq::qxm::player
