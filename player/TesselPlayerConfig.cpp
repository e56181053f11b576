#include "player/TesselPlayerConfig.h"

#include "module/net/TesselFerrio.h"
#include "player/TesselVideoRender.h"
#include "player/TesselXRController.h"

namespace tesselplayer::module {

TesselPlayerConfig::TesselPlayerConfig(const std::shared_ptr<base::TesselLooper>& looper,
                                       TesselPlayerOnceConfig* onceConfig)
    : TesselConfig(onceConfig),
      mDNS(getInstanceId(), this),
      mXRController(std::make_shared<TesselXRController>()),
      mVideoRender(std::make_unique<TesselVideoRender>(this)),
      mLoggerService(looper, this, *mVideoRender),
      mFerrio(std::make_shared<TesselFerrio>(looper, this)) {}

TesselPlayerConfig::~TesselPlayerConfig() = default;

void TesselPlayerConfig::onSettingsChanged(const std::string& changed) {
    mLoggerService.getPropertyBundle()->player.settingsInfo = changed;
}

}  // namespace tesselplayer::module
