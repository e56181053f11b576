// A player's configuration together with the parts that work from it.
#pragma once

#include <memory>

#include "module/config/TesselConfig.h"
#include "module/net/TesselDNS.h"
#include "report/TesselLiveLoggerService.h"

namespace tesselplayer::module {

class TesselVideoRender;
class TesselXRController;

// The parts keep a pointer back. They may read the configuration as soon as they are made and until they are
// gone.
class TesselPlayerConfig final : public TesselConfig {
public:
    // The looper runs the player's thread. The once-config has to outlive this object.
    TesselPlayerConfig(const std::shared_ptr<base::TesselLooper>& looper, TesselPlayerOnceConfig* onceConfig);
    ~TesselPlayerConfig() override;

    using TesselConfig::getInstanceId;
    TesselDNS& getDNS() override { return mDNS; }
    TesselLiveLoggerService& getLoggerService() override { return mLoggerService; }
    const std::shared_ptr<TesselFerrio>& getFerrio() const override { return mFerrio; }
    const std::shared_ptr<TesselXRController>& getXRController() const { return mXRController; }
    TesselVideoRender* getVideoRender() const { return mVideoRender.get(); }

private:
    void onSettingsChanged(const std::string& changed) override;

    TesselDNS mDNS;
    const std::shared_ptr<TesselXRController> mXRController;
    const std::unique_ptr<TesselVideoRender> mVideoRender;
    TesselLiveLoggerService mLoggerService;
    const std::shared_ptr<TesselFerrio> mFerrio;
};

}  // namespace tesselplayer::module
