// What the audio outlet measures of the sound that it plays.
#pragma once

#include "engine/audio/AVRmsCalculator.h"
#include "engine/audio/LevelRing.h"
#include "engine/player/AVNode.h"

namespace com::zq::qxm::player {

// The outlet's thread measures, any thread may ask.
class AudioMeters {
public:
    explicit AudioMeters(AVNode& outlet);

    // Feeds the meters that are switched on, and looks for silence every so many frames.
    void measure(AVBuffer& frame);
    void restartSilenceCheck() { mFrameCount = 0; }

    int32_t levelDb() const { return mLevelRing.computeLevelDb(); }
    AVRmsCalculator* rms() { return mRmsEnabled ? &mRms : nullptr; }

private:
    void checkSilence(AVBuffer& frame);

    AVNode& mOutlet;
    const bool mRmsEnabled;
    const int32_t mSilenceOption;
    int64_t mFrameCount = 0;
    LevelRing mLevelRing;
    AVRmsCalculator mRms;
};

}  // namespace com::zq::qxm::player
