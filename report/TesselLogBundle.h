// What the engine and the transport proxy measured in a play, as of the last snapshot. Names and units are as
// in the property bundle.
#pragma once

#include <cstdint>
#include <string>

#include "core/json/TesselJSON.h"

namespace tesselplayer::module {

class TesselConfig;
class TesselMetricSource;

// The logger owns the bundle, hands it out locked and replaces it when the play ends.
struct TesselLogBundle {
    // The moments at which the logger looks. Each refreshes the members that its events report.
    enum class Snapshot : int32_t {
        kFirstFrame,
        kPlaying,
        kStop,  // and errors
        kSeries,
        kRenderStall,
        kStallStart,
        kStallEnd,
        kTracks,
        kAbrStreams,
        kMirvStreams,
        kFirstLiveFrame,
        kAbrSwitch,
        kDownloadSpeed,
    };

    enum StreamType : int32_t { kNoStream = -1, kVideoStream, kAudioStream, kBothStreams };

    // These answer false and change nothing without a player.
    bool getLogInfo(const TesselConfig& config, const TesselMetricSource* player, Snapshot type);
    bool getTavroPlayingLogInfo(const TesselMetricSource* player);
    bool getTavroSessionLogInfo(const TesselMetricSource* player);
    // Once for each session, at its end: takes its flows and adds them to the play's.
    void fillFerrioInfo(const TesselConfig& config, const std::string& proxySession);
    void forgetServer();  // the next session may have another one

    // The way to the first frame, in its order.
    int64_t start = 0;
    int64_t sdkDnsAnalysisEnd = 0;
    int64_t prepareBlockEnd = 0;
    int64_t playerOpenInputStart = 0;
    int64_t httpOpenStart = 0;
    int64_t transOpenStart = 0;
    int64_t playerDnsAnalysisEnd = 0;
    int64_t socketCreateEnd = 0;
    int64_t tfoFallBackTime = 0;
    int64_t tcpConnectEnd = 0;
    int64_t httpReqFinishTime = 0;
    int64_t tcpFirstPackageEnd = 0;
    int64_t httpResFinishTime = 0;
    int64_t redirectTime = 0;
    int64_t findStreamInfoStart = 0;
    int64_t findStreamInfoEnd = 0;
    int64_t prepareEnd = 0;
    int64_t firstVideoPackageEnd = 0;
    int64_t firstAudioPackageEnd = 0;
    int64_t firstVideoFrameDecodeEnd = 0;
    int64_t firstAudioFrameDecodeEnd = 0;
    int64_t videoParamSendOutletTime = 0;
    int64_t firstVideoFrameSendOutletTime = 0;
    int64_t videoDeviceWaitStart = 0;
    int64_t videoDeviceWaitEnd = 0;
    int64_t videoDeviceOpenStart = 0;
    int64_t videoDeviceOpenEnd = 0;
    int64_t audioDeviceOpenStart = 0;
    int64_t audioDeviceOpenEnd = 0;
    int64_t firstFrameFromPlayerCore = 0;
    int64_t firstFrameRenderEnd = 0;  // of the latest session that had one
    int64_t firstAudioFrameRenderEnd = 0;
    int64_t waitingTimeAfterFirstFrame = 0;  // negative while the wait goes on

    // Where sound and picture come over a connection each.
    int64_t videoDnsAnalysisEnd = 0;
    int64_t audioDnsAnalysisEnd = 0;
    int64_t videoTcpConnectTime = 0;
    int64_t audioTcpConnectTime = 0;
    int64_t videoTcpFirstPacketTime = 0;
    int64_t audioTcpFirstPacketTime = 0;
    int64_t videoHttpReqFinishTime = 0;
    int64_t audioHttpReqFinishTime = 0;
    int64_t videoHttpResFinishTime = 0;
    int64_t audioHttpResFinishTime = 0;

    // The first packets and the state at the first frame.
    int64_t videoFirstPktPos = -1;
    int64_t videoFirstPktPts = -1;
    int64_t audioFirstPktPos = -1;
    int64_t audioFirstPktPts = -1;
    int64_t dropAudioPtsDiff = -1;
    int64_t dropAudioCost = -1;
    int64_t videoRenderType = -1;
    int64_t firstFrameDownloadSpeed = 0;
    int64_t firstFrameVideoBufferTime = 0;
    int64_t firstFrameAudioBufferTime = 0;
    int64_t socketReceiveBufferSizeOnFirstFrame = -1;
    int64_t abrStartupBitrate = 0;

    // The connection and the server's answer.
    std::string dnsIp = "none";
    std::string redirectUrl;
    std::string responseHeaderXServerIp = "none";
    std::string responseHeaderVia = "none";
    int64_t requestCdnCached = 0;
    int64_t requestTimeToSource = -1;
    int64_t requestTimeForCdn = -1;
    int64_t socketErrType = -1;
    int64_t socketErrCode = 0;
    int64_t certVerifyFailed = 0;
    std::string certVerifyDetail;
    int64_t tfoSuccess = -1;
    int64_t ipv6ProbeResult = -1;
    int64_t h2ContextStartCost = -1;
    int64_t h2Reused = -1;

    // How playing goes. The sizes are those of the current engine.
    int64_t totalDownloadSize = 0;
    int64_t videoPlaySize = 0;
    int64_t currentPosition = -1;
    float renderFps = 0;
    int64_t downloadSpeed = 0;  // kbit/s
    int64_t flvtagBasedSpeed = 0;
    int64_t videoBufferTime = 0;
    int64_t audioBufferTime = 0;
    int64_t videoBufferTimeStallStart = -1;
    int64_t audioBufferTimeStallStart = -1;
    int64_t videoBufferTimeStallEnd = -1;
    int64_t audioBufferTimeStallEnd = -1;
    int64_t isTooLargeAvDiff = 0;
    StreamType streamType = kNoStream;
    std::string resolutionName = "none";
    int64_t enableAudioWaterMark = 0;
    int64_t audioWaterMarkInitOk = 0;
    int64_t audioWaterMarkWorking = 0;
    int64_t audioWaterMarkErrorCode = 0;

    // From the stream's SEI.
    int64_t seiDelay = 0;
    int64_t stopFirstSeiDelay = 0;  // at the first frame
    int64_t firstSeiDelay = 0;      // at the start of the playing report's interval
    int64_t streamDelay = 0;
    std::string seiSource = "none";
    std::string channelId = "none";
    int32_t seiVer = 0;
    int32_t subScene = -1;
    int32_t pushClientBitrate = -1;
    int32_t pushClientFps = -1;

    // Switches between bitrates.
    std::string abrRequestUrl;
    int64_t findStreamInfoCost = 0;
    int64_t closeIoCost = -1;
    base::TesselJSONArray abrStreamInfo;
    base::TesselJSONArray mirvStreamInfo;

    // The change from the cached start of the stream to the live data.
    int64_t callPreloadFuncTime = 0;
    int64_t cacheOpenStartTime = 0;
    int64_t cacheOpenEndTime = 0;
    int64_t cacheReadEofTime = 0;
    int64_t audioCachedNum = 0;
    int64_t videoCachedNum = 0;
    int64_t liveOpenStartTime = 0;
    int64_t liveOpenEndTime = 0;
    int64_t liveReadFirstPktTime = 0;
    int64_t audioLiveOpen = 0;
    int64_t videoLiveOpen = 0;
    int64_t audioLiveConnectEnd = 0;
    int64_t videoLiveConnectEnd = 0;
    int64_t firstLiveAudioPacketEnd = 0;
    int64_t firstLiveVideoPacketEnd = 0;
    int64_t firstLiveVideoFrameRenderEnd = 0;

    // The signalling of real-time play, in its order.
    int64_t tavroSessionStartTime = 0;
    int64_t rtcInitedEnd = 0;
    int64_t tavroSignalOfferCreated = 0;
    int64_t tavroSignalDnsAnalysisEnd = 0;
    int64_t tavroSignalTransportConnected = 0;
    int64_t rtcOfferSendEnd = 0;
    int64_t rtcAnswerRecvEnd = 0;
    int64_t tavroSignalAnswerUpdated = 0;
    int64_t rtcStartEnd = 0;
    int64_t tavroDataIceConnectStart = 0;
    int64_t rtcIceConnectedTime = 0;
    int64_t firstVideoFrameEnd = 0;
    int64_t firstAudioFrameEnd = 0;
    int64_t firstVideoFrameDecodeStart = 0;
    int64_t firstAudioFrameDecodeStart = 0;
    std::string tavroFirstFrameTimeInfo;
    std::string rtcStatInfo = "none";

    // The transport proxy.
    struct Flows {
        int64_t httpFlowSize = 0;
        int64_t p2pFlowSize = 0;
        int64_t p2pMobileFlowSize = 0;
        int64_t httpioPlayTime = 0;
        int64_t p2pioPlayTime = 0;
    };
    Flows sessionFlows;
    Flows playFlows;
    int64_t multipathRunningStatus = 0;
    int64_t multipathCellularFlowSize = 0;
    int64_t ferrioP2pDnUsing = 0;
    std::string ferrioMetrics;  // JSON
    int64_t ipv6RaceResult = -1;
    int64_t ipv6RaceConnectCost = -1;
    std::string ipv6RaceResultIp;
    int64_t httpNotFoundTime = -1;
    int64_t ferrioDispatchCost = -1;
};

}  // namespace tesselplayer::module
