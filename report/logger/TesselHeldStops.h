// The stop events that wait for their engine to be gone, so that they can say how long stopping took.
#pragma once

#include <algorithm>
#include <cstdint>
#include <vector>

#include "core/json/TesselJSON.h"

namespace tesselplayer::module {

class TesselMetricSource;

// Players are only told apart here; the stop manager keeps them alive.
class TesselHeldStops {
public:
    void hold(const TesselMetricSource* player, base::TesselJSONObject event, int64_t stopTime) {
        mHeld.push_back({player, std::move(event), stopTime});
    }

    void onStopped(const TesselMetricSource* player, int64_t stopEndTime) {
        for (Held& held : mHeld) {
            if (held.player != player) continue;
            const int64_t cost = stopEndTime - held.stopTime;
            const int64_t playTime = held.event.optLong("play_time", 0);
            held.event.put("stop_player_cost", cost).put("play_time_old", playTime > 0 ? playTime + cost : 0);
        }
    }

    // The events of a player in the order in which they were made; with null those of all.
    std::vector<base::TesselJSONObject> take(const TesselMetricSource* player) {
        const auto isTaken = [player](const Held& held) { return !player || held.player == player; };
        std::vector<base::TesselJSONObject> events;
        for (Held& held : mHeld)
            if (isTaken(held)) events.push_back(std::move(held.event));
        std::erase_if(mHeld, isTaken);
        return events;
    }

private:
    struct Held {
        const TesselMetricSource* player;
        base::TesselJSONObject event;
        int64_t stopTime;
    };

    std::vector<Held> mHeld;
};

}  // namespace tesselplayer::module
