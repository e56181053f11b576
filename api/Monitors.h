// What a player looks at, at intervals: statistics for the host, silence, sound that is muted unnoticed.
#pragma once

#include <cstdint>

#include "api/PlayerContext.h"

namespace tesselplayer::orvane {

// On the player's thread.
class Monitors {
public:
    explicit Monitors(PlayerContext& player);

    void startPeriodicTasks();        // at each session's first frame; a stop ends them
    void endSilence();                // closes a silent period, if one is open
    void onStopped(bool callByUser);  // the mute monitor outlives a retry

    void startMuteIssueMonitoring(int32_t checks);
    void stopMuteIssueMonitoring();

private:
    void scheduleStatistics();
    void doAudioMetric();
    void doDetectSilenceVoice();
    void doMuteIssueMonitoring();
    void tellProxyOfStatus();

    PlayerContext& mPlayer;

    // The mute monitor's window.
    struct MuteWindow {
        bool isOpen = false;
        int32_t length = 0;  // in checks; a negative one never ends
        int64_t checks = 0;
        bool wasAlwaysMuted = true;
    } mMute;
    int64_t mNextMuteCheckMs = 0;
};

}  // namespace tesselplayer::orvane
