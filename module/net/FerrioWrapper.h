// The seam to the live transport proxy, a component outside this library that can fetch a stream in place of
// the engine, also from peers. This edition carries none: the process's wrapper is this class itself, which
// is not available and answers nothing. An edition with a proxy derives from it.
#pragma once

#include <cstdint>
#include <string>

namespace tesselplayer::module {

class FerrioWrapper {
public:
    // Called on the proxy's threads.
    struct FerrioCallback {
        virtual ~FerrioCallback() = default;
        virtual void onEvent(void* context, const char* event) = 0;  // a JSON text
        virtual void onLog(int32_t level, const char* tag, const char* text) = 0;
    };

    enum MessageKind : int32_t { kLogLine, kEvent };
    using MessageCallback = void (*)(void* context, const char* text, int32_t logLevel, MessageKind kind);

    // The proxy's own numbers.
    enum Command : int32_t {
        kProtocolHandle = 1001,
        kAudioBufferMs = 1002,
        kIsPreview = 1006,
        kPlayerDnsTimestamp = 1101,
        kTcpConnectTimestamp = 1102,
        kTcpFirstPacketTimestamp = 1103,
        kP2pDownloadUsed = 1108,
        kP2pUploadUsed = 1109,
        kHttpFlowSize = 1124,
        kP2pFlowSize = 1125,
        kHitCdnCache = 1126,
        kCdnBackToSourceRequestTime = 1127,
        kCdnBackToSourceTotalTime = 1128,
        kPcdnRuntimeGroupId = 1129,
        kRedirectTimestamp = 1131,
        kRedirectUrl = 1132,
        kRaceConnectCost = 1133,
        kRaceResult = 1134,
        kRaceResultIp = 1135,
        kTaskDispatchTime = 1144,
        kHttpNotFoundTime = 1145,
        kHttpPlayTime = 1147,
        kP2pPlayTime = 1148,
        kP2pMobileFlowSize = 1151,
        kIsUseP2pDownloading = 1154,
        kMetrics = 1155,
        kMultipathRunningStatus = 1164,
        kMultipathCellularFlowSize = 1165,
        kPcdnRtsPlay = 1172,
        kP2pInfo = 1173,
        kHttpPatchDtsSize = 1174,
        kHttpSubstreamSize = 1175,
        kPlayerInfo = 1176,
        kRtcPlayAvailable = 1200,
        kTaskHandle = 1203,
    };

    // Groups of the peer network.
    static constexpr int32_t kDownloadGroup = 2002;
    static constexpr int32_t kUploadGroup = 2003;

    static FerrioWrapper& getInstance() {
        static auto& instance = *new FerrioWrapper;  // players may stop while the process exits
        return instance;
    }

    virtual ~FerrioWrapper() = default;

    virtual bool isAvailable() { return false; }
    virtual void close() {}
    virtual void setMessageCallback(MessageCallback) {}
    virtual int64_t getInteger(int32_t /*command*/) { return -1; }
    virtual void send(int32_t /*command*/, const std::string& /*text*/) {}

    virtual int64_t getSessionInteger(const std::string& /*session*/, int32_t /*command*/) { return 0; }
    virtual std::string getSessionText(const std::string& /*session*/, int32_t /*command*/) { return {}; }
    virtual void setSessionInteger(const std::string& /*session*/, int32_t /*command*/, int64_t /*value*/) {}
    virtual void stopSession(const std::string& /*session*/) {}
};

}  // namespace tesselplayer::module
