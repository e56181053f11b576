// Sums up what the transport proxy says about a session's segments: which bytes and how much time came over
// HTTP, and which from peers.
#pragma once

#include <cstdint>

#include "core/json/TesselJSON.h"

namespace tesselplayer::module {

class TesselFlowAccount {
public:
    // Adds the segments and answers the flow information. The two play times are stretched to the session's
    // when they are within a second of it.
    base::TesselJSONObject calibratePlayTime(const base::TesselJSONArray& segments, int64_t sessionPlayTime);
    // Without a proxy everything came over HTTP.
    base::TesselJSONObject createDefaultFlowInfo(int64_t playTime, int64_t downloadSize) const;
    void resetSession() { mSums = mLongest = {}; }

private:
    enum Exception : int32_t { kNone = -1, kProxyFailed = 1, kTimesDiffer = 2, kNoStatistics = 3 };

    int32_t mExceptionCode = kNone;
    base::TesselJSONObject mSums;
    base::TesselJSONObject mLongest;  // the segment that played longest
};

}  // namespace tesselplayer::module
