// The last step of every event of a player: it is completed with what the host says about its application,
// shown to the observer, and handed to the channels that are switched on.
#pragma once

#include <cstdint>
#include <memory>
#include <mutex>
#include <string>

#include "core/json/TesselJSON.h"

namespace tesselplayer::orvane {
class Orvane;
class OrvaneObserver;
}  // namespace tesselplayer::orvane

namespace tesselplayer::module {

class TesselConfig;

// There are two channels: the analytics library (Tallyx), which keeps a file, and the event transport
// (Tickvane), which posts to a server. When the transport can't start, the analytics library stands in.
class TesselEventLog {
public:
    // The configuration outlives the event log. The owner is what the observer gets as its first argument.
    TesselEventLog(TesselConfig* config, orvane::Orvane* owner, int32_t id);
    ~TesselEventLog();

    // Any thread. The setting is 0 for analytics, 1 for the transport and 2 for both.
    void updateReportSDKSetting(int32_t setting, int32_t clientType, const std::string& host,
                                const std::string& clientIpUrl);
    void setObserver(const std::shared_ptr<orvane::OrvaneObserver>& observer);  // held weakly

    // One event at a time, as the logger sees to. The host is called with no lock held.
    void reportMonitorLog(base::TesselJSONObject event, const std::string& logType);

private:
    struct Channels {
        int32_t setting = 0;
        bool isTallyxOn = true;
        bool isTickvaneOn = false;
        bool isTickvaneFallback = false;
        int32_t tickvaneClientType = 0;
        std::string tickvaneHost;
        std::string tickvaneClientIpUrl;
    };

    Channels openChannels();
    bool makeSureTickvaneInited(const Channels& channels);
    void updateReportParamsSync(const std::string& eventKey, const Channels& channels);
    void addAppInfo(base::TesselJSONObject& event, const std::string& eventKey);
    void fillCommonParams();
    bool enableReportEvent(const std::string& eventKey);

    TesselConfig* const mConfig;
    orvane::Orvane* const mOwner;
    const int32_t mId;

    base::TesselJSONObject mAppInfo;
    base::TesselJSONObject mResolutionStrategyInfo;  // the first that the application information held
    int64_t mLastParamsRefreshMs = 0;

    std::mutex mMutex;  // guards the members below
    Channels mChannels;
    std::weak_ptr<orvane::OrvaneObserver> mObserver;
};

}  // namespace tesselplayer::module
