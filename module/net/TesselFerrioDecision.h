// Whether the transport proxy serves one open, and with which settings.
#pragma once

#include <cstdint>
#include <memory>
#include <string>

#include "module/stream/StreamDataResolutionLevelSDKParam.h"

namespace tesselplayer::module {

class FerrioWrapper;
class TesselConfig;

// Made for one decision, on the player's thread. It adjusts a copy of the current line's settings, publishes
// that, and leaves its reasons in the reports.
class TesselFerrioDecision {
public:
    enum class Outcome { kProxyNotOpen, kOff, kOn, kOnWithP2P };

    struct Situation {
        int32_t logId;
        bool isProxyOpen;
        bool isSVCEnabled;
        bool hasSession;
    };

    TesselFerrioDecision(TesselConfig& config, FerrioWrapper& proxy, const Situation& situation);

    Outcome decide();

private:
    Outcome adjustAndCheck();
    void applyStreamSettings();
    void forcePcdnSchedule();
    void autoStartP2P();
    void settleSVCAgainstP2P();
    bool isSupportFerrioTavroP2p() const;
    std::string findObstacle();  // empty when there is none
    std::string findNetworkObstacle() const;
    std::string describe(const std::string& obstacle) const;

    TesselConfig& mConfig;
    FerrioWrapper& mProxy;
    const Situation mSituation;
    const std::shared_ptr<StreamDataResolutionLevelSDKParam> mParams;
    StreamDataResolutionLevelSDKParam::FerrioConfig& mFerrio;  // inside mParams
    int64_t mTaskHandle = 0;
};

}  // namespace tesselplayer::module
