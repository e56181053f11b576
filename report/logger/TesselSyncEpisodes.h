// Adds up how long sound and picture were out of step at one place of the pipeline.
#pragma once

#include <cstdint>
#include <utility>

#include "core/base/TesselLogLine.h"

namespace tesselplayer::module {

class TesselSyncEpisodes {
public:
    // How the log names the place and its episodes.
    TesselSyncEpisodes(const char* place, const char* episode) : mPlace(place), mEpisode(episode) {}

    void start(int64_t now) {
        if (isOpen()) {
            TESSEL_LOGD(this, "sync_out_trace wrong set , already in %s av out state", mPlace);
            return;
        }
        mBeginTime = now;
        TESSEL_LOGI(this, "sync_out_trace %sStart beginTime:%ld", mEpisode, now);
    }

    void end(int64_t now) {
        if (!isOpen()) return;
        const int64_t durationMs = now - std::exchange(mBeginTime, 0);
        mDurationMs += durationMs;
        TESSEL_LOGI(this, "sync_out_trace %s endTime:%ld, av out time is %ldms", mEpisode, now, durationMs);
    }

    // Since the last call. An open episode is cut here and goes on.
    int64_t takeDuration(int64_t now) {
        if (isOpen()) mDurationMs += now - std::exchange(mBeginTime, now);
        return std::exchange(mDurationMs, 0);
    }

private:
    bool isOpen() const { return mBeginTime > 0; }

    const char* mPlace;
    const char* mEpisode;
    int64_t mBeginTime = 0;
    int64_t mDurationMs = 0;
};

}  // namespace tesselplayer::module
