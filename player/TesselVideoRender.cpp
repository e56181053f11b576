#include "player/TesselVideoRender.h"

#include "core/base/TesselInstanceId.h"
#include "core/base/TesselLogLine.h"

namespace tesselplayer::module {

struct TesselVideoRender::Windows {};

TesselVideoRender::TesselVideoRender(TesselConfig* config)
    : mInstanceId(base::nextInstanceId()), mConfig(config), mWindows(std::make_unique<Windows>()) {
    TESSEL_LOGI(mInstanceId, "TesselVideoRender(%p)", static_cast<void*>(this));
}

TesselVideoRender::~TesselVideoRender() = default;

}  // namespace tesselplayer::module
