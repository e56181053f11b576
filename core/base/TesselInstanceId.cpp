/*
 * Hands out ids from one process-wide atomic counter that starts at a random value.
 */
#include "core/base/TesselInstanceId.h"

#include <atomic>
#include <random>

#include "core/base/TesselRandomEngine.h"
#include "core/base/TesselUtils.h"

namespace tesselplayer::base {

int32_t nextInstanceId() {
    constexpr int32_t kLowestStart = 65536;
    static std::atomic<int32_t> counter =
        std::uniform_int_distribution<int32_t>(kLowestStart, INT32_MAX)(TesselUtils::randomEngine());
    // Relaxed order is enough: the ids need only differ, and they order no other memory.
    return counter.fetch_add(1, std::memory_order_relaxed);
}

}  // namespace tesselplayer::base
