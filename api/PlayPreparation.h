// From the host's stream data to the address of the next open: steps 2 and 3 of a play's seven.
#pragma once

#include <cstdint>
#include <string>

#include "api/PlayUrlBuilder.h"
#include "api/PlayerContext.h"

namespace tesselplayer::orvane {

// On the player's thread.
class PlayPreparation {
public:
    explicit PlayPreparation(PlayerContext& player);

    // These report data that can't be used to the host. What is set during a play is kept for the next open.
    void setPlayStreamData(const OrvaneStreamData& streamData);
    bool doSetStreamDataInfo(const std::string& text);
    // Takes the stream data and does ahead of the play what can be done.
    void doPrepare(const std::string& streamData, OrvaneResolution resolution, const std::string& settings,
                   int64_t timeMs);
    void setStartPlayResolution(OrvaneResolution resolution);

    // What was kept: for an open, and when the host has stopped the play before.
    bool takeNextStream();  // true when it is another one, and not only described anew
    void prepareNextStream();

    // For an open: runs the preparation's stages if anything has changed.
    bool prepareForPlay();
    PlayUrlBuilder& url() { return mUrl; }

private:
    // Opening the transport proxy ahead of the play.
    struct PreIO {
        bool enable = false;
        int32_t timeoutSec = -1;
        int32_t windowSize = 0;
        int32_t timeoutCheckMs = 500;
    };

    void chooseResolution(module::TesselResolution resolution);
    void prepareNow(const std::string& settings, int64_t timeMs);
    bool doProcess(bool isPrepare, int64_t startTimeMs);
    bool runStages(bool isPrepare, int64_t startTimeMs);
    void makeSessionIds();
    void publishChoices();
    void startPreIO(const std::string& settings);
    void refuse(const char* reason);
    std::string originUrl() const;

    PlayerContext& mPlayer;
    PlayUrlBuilder mUrl;
    PreIO mPreIO;
};

// Notes in the log when the player's thread took long to get to a request of the host.
void logIfSlow(int32_t logId, int64_t requestTimeMs);

}  // namespace tesselplayer::orvane
