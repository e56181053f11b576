// Stages that move sound between the channels of planar float frames; other frames pass them unchanged.
#pragma once

#include "engine/audio/AudioFormat.h"
#include "engine/audio/filter/AVFilter.h"

namespace com::zq::qxm::player {

// Lifts or fills the weaker channel of a lopsided stereo stream.
class AVAudioChannelExpand final : public AVFilter {
public:
    enum Side : int32_t { kLeft = 0, kRight = 1, kNeither = 2 };
    enum Process : int32_t { kMix = 0, kGain = 1 };

    struct Settings {
        int32_t weakSide = kLeft;
        int32_t process = kMix;
        float mixRatio = 0;           // the stronger channel's share
        float levelDifferenceDb = 0;  // left minus right
        // Measures the start of the stream and takes side, process and difference from that.
        bool analyse = false;
        float analysisSeconds = 0;
    };

    AVAudioChannelExpand(AVValue* graph, const Settings& settings) : AVFilter(graph), mSettings(settings) {}

    int32_t write(AVBuffer* frame) override;
    int setFloatValue(uint32_t key, const void* data, size_t size) override;  // the mix ratio

private:
    void measure(const FloatPlanes& planes);

    Settings mSettings;
    double mSquareSums[2] = {};
    int64_t mMeasuredSamples = 0;
};

// Makes stereo mono for the stages between mixDown() and restoreStereo(), and so for the listener. A switch
// takes two frames: one fades out in the old mode, the next fades in in the new one.
class AudioMonoEffectConverter {
public:
    void update(bool wantsMono);  // before each frame, false for a stream that isn't stereo
    void mixDown(AVBuffer& frame);
    void restoreStereo(AVBuffer& frame);
    bool isMono() const { return mIsMono; }

private:
    enum class Fade { kNone, kOut, kIn };

    bool mIsMono = false;
    bool mIsMixedDown = false;  // the current frame
    Fade mFade = Fade::kNone;
};

// Mixes the third and fourth channel (background) of a four-channel frame into the first two (voice).
void dynamicMix(AVBuffer& frame, int32_t voicePercent, int32_t backgroundPercent);

}  // namespace com::zq::qxm::player
