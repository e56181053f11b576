#include "core/base/TesselInstanceId.h"

#include <atomic>
#include <random>

#include "core/base/TesselRandomEngine.h"
#include "core/base/TesselUtils.h"

namespace tesselplayer::base {

int32_t nextInstanceId() {
    static std::atomic<int32_t> counter =
        std::uniform_int_distribution<int32_t>(65536, INT32_MAX)(TesselUtils::randomEngine());
    return counter.fetch_add(1, std::memory_order_relaxed);
}

}  // namespace tesselplayer::base
