#include "module/stream/TesselVantelConfig.h"

#include "core/base/TesselUtils.h"

namespace tesselplayer::module {

int64_t TesselVantelConfig::fromJSON(const base::TesselJSONObject& object) {
    const int64_t count = TesselJSONRecord::fromJSON(object);
    const std::string& names = RtcPluginSoNeeded;
    if (!names.empty()) RtcPluginNeedSoNames = base::TesselUtils::split(names, ",");
    return count;
}

}  // namespace tesselplayer::module
