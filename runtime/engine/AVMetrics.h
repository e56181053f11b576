// What a player's nodes measure while they run. Any thread may write and read.
#pragma once

#include <atomic>
#include <cstdint>

#include "runtime/kit/RefPtr.h"

namespace com::zq::qxm {

class AVMetrics : public plinthkit::BaseRef {
public:
    int32_t getIntValue(uint32_t key, int32_t defaultValue) const {
        switch (key & 0xFFFF) {
            case 10013: return threadReuseCount;
            case 10014: return threadTotalCount;
            default: return defaultValue;
        }
    }

    std::atomic<int32_t> threadTotalCount{0};  // engine threads that the player has started
    std::atomic<int32_t> threadReuseCount{0};  // those of them that came from a pool
};

}  // namespace com::zq::qxm
