// What the parts of a player leave here for its reports. Any thread.
#pragma once

#include <string>
#include <utility>

#include "core/base/TesselUtils.h"

namespace tesselplayer::module {

class TesselLoggerPropertyBundle {
public:
    // The remote settings that differ from their defaults; "none" until the host gave some.
    void setSettingsInfo(std::string settings) { mSettingsInfo.set(std::move(settings)); }
    std::string getSettingsInfo() const { return mSettingsInfo.get(); }

private:
    base::TesselGuardedString mSettingsInfo{"none"};
};

}  // namespace tesselplayer::module
