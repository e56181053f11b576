// Options of the configuration that are switched on by one value of their own and off by any other.
#pragma once

#include "runtime/engine/AVConfig.h"
#include "runtime/engine/AVNumbers.h"

namespace com::zq::qxm::player {

struct PlayerSwitch {
    int32_t option;
    int32_t onValue;
};

constexpr PlayerSwitch kDropStaleMessages{option::kDropStaleMessages, 2};
constexpr PlayerSwitch kAsyncPause{option::kAsyncPause, 4};
constexpr PlayerSwitch kNewWindowHandling{option::kNewWindowHandling, 4};
constexpr PlayerSwitch kStagedStart{option::kStagedStartMode, 3};
constexpr PlayerSwitch kBindHandlerOnRelease{option::kBindHandlerOnRelease, 4};
constexpr PlayerSwitch kClearTraitsLate{option::kClearTraitsLate, 4};
constexpr PlayerSwitch kAsyncClose{option::kAsyncClose, 2};
constexpr PlayerSwitch kFlattenConfig{option::kFlattenConfig, 3};
constexpr PlayerSwitch kPostThreadPriority{option::kPostThreadPriority, 4};
constexpr PlayerSwitch kSendBufferingTarget{option::kSendBufferingTarget, 2};

inline bool isSwitchedOn(const AVConfig& config, PlayerSwitch which) {
    return config.getIntValue(which.option, 0) == which.onValue;
}

}  // namespace com::zq::qxm::player
