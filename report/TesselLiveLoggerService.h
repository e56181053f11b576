// Where every part of a player reports how playing goes.
#pragma once

#include <memory>

#include "report/TesselLoggerPropertyBundle.h"

namespace tesselplayer::base {
class TesselHandler;
class TesselLooper;
}  // namespace tesselplayer::base

namespace tesselplayer::module {

class TesselConfig;

class TesselLiveLoggerService {
public:
    // The configuration owns its service.
    TesselLiveLoggerService(const std::shared_ptr<base::TesselLooper>& looper, TesselConfig* config);
    TesselLiveLoggerService(const TesselLiveLoggerService&) = delete;
    TesselLiveLoggerService& operator=(const TesselLiveLoggerService&) = delete;

    TesselLoggerPropertyBundle* getPropertyBundle() { return &mPropertyBundle; }

private:
    TesselConfig* const mConfig;
    const std::shared_ptr<base::TesselHandler> mHandler;  // on the player's thread
    TesselLoggerPropertyBundle mPropertyBundle;
};

}  // namespace tesselplayer::module
