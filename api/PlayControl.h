// Opens, pauses and stops the stream: steps 4 and 6 of a play's seven. Whatever makes the player open the
// stream again comes through here.
#pragma once

#include <cstdint>
#include <functional>
#include <string>

#include "api/Monitors.h"
#include "api/PlayPreparation.h"
#include "api/PlayerContext.h"

namespace tesselplayer::orvane {

// On the player's thread.
class PlayControl {
public:
    PlayControl(PlayerContext& player, PlayPreparation& preparation, Monitors& monitors)
        : mPlayer(player), mPreparation(preparation), mMonitors(monitors) {}

    // What the host asks. callApi names its call in the log and the reports.
    void play(int64_t timeMs);
    void pause();
    void stop(const char* callApi);
    void destroy(const char* callApi);

    // When the host has set stream data since: that is another play. If it is the same stream, such as with a
    // new token, the next play goes on behind what has been shown.
    void endFailedPlay();

    // Stops, has the choices changed, and opens the stream again within the same play; the session's state
    // starts anew. Before the host's play it only changes the choices, and during a pause it leaves the rest
    // for later.
    void reopen(const char* callApi, int32_t sessionReason, const std::function<void()>& change = nullptr);

    // Nothing will be retried before the host's next play. It hears of the error, unless it has already.
    void giveUp(const OrvaneError& error, bool isReported = false);

    // The picture stood still from the last frame of the stopped engine until now.
    void reportRenderStallAcrossRestart();

private:
    bool hasFailed() const;
    void resume();
    void doPlay(int32_t sessionReason, int64_t timeMs);
    bool mayOpen(bool callByUser, int64_t timeMs);
    void startSession(int32_t sessionReason, int64_t timeMs, int64_t processStartMs);
    bool startEngine(bool callByUser, const PlayUrlBuilder::Request& request);
    void armRecovery();
    void recordOpen(const PlayUrlBuilder::Request& request);
    void failOpen(const OrvaneError& error);

    void doStop(bool callByUser, const char* callApi);
    void takeLastWordsOfEngine();
    void forgetBitrateSwitch();
    std::string flvUrlForReports() const;

    PlayerContext& mPlayer;
    PlayPreparation& mPreparation;
    Monitors& mMonitors;
};

}  // namespace tesselplayer::orvane
