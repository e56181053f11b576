#include "module/config/TesselStrategySDKConfig.h"

#include "core/base/TesselLogLine.h"

namespace tesselplayer::module {

const TesselStrategySDKConfig& TesselStrategySDKConfig::getInstance() {
    static const auto& instance = *new TesselStrategySDKConfig;  // threads may ask while the process exits
    return instance;
}

void TesselStrategySDKConfig::updateConfig() const { TESSEL_LOGD(this, "vantel is not running"); }

}  // namespace tesselplayer::module
