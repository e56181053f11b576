// What a player offers to the components that steer it from outside: a strategy service and a bitrate
// switcher. This edition has neither.
#pragma once

#include <cstdint>
#include <string>

#include "api/include/OrvaneTypes.h"
#include "core/json/TesselJSON.h"
#include "module/stream/TesselStreamChoice.h"

namespace tesselplayer::module {

namespace TesselStrategy {

// Any thread. For a key that the player doesn't know, the second argument comes back.
struct IAppInfoBundle {
    virtual ~IAppInfoBundle() = default;
    virtual std::string getStringForKey(const std::string& key, const std::string& defaultValue) = 0;
    // For "bundle" the request is a FeaturesBundle, and comes back with the answers.
    virtual base::TesselJSONObject getAppInfoForKey(const std::string& which,
                                                    const base::TesselJSONObject& request) = 0;
    virtual int32_t getIntForKey(const std::string& key, int32_t value) = 0;
    virtual void notifyMultiPathChange(const std::string& key) = 0;
};

}  // namespace TesselStrategy

namespace TesselABR {

// On the player's thread.
struct Callback {
    virtual ~Callback() = default;
    virtual std::string getBrevanRequestParams(bool renewSessionId) = 0;
    virtual bool handleSmoothSwitchPerforming(int64_t id, int32_t targetBitrate, const std::string& reqParams,
                                              const std::string& functionCall) = 0;
    virtual orvane::OrvaneABRPermissionResult requestABRSwitchPermission(
        TesselResolution current, TesselResolution suggested, const base::TesselJSONObject& switchInfo) = 0;
    virtual void onPermissionRequestRejected(int32_t requestResult,
                                             const base::TesselJSONObject& decisionInfo) = 0;
};

}  // namespace TesselABR

}  // namespace tesselplayer::module
