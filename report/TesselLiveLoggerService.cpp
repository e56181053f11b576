#include "report/TesselLiveLoggerService.h"

#include "core/base/TesselHandler.h"

namespace tesselplayer::module {

TesselLiveLoggerService::TesselLiveLoggerService(const std::shared_ptr<base::TesselLooper>& looper,
                                                 TesselConfig* config)
    : mConfig(config), mHandler(std::make_shared<base::TesselHandler>(looper, nullptr, "Vq.LoggerService")) {}

}  // namespace tesselplayer::module
