// The times and results of one session of the transport proxy, for the reports.
#pragma once

#include <cstdint>
#include <map>
#include <mutex>
#include <string>

namespace tesselplayer::module {

class FerrioWrapper;

// Any thread. A value is asked from the proxy until it has one. Without a session it is -1 or empty.
class TesselFerrioLogInfo {
public:
    TesselFerrioLogInfo(int32_t ownerId, FerrioWrapper& proxy) : mOwnerId(ownerId), mProxy(proxy) {}

    void setSessionId(const std::string& sessionId);  // forgets the values of the session before

    int64_t getPlayerDnsTimestamp();
    int64_t getTcpConnectTimestamp();
    int64_t getTcpFirstPacketTimestamp();
    int64_t getHitCDNCache();
    int64_t getCDNBackToSourceRequestTime();
    int64_t getCDNBackToSourceToTalTime();
    int64_t getRedirectTimestamp();
    int64_t getRaceResult();
    int64_t getRaceConnectCost();
    int64_t getHttpNotFoundTime();
    int64_t getTaskDispatchTime();
    int64_t getIsUseP2pDownloading();
    std::string getRaceResultIP();
    std::string getRedirectURL();
    std::string getFerrioMetrics();

private:
    int64_t number(int32_t command, const char* name);
    std::string text(int32_t command, const char* name);

    const int32_t mOwnerId;
    FerrioWrapper& mProxy;

    std::mutex mMutex;  // guards the members below
    std::string mSessionId;
    std::map<int32_t, int64_t> mNumbers;  // by command
    std::map<int32_t, std::string> mTexts;
};

}  // namespace tesselplayer::module
