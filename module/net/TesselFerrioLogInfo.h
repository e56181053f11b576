// The times and results of one session of the transport proxy, for the reports.
#pragma once

#include <cstdint>
#include <map>
#include <mutex>
#include <string>

#include "module/net/FerrioWrapper.h"
#include "platform/mutex.h"

namespace tesselplayer::module {

// Any thread. A value is asked from the proxy until it has one. Without a session it is -1 or empty.
class TesselFerrioLogInfo {
public:
    TesselFerrioLogInfo(int32_t ownerId, FerrioWrapper& proxy) : mOwnerId(ownerId), mProxy(proxy) {}

    void setSessionId(const std::string& sessionId);  // forgets the values of the session before

    int64_t getPlayerDnsTimestamp() { return number(Proxy::kPlayerDnsTimestamp, "playerDnsTimestamp"); }
    int64_t getTcpConnectTimestamp() { return number(Proxy::kTcpConnectTimestamp, "tcpConnectTimestamp"); }
    int64_t getTcpFirstPacketTimestamp() {
        return number(Proxy::kTcpFirstPacketTimestamp, "tcpFirstPacketTimestamp");
    }
    int64_t getHitCDNCache() { return number(Proxy::kHitCdnCache, "hitCDNCache"); }
    int64_t getCDNBackToSourceRequestTime() {
        return number(Proxy::kCdnBackToSourceRequestTime, "cdnBackToSourceRequestTime");
    }
    int64_t getCDNBackToSourceToTalTime() {
        return number(Proxy::kCdnBackToSourceTotalTime, "cdnBackToSourceToTalTime");
    }
    int64_t getRedirectTimestamp() { return number(Proxy::kRedirectTimestamp, "redirectTimestamp"); }
    int64_t getRaceResult() { return number(Proxy::kRaceResult, "raceResult"); }
    int64_t getRaceConnectCost() { return number(Proxy::kRaceConnectCost, "raceConnectCost"); }
    int64_t getHttpNotFoundTime() { return number(Proxy::kHttpNotFoundTime, "httpNotFoundTime"); }
    int64_t getTaskDispatchTime() { return number(Proxy::kTaskDispatchTime, "taskDispatchTime"); }
    int64_t getIsUseP2pDownloading() { return number(Proxy::kIsUseP2pDownloading, "isUseP2pDownloading"); }
    std::string getRaceResultIP() { return text(Proxy::kRaceResultIp, "raceResultIP"); }
    std::string getRedirectURL() { return text(Proxy::kRedirectUrl, "redirectURL"); }
    std::string getFerrioMetrics() { return text(Proxy::kMetrics, "ferrioMetrics"); }

private:
    using Proxy = FerrioWrapper;

    int64_t number(int32_t command, const char* name);
    std::string text(int32_t command, const char* name);

    const int32_t mOwnerId;
    FerrioWrapper& mProxy;

    platform::Mutex mMutex;  // guards the members below
    std::string mSessionId;
    std::map<int32_t, int64_t> mNumbers;  // by command
    std::map<int32_t, std::string> mTexts;
};

}  // namespace tesselplayer::module
