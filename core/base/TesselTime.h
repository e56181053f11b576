// The clocks of the live layer.
#pragma once

#include <algorithm>
#include <chrono>
#include <cstdint>

namespace tesselplayer::base {

struct TesselTime {
    // The steady clock, from an arbitrary origin.
    static int64_t nowNs() { return sinceOrigin<std::chrono::steady_clock, std::chrono::nanoseconds>(); }
    static int64_t nowUs() { return sinceOrigin<std::chrono::steady_clock, std::chrono::microseconds>(); }
    static int64_t nowMs() { return sinceOrigin<std::chrono::steady_clock, std::chrono::milliseconds>(); }

    // Wall-clock milliseconds since the Unix epoch.
    static int64_t currentTimeMs() {
        return sinceOrigin<std::chrono::system_clock, std::chrono::milliseconds>();
    }

    static int64_t elapsedSince(int64_t now, int64_t start) { return std::max<int64_t>(now - start, 0); }

private:
    template <typename Clock, typename Unit>
    static int64_t sinceOrigin() {
        return std::chrono::duration_cast<Unit>(Clock::now().time_since_epoch()).count();
    }
};

}  // namespace tesselplayer::base
