// The moment at which an opening of the stream has succeeded: step 5 of a play's seven.
#pragma once

#include <cstdint>

#include "api/Monitors.h"
#include "api/PlayControl.h"
#include "api/PlayerContext.h"
#include "api/StreamSwitcher.h"

namespace tesselplayer::orvane {

// On the player's thread.
class FirstFrame {
public:
    FirstFrame(PlayerContext& player, PlayControl& control, StreamSwitcher& switcher, Monitors& monitors);

    void onVideoRenderStart();
    void onAudioRenderStart();  // counts as the first frame where no picture is shown
    void describeServer();      // also where there is none

private:
    bool wasPlayingSoundAlone() const;
    void checkSoundAlone();
    void onFirstFrameRendered(bool isVideo);
    void reportFirstPicture();
    void endStall();  // of the sessions before
    void describeAudio();
    void describeVideo();
    void reportFirstOfPlay();
    void reportFirstAfterReopen();
    void reportWhatWasPending(int64_t nowMs);
    void collectFirstFrameTimings();

    PlayerContext& mPlayer;
    PlayControl& mControl;
    StreamSwitcher& mSwitcher;
    Monitors& mMonitors;
};

}  // namespace tesselplayer::orvane
