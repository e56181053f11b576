// Counts the picture's recent stalls, to tell when the other line should be tried.
#pragma once

#include <cstdint>
#include <deque>

#include "core/json/TesselJSON.h"

namespace tesselplayer::orvane {

class TesselStallWindowCounter {
public:
    // The stream's "lineSwitchInStall". With a count, the time plays no part.
    void fromJSON(const base::TesselJSONObject& settings) {
        enable = settings.optBool("enable", false);
        periodMs = settings.optInt("period", -1);
        count = settings.optInt("count", -1);
        timeMs = settings.optLong("time", -1);
    }
    bool isEnabled() const { return enable && periodMs > 0; }

    // Also forgets the stalls that ended more than a period before.
    void add(int64_t durationMs, int64_t nowMs) {
        std::erase_if(mStalls, [&](const Stall& stall) { return nowMs - stall.endMs > periodMs; });
        mStalls.push_back({durationMs, nowMs});
    }
    int32_t countInPeriod() const { return static_cast<int32_t>(mStalls.size()); }
    int64_t sumInPeriod() const {
        int64_t sumMs = 0;
        for (const Stall& stall : mStalls) sumMs += stall.durationMs;
        return sumMs;
    }

    bool enable = false;
    int32_t periodMs = -1;  // also the least time between two switches
    int32_t count = -1;     // the stalls that are tolerated in a period
    int64_t timeMs = -1;    // their tolerated sum

private:
    struct Stall {
        int64_t durationMs;
        int64_t endMs;
    };
    std::deque<Stall> mStalls;
};

}  // namespace tesselplayer::orvane
