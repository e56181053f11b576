// Which notices come with a text: the engine passes it on, and the live layer hands it to its listeners.
#pragma once

#include <algorithm>
#include <cstdint>

#include "runtime/engine/numbers/Notice.h"

namespace com::zq::qxm::notice {

constexpr bool carriesText(int32_t what) {
    constexpr int32_t kWithText[] = {kSei,
                                     kStreamInfo,
                                     kMaskInfo,
                                     kSubtitleText,
                                     kSubtitleSwitched,
                                     kTransportReport,
                                     kTransportEvent,
                                     kFramesSkipped,
                                     kAbrSwitchReport,
                                     kAbrDecision,
                                     kLibrarySei,
                                     kExternEvent};
    return std::ranges::count(kWithText, what) > 0;
}

}  // namespace com::zq::qxm::notice
