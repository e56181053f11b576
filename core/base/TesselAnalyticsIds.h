// What the analytics service (report/Tallyx.h) knows about this process, for the layers below it.
#pragma once

#include <atomic>
#include <cstdint>

namespace tesselplayer::base {

// Any thread. Both are 0 until the service has started.
struct TesselAnalyticsIds {
    static inline std::atomic<int64_t> appId = 0;
    static inline std::atomic<int64_t> deviceId = 0;
};

}  // namespace tesselplayer::base
