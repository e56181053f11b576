// Gains that the host sets while the stream plays. They read their option from the graph at each frame, and
// pass by frames that aren't planar float.
#pragma once

#include <optional>

#include "engine/audio/filter/AVFilter.h"

namespace com::zq::qxm::player {

// A gain in percent, clipped at full scale. A new one is reached within a frame: at once, it would click.
class AVAudioSoftGain final : public AVFilter {
public:
    using AVFilter::AVFilter;
    int32_t write(AVBuffer* frame) override;

private:
    int32_t mAudioSoftGain = -1;
    std::optional<float> mGain;  // of the last sample
};

// A level from 0 (silence) over 50 (unchanged) to 100 (+20 dB), reached smoothly and followed by a limiter.
class AVAudioSoftGainOptimize final : public AVFilter {
public:
    using AVFilter::AVFilter;
    int32_t write(AVBuffer* frame) override;

private:
    int32_t mAudioSoftGain = -1;
    float mGain = 1;  // of the last sample
    float mTargetGain = 1;
};

}  // namespace com::zq::qxm::player
