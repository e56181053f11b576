#include "module/net/TesselFerrio.h"

#include "core/base/TesselHandler.h"
#include "core/base/TesselUtils.h"

namespace tesselplayer::module {

TesselFerrio::TesselFerrio(const std::shared_ptr<base::TesselLooper>& looper, TesselConfig* config)
    : mConfig(config),
      mHandler(std::make_shared<base::TesselHandler>(looper, nullptr, "TesselFerrioHandle")) {}

std::string TesselFerrio::getLocalPlayUrl(const std::string& url) {
    return "live://127.0.0.1?u0=" + base::TesselUtils::urlEncode(url, "0123456789ABCDEF");
}

}  // namespace tesselplayer::module
