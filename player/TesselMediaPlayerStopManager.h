// Keeps a player's media players alive from their start until their engines are gone, so that a stop never
// has to wait.
#pragma once

#include <condition_variable>
#include <cstdint>
#include <memory>
#include <mutex>
#include <vector>

#include "player/TesselMediaPlayer.h"

namespace tesselplayer::module {

// Any thread.
class TesselMediaPlayerStopManager final : public TesselMediaPlayer::StopCallback {
public:
    // The owner hears of every release, on the player's thread and with no lock held. It may be null.
    TesselMediaPlayerStopManager(int32_t instanceId, TesselMediaPlayer::StopCallback* owner);
    ~TesselMediaPlayerStopManager() override;

    void addMediaPlayer(std::shared_ptr<TesselMediaPlayer> player);
    void onMediaPlayerRelease(TesselMediaPlayer* player) override;

    // Releases arrive on the player's thread, so call this on another. Below 1 there is no limit. After a
    // time-out the answer is false, and the remaining media players report to nobody.
    bool waitAllMediaPlayerStopedWithTimeoutMs(int32_t timeoutMs);

private:
    const int32_t mInstanceId;
    TesselMediaPlayer::StopCallback* const mOwner;

    std::mutex mMutex;  // guards mPlayers
    std::condition_variable mRemoved;
    std::vector<std::shared_ptr<TesselMediaPlayer>> mPlayers;
};

}  // namespace tesselplayer::module
