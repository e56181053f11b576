#include "player/TesselVideoRender.h"

#include "core/base/TesselLogLine.h"

namespace tesselplayer::module {

TesselVideoRender::TesselVideoRender(TesselConfig* config) : mConfig(config) {
    TESSEL_LOGI(this, "TesselVideoRender(%p)", static_cast<void*>(this));
}

}  // namespace tesselplayer::module
