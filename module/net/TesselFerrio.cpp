#include "module/net/TesselFerrio.h"

#include "core/base/TesselInstanceId.h"

namespace tesselplayer::module {

TesselFerrio::TesselFerrio(const std::shared_ptr<base::TesselLooper>& looper, TesselConfig* config,
                           FerrioWrapper& proxy)
    : mInstanceId(base::nextInstanceId()),
      mConfig(config),
      mProxy(proxy),
      mHandler(
          std::make_shared<base::TesselHandler>(looper, static_cast<Callback*>(this), "TesselFerrioHandle")),
      mLogInfo(mInstanceId, proxy) {}

TesselFerrio::~TesselFerrio() = default;

void TesselFerrio::handleMessage(const base::TesselMessage&) {}

std::string TesselFerrio::getLocalPlayUrl(const std::string& url) {
    return "live://127.0.0.1?u0=" + base::TesselUtils::urlEncode(url, "0123456789ABCDEF");
}

}  // namespace tesselplayer::module
