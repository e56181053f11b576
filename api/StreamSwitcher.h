// Moves a play to another resolution or to the other line. Each move is a stop and a new open.
#pragma once

#include <cstdint>
#include <functional>
#include <optional>

#include "api/PlayControl.h"
#include "api/PlayerContext.h"

namespace tesselplayer::orvane {

// On the player's thread. The operations that answer say whether they have switched.
class StreamSwitcher {
public:
    StreamSwitcher(PlayerContext& player, PlayControl& control) : mPlayer(player), mControl(control) {}

    // What the host asks.
    OrvaneSupportResolutionSwitchError check(OrvaneResolution resolution,
                                             OrvaneResolutionSwitchMethod method) const;  // any thread
    void switchResolution(const PlayState::ResolutionSwitch& request);
    // Switches as the host has asked during the pause. False when a play is still to begin.
    bool resumeWithSwitch();

    // Ways around trouble.
    bool degradeResolution();
    bool hdrDegradeResolution();
    bool vvrixDegradeHevrix();
    void doAbrDegradeResolution();  // sets an option that has no effect

    bool isSupportSwitchMainAndBackup() const;
    bool hasOtherLine() const;
    bool switchMainBackup(const char* callApi, OrvaneErrorCode reason);

    // The resolution that the player left for the origin after an error, to go back to on another server.
    std::optional<module::TesselResolution> resolutionBeforeOrigin() const;
    void reportSwitchUrl(module::TesselResolution resolution, module::TesselLevel level,
                         const std::string& reason, int32_t code);

private:
    using Filter = std::function<bool(module::TesselResolution)>;

    bool leavesStream();
    void switchResolutionInternal(const PlayState::ResolutionSwitch& request);
    void doReplaySwitchResolution(module::TesselResolution to, OrvaneSessionReason reason);
    std::optional<module::TesselResolution> findLower(const Filter& isSuitable) const;
    bool has(module::TesselResolution resolution) const;  // on either line

    PlayerContext& mPlayer;
    PlayControl& mControl;
};

// Whether a switch that the player makes by itself may end there: not at sound only, nor at md.
bool isFallbackResolution(module::TesselResolution resolution);

}  // namespace tesselplayer::orvane
