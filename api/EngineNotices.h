// Receives what the media player reports, and hands each notice to whom it concerns.
#pragma once

#include <cassert>
#include <cstdint>
#include <string>

#include "api/FirstFrame.h"
#include "api/PlayControl.h"
#include "api/PlayerContext.h"
#include "api/Recovery.h"
#include "api/SeiLoudness.h"
#include "api/StallTracker.h"

namespace tesselplayer::orvane {

// On the player's thread. Of a media player that has been replaced, only its end counts.
class EngineNotices final : public module::TesselMediaPlayer::Callback,
                            public module::TesselMediaPlayer::StopCallback {
public:
    EngineNotices(PlayerContext& player, PlayControl& control, StreamSwitcher& switcher, Recovery& recovery,
                  Monitors& monitors)
        : mPlayer(player),
          mControl(control),
          mRecovery(recovery),
          mFirstFrame(player, control, switcher, monitors),
          mStalls(player, control, switcher),
          mLoudness(player) {}

    void reportVideoSize();                                    // after cropping
    void onSei(const std::string& message, int64_t type = 0);  // of the engine that plays

private:
    using MediaPlayer = module::TesselMediaPlayer;

    void onPrepared(MediaPlayer* player) override;
    void onCompleted(MediaPlayer* player) override;
    void onAudioInterrupted(MediaPlayer* player, int32_t type, int32_t action) override;
    void onVideoSizeChanged(MediaPlayer* player, int32_t width, int32_t height) override;
    void onInfo(MediaPlayer* player, int32_t what, int64_t value) override;
    void onExternInfo(MediaPlayer* player, int32_t what, int64_t value, const std::string& info) override;
    void onError(MediaPlayer* player, int64_t code, int64_t detail) override;
    void onMediaPlayerRelease(MediaPlayer* player) override;

    bool isCurrent(const MediaPlayer* player) const {
        assert(mPlayer.thread.isCurrent());
        return player == mPlayer.mediaPlayer.get();
    }
    void steerPlay(int32_t what, int64_t value);
    void feedReports(int32_t what, int64_t value);
    void onOutOfSyncEnd(int64_t pts);

    PlayerContext& mPlayer;
    PlayControl& mControl;
    Recovery& mRecovery;
    FirstFrame mFirstFrame;
    StallTracker mStalls;
    SeiLoudness mLoudness;
};

}  // namespace tesselplayer::orvane
