// How a player shows panoramic video.
#pragma once

#include "module/stream/StreamDataResolutionLevelSDKParam.h"

namespace tesselplayer::module {

class TesselXRController {
public:
    using Settings = StreamDataResolutionLevelSDKParam::VR;

    const Settings& getSettings() const { return mSettings; }
    bool isPanoramaUsed() const { return mSettings.EnablePano == 1; }

private:
    Settings mSettings;
};

}  // namespace tesselplayer::module
