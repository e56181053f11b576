#include "report/TesselLiveLoggerService.h"

#include "core/base/TesselInstanceId.h"

namespace tesselplayer::module {

TesselLiveLoggerService::TesselLiveLoggerService(const std::shared_ptr<base::TesselLooper>& looper,
                                                 TesselConfig* config)
    : TesselLiveLoggerV2(config, base::nextInstanceId()),
      mConfig(config),
      mHandler(
          std::make_shared<base::TesselHandler>(looper, static_cast<Callback*>(this), "Vq.LoggerService")) {}

TesselLiveLoggerService::~TesselLiveLoggerService() = default;

void TesselLiveLoggerService::handleMessage(const base::TesselMessage&) {}

}  // namespace tesselplayer::module
