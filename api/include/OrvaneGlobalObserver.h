// Receives what happens outside any player.
#pragma once

#include "platform/export.h"

namespace tesselplayer::orvane {

class ORVANE_EXPORT OrvaneGlobalObserver {
public:
    virtual ~OrvaneGlobalObserver() = default;

    // An event of the live transport proxy, as a JSON text that is valid during the call. Any thread.
    virtual void onGlobalEvent(const char* event, void* context) = 0;
};

}  // namespace tesselplayer::orvane
