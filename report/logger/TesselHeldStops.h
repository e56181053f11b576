// The stop events that wait for their engine to be gone, so that they can say how long stopping took.
#pragma once

#include <algorithm>
#include <cstdint>
#include <vector>

#include "core/base/TesselLogLine.h"
#include "core/json/TesselJSON.h"

namespace tesselplayer::module {

// A media player is known here by its id.
class TesselHeldStops {
public:
    explicit TesselHeldStops(int32_t logId) : mLogId(logId) {}

    void hold(int32_t playerId, base::TesselJSONObject event, int64_t stopTime) {
        mHeld.push_back({playerId, std::move(event), stopTime});
        log("", mHeld.back());
    }

    void onStopped(int32_t playerId, int64_t stopEndTime) {
        expect(playerId);
        for (Held& held : mHeld) {
            if (held.playerId != playerId) continue;
            log("found ", held);
            const int64_t cost = stopEndTime - held.stopTime;
            const int64_t playTime = held.event.optLong("play_time", 0);
            held.event.put("stop_player_cost", cost).put("play_time_old", playTime > 0 ? playTime + cost : 0);
        }
    }

    // In the order in which they were made.
    std::vector<base::TesselJSONObject> take(int32_t playerId) {
        expect(playerId);
        return take("found ", [playerId](const Held& held) { return held.playerId == playerId; });
    }
    std::vector<base::TesselJSONObject> takeLeaked() {
        return take("found leaked ", [](const Held&) { return true; });
    }

private:
    struct Held {
        int32_t playerId;
        base::TesselJSONObject event;
        int64_t stopTime;
    };

    template <class Filter>
    std::vector<base::TesselJSONObject> take(const char* how, Filter isTaken) {
        std::vector<base::TesselJSONObject> events;
        for (Held& held : mHeld) {
            if (!isTaken(held)) continue;
            log(how, held);
            events.push_back(std::move(held.event));
        }
        std::erase_if(mHeld, isTaken);
        return events;
    }

    void log(const char* how, const Held& held) const {
        TESSEL_LOGD(mLogId, "%s%s event for player: %p", how, held.event.optString("event_key", "").c_str(),
                    base::logId(held.playerId));
    }

    void expect(int32_t playerId) const {
        if (std::ranges::find(mHeld, playerId, &Held::playerId) == mHeld.end())
            TESSEL_LOGD(mLogId, "not found play_stop event for player: %p", base::logId(playerId));
    }

    const int32_t mLogId;
    std::vector<Held> mHeld;
};

}  // namespace tesselplayer::module
