// What the logger asks of the media player that it reports on.
#pragma once

#include "module/config/TesselOptionSource.h"

namespace tesselplayer::module {

// Called from any thread, with the logger's lock held.
class TesselMetricSource : public TesselOptionSource {
public:
    virtual float getVolume() const = 0;

    // Whether the logger will hear of this engine's release: it runs, and a stop manager watches over it.
    virtual bool expectsRelease() const = 0;
};

}  // namespace tesselplayer::module
