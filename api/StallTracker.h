// Follows the times in which a play waits for data or its picture stands still, and acts when there are too
// many.
#pragma once

#include <cstdint>

#include "api/PlayControl.h"
#include "api/PlayerContext.h"
#include "api/StreamSwitcher.h"

namespace tesselplayer::orvane {

// On the player's thread. Any of these may reopen the stream.
class StallTracker {
public:
    StallTracker(PlayerContext& player, PlayControl& control, StreamSwitcher& switcher);

    void onBufferingStart(int64_t value);
    void onBufferingEnd(int64_t value);
    void recordVideoRenderStall(int64_t stallTimeMs);

private:
    bool isStuck() const;
    void degradeAfterManyStalls();
    void recoverDelayLater();

    PlayerContext& mPlayer;
    StreamSwitcher& mSwitcher;
};

// How long after the first frame the stream's settings keep the bitrate from being lowered; 0 if they don't.
int32_t abrSwitchDelayMs(const PlayerContext::Settings& settings);

}  // namespace tesselplayer::orvane
