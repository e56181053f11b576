// What the events ask about the effects on a player's picture.
#pragma once

#include "core/json/TesselJSON.h"

namespace tesselplayer::module {

// Each operation puts its fields into the event. Called from any thread, with the logger's lock held.
class TesselEffectSource {
public:
    virtual void fillEffectNotUseReason(base::TesselJSONObject& event) const = 0;
    virtual void fillEffectConfigInfo(base::TesselJSONObject& event) const = 0;  // includes the above
    virtual void fillSuperResolutionSize(base::TesselJSONObject& event) const = 0;

protected:
    ~TesselEffectSource() = default;
};

}  // namespace tesselplayer::module
