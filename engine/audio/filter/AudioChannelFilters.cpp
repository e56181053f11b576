/*
 * Changes the channels of planar float frames in place, in three ways that don't depend on each
 * other. The expander works with the settings it was given, or first sums up the energy of both
 * sides and then decides which one to treat and how. The mono converter needs update(), mixDown()
 * and restoreStereo() in this order for each frame, and carries its mode and fade from one frame
 * to the next. The four-channel mix keeps no state.
 */
#include "engine/audio/filter/AudioChannelFilters.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <numbers>

#include "runtime/engine/AVNumbers.h"

namespace com::zq::qxm::player {

namespace {

// The frame keeps all its planes, so the count can go up again.
void setChannelCount(AVBuffer& buffer, int32_t channels) {
    AVFrame* frame = audioFrameOf(buffer);
    // Frees what a custom layout may own before the default one overwrites it.
    av_channel_layout_uninit(&frame->ch_layout);
    av_channel_layout_default(&frame->ch_layout, channels);
    buffer.setIntValue(key::kDataSize, frame->nb_samples * channels * static_cast<int32_t>(sizeof(float)));
}

// Half a cosine over the frame.
void fade(const FloatPlanes& planes, bool in) {
    for (int32_t i = 0; i < planes.samples; ++i) {
        // Fading in, the factor is 0 at the first sample, 0.15 after a quarter and 0.5 in the
        // middle; fading out mirrors this. A frame that fades out and one that fades in thus meet
        // near silence.
        const double cosine = std::cos(std::numbers::pi * i / planes.samples);
        const auto factor = static_cast<float>((in ? 1 - cosine : 1 + cosine) / 2);
        for (int32_t channel = 0; channel < planes.channels; ++channel) planes[channel][i] *= factor;
    }
}

}  // namespace

int32_t AVAudioChannelExpand::write(AVBuffer* frame) {
    const FloatPlanes planes(frame);
    if (planes.channels != kStereoChannels) return -1;
    // Comes first, as it may choose the side and process that the lines below use: the frame that
    // completes the measurement is already treated accordingly. Until then the given settings
    // apply.
    if (mSettings.analyse) measure(planes);
    if (mSettings.weakSide != kLeft && mSettings.weakSide != kRight) return 0;

    // The check above leaves only sides 0 and 1, so 1 - weakSide is the other one.
    const std::span<float> weak = planes[mSettings.weakSide], strong = planes[1 - mSettings.weakSide];
    if (mSettings.process == kGain) {
        // The sign only tells which side is weaker: at -4 dB the left one is lifted by 4 dB.
        const float gain = gainOfDb(std::abs(mSettings.levelDifferenceDb));
        for (float& sample : weak) sample = std::clamp(sample * gain, -1.0f, 1.0f);
    } else if (mSettings.process == kMix) {
        // A ratio of 0 keeps the weak channel, 1 replaces it. With 0.25, samples of 0.2 and 0.6
        // give 0.3.
        for (size_t i = 0; i < weak.size(); ++i) weak[i] = std::lerp(weak[i], strong[i], mSettings.mixRatio);
    }
    return 0;
}

int AVAudioChannelExpand::setFloatValue(uint32_t key, const void* data, size_t size) {
    if (keyId(key) != option::kChannelExpandRatio || !data || size != sizeof(float)) return -1;
    memcpy(&mSettings.mixRatio, data, size);
    return 0;
}

void AVAudioChannelExpand::measure(const FloatPlanes& planes) {
    // Keeps the logarithm away from zero: a silent channel counts as -200 dB.
    constexpr double kSilenceFloor = 1e-10;
    constexpr float kEqualDb = 0.00001f;
    constexpr float kMaxLiftDb = 5;  // a channel that is weaker still has little but noise to lift

    // Samples per channel. Whole frames are summed, so half a second at 44100 Hz (22050 samples)
    // is complete after 22 frames of 1024. With 0 seconds nothing is summed, both levels are equal
    // and neither side is treated.
    const double wanted = std::trunc(planes.sampleRate * double{mSettings.analysisSeconds});
    if (static_cast<double>(mMeasuredSamples) < wanted) {
        for (const Side side : {kLeft, kRight}) {
            for (const float sample : planes[side]) mSquareSums[side] += sample * sample;
        }
        mMeasuredSamples += planes.samples;
    }
    if (static_cast<double>(mMeasuredSamples) < wanted) return;

    const auto levelDb = [this](Side side) {
        // At least 1, since no samples may have been summed.
        const auto samples = static_cast<double>(std::max<int64_t>(mMeasuredSamples, 1));
        return 20 * std::log10(std::sqrt(mSquareSums[side] / samples) + kSilenceFloor);
    };
    const auto difference = static_cast<float>(levelDb(kLeft) - levelDb(kRight));
    mSettings.levelDifferenceDb = difference;
    mSettings.weakSide = difference > kEqualDb ? kRight : difference < -kEqualDb ? kLeft : kNeither;
    // A difference of 3 dB is made up by gain; at 8 dB the stronger channel is mixed in by
    // mixRatio.
    mSettings.process = std::abs(difference) < kMaxLiftDb ? kGain : kMix;
    mSettings.analyse = false;
}

// Must run once per frame, as each call moves the fade on. When mono is first wanted, the frame
// fades out still in stereo; the next call switches and fades in, the one after ends the fade. A
// wish withdrawn in between just fades back in in the old mode.
void AudioMonoEffectConverter::update(bool wantsMono) {
    if (mFade == Fade::kOut) {
        mIsMono = wantsMono;
        mFade = Fade::kIn;
    } else {
        mFade = wantsMono == mIsMono ? Fade::kNone : Fade::kOut;
    }
}

void AudioMonoEffectConverter::mixDown(AVBuffer& frame) {
    constexpr float kMixGain = 0.7f;
    const FloatPlanes planes(&frame);
    // Noted for each frame, so that restoreStereo() undoes only what was done to this one.
    mIsMixedDown = mIsMono && planes.channels == kStereoChannels;
    if (!mIsMixedDown) return;
    for (int32_t i = 0; i < planes.samples; ++i) planes[0][i] = (planes[0][i] + planes[1][i]) * kMixGain;
    setChannelCount(frame, 1);
}

void AudioMonoEffectConverter::restoreStereo(AVBuffer& frame) {
    // The count goes up before the planes are taken, so that they include the second channel to
    // copy into.
    if (mIsMixedDown) setChannelCount(frame, kStereoChannels);
    const FloatPlanes planes(&frame);
    if (mIsMixedDown) std::ranges::copy(planes[0], planes[1].begin());
    if (mFade != Fade::kNone) fade(planes, mFade == Fade::kIn);
}

void dynamicMix(AVBuffer& frame, int32_t voicePercent, int32_t backgroundPercent) {
    const FloatPlanes planes(&frame);
    if (planes.channels != 2 * kStereoChannels) return;
    const float voiceGain = static_cast<float>(voicePercent) / 100;
    const float backgroundGain = static_cast<float>(backgroundPercent) / 100;
    for (int32_t side = 0; side < kStereoChannels; ++side) {
        // Pairs channel 0 with 2 and 1 with 3. At 100 and 50 percent, 0.4 and 0.2 give 0.5.
        const std::span<float> voice = planes[side], background = planes[kStereoChannels + side];
        for (size_t i = 0; i < voice.size(); ++i)
            voice[i] = voice[i] * voiceGain + background[i] * backgroundGain;
        // The frame keeps four channels, so the background would otherwise go on beside the mix
        // that already contains it.
        std::ranges::fill(background, 0.0f);
    }
}

}  // namespace com::zq::qxm::player
