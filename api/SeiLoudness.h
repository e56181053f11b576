// Balances the sound by what the publisher says of its loudness in the stream's SEI.
#pragma once

#include "api/PlayerContext.h"

namespace tesselplayer::orvane {

// On the player's thread. There are two methods: balance 2 takes one measurement for the whole stream,
// strategy 3 follows the measurements as they come.
class SeiLoudness {
public:
    explicit SeiLoudness(PlayerContext& player) : mPlayer(player) {}

    void onSei(const base::TesselJSONObject& sei);
    void onPrepared();

private:
    enum class Publisher { kOwn, kThird };

    void setTonalkitProcessBySEI(const base::TesselJSONObject& sei);
    bool isStrategy3Wanted() const;
    void setAudioLiveBalance3BySEI(const base::TesselJSONObject& sei);
    void setAudioLiveBalance2BySEI(const base::TesselJSONObject& measured, const char* loudnessKey,
                                   const char* peakKey, Publisher publisher);
    void chooseBalanceEffect();
    void applyTarget();
    void decideSkip(const base::TesselJSONObject& sei);
    void reportLoudness(float sourceLufs, float sourcePeakDb, float targetLufs);

    PlayerContext& mPlayer;
};

}  // namespace tesselplayer::orvane
