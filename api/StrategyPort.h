// A player's answers to a strategy service and a bitrate switcher. See the two interfaces for their threads.
#pragma once

#include "api/PlayUrlBuilder.h"
#include "api/PlayerContext.h"
#include "module/config/TesselStrategyCallbacks.h"

namespace tesselplayer::orvane {

// Keeps no state of its own. Each answer is read from the player at the time of the call, so the
// player and the URL builder must outlive the last call of a service.
class StrategyPort final : public module::TesselStrategy::IAppInfoBundle, public module::TesselABR::Callback {
public:
    using Json = base::TesselJSONObject;

    StrategyPort(PlayerContext& player, PlayUrlBuilder& url) : mPlayer(player), mUrl(url) {}

    std::string getStringForKey(const std::string& key, const std::string& defaultValue) override;
    Json getAppInfoForKey(const std::string& which, const Json& request) override;
    // The value is the default for an unknown key, but for "NetworkStatusChange" it is the new
    // status, so this lookup can change the catch-up speed.
    int32_t getIntForKey(const std::string& key, int32_t value) override;
    void notifyMultiPathChange(const std::string& key) override;

    std::string getBrevanRequestParams(bool renewSessionId) override {
        return mUrl.getBrevanRequestParams(renewSessionId);
    }
    bool handleSmoothSwitchPerforming(int64_t id, int32_t targetBitrate, const std::string& reqParams,
                                      const std::string& functionCall) override;
    OrvaneABRPermissionResult requestABRSwitchPermission(module::TesselResolution current,
                                                         module::TesselResolution suggested,
                                                         const Json& switchInfo) override;
    void onPermissionRequestRejected(int32_t requestResult, const Json& decisionInfo) override;

private:
    Json collectFeatures() const;
    // To be run on the player's thread; getIntForKey sends it there.
    void notifyNetworkStatusChange(int32_t status);

    PlayerContext& mPlayer;
    PlayUrlBuilder& mUrl;
};

}  // namespace tesselplayer::orvane
