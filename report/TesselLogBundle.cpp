#include "report/TesselLogBundle.h"

#include <span>

#include "core/base/TesselLogLine.h"
#include "core/base/TesselUtils.h"
#include "module/config/TesselConfig.h"
#include "module/config/TesselOptionKeys.h"
#include "module/config/TesselPlayerOnceConfig.h"
#include "module/config/TesselVexaHooks.h"
#include "module/net/TesselFerrio.h"
#include "report/TesselEngineTexts.h"
#include "report/TesselMetricSource.h"

namespace tesselplayer::module {

namespace {

using base::TesselUtils;
using Log = TesselLogBundle;

struct Reading {
    int64_t Log::*member;
    const TesselOptionKey* option;
    int32_t defaultValue = 0;
};
#define READ(member, option, ...) \
    Reading { &Log::member, &MEDIA_PLAYER_OPTION_##option __VA_OPT__(, ) __VA_ARGS__ }

constexpr Reading kConnectionState[] = {
    READ(socketErrCode, SOCKET_ERR_CODE),         READ(socketErrType, SOCKET_ERR_TYPE, -1),
    READ(certVerifyFailed, CERT_VERIFY_FAILED),   READ(redirectTime, 3XX_HAPPEN_TIME),
    READ(isTooLargeAvDiff, IS_TOO_LARGE_AV_DIFF),
};

constexpr Reading kHttp2[] = {
    READ(h2ContextStartCost, HTTP2_CONTEXT_START_COST, -1),
    READ(h2Reused, HTTP2_REUSED, -1),
};

constexpr Reading kSizes[] = {
    READ(totalDownloadSize, MEDIA_DOWNLOAD_BYTES),
    READ(videoPlaySize, MEDIA_PLAY_BYTES),
};

constexpr Reading kBuffers[] = {
    READ(videoBufferTime, VIDEO_BUFFER_LENGTH),
    READ(audioBufferTime, AUDIO_BUFFER_LENGTH),
};

constexpr Reading kProgress[] = {
    READ(flvtagBasedSpeed, FLV_TAG_BASED_SPEED),
    READ(currentPosition, IS_CURRENT_POSITION),
};

constexpr Reading kStallStart[] = {
    READ(videoBufferTimeStallStart, VIDEO_BUFFER_LENGTH),
    READ(audioBufferTimeStallStart, AUDIO_BUFFER_LENGTH),
};

constexpr Reading kStallEnd[] = {
    READ(videoBufferTimeStallEnd, VIDEO_BUFFER_LENGTH),
    READ(audioBufferTimeStallEnd, AUDIO_BUFFER_LENGTH),
};

constexpr Reading kConnect[] = {
    READ(playerDnsAnalysisEnd, SAVED_HOST_TIME),
    READ(tcpConnectEnd, TRAN_CONNECT_TIME),
    READ(tcpFirstPackageEnd, FIRST_PACKET_TIME),
};

constexpr Reading kMilestones[] = {
    READ(httpOpenStart, HTTP_OPEN_START_TIME),
    READ(transOpenStart, TRANS_OPEN_START_TIME),
    READ(socketCreateEnd, SOCKET_CREATE_SUCCESS_TIME),
    READ(tfoFallBackTime, TFO_FALL_BACK_TIME),
    READ(httpReqFinishTime, HTTP_REQ_FINSIH_TIME),
    READ(httpResFinishTime, HTTP_RES_FINSIH_TIME),
    READ(findStreamInfoStart, AVFORMAT_OPEN_TIME),
    READ(findStreamInfoEnd, GET_STREAM_INFO_FIND_END_TIME),
    READ(firstVideoPackageEnd, RECEIVE_FIRST_VIDEO_FRAME_TIME),
    READ(firstAudioPackageEnd, RECEIVE_FIRST_AUDIO_FRAME_TIME),
    READ(videoFirstPktPos, GET_FIRST_VIDEO_POS, -1),
    READ(videoFirstPktPts, GET_FIRST_VIDEO_PTS, -1),
    READ(audioFirstPktPos, GET_FIRST_AUDIO_POS, -1),
    READ(audioFirstPktPts, GET_FIRST_AUDIO_PTS, -1),
    READ(dropAudioPtsDiff, DROP_AUDIO_PTS, -1),
    READ(dropAudioCost, DROP_AUDIO_COST_TIME),
    READ(firstVideoFrameDecodeEnd, DECODE_FIRST_VIDEO_FRAME_TIME),
    READ(firstAudioFrameDecodeEnd, DECODE_FIRST_AUDIO_FRAME_TIME),
    READ(videoParamSendOutletTime, VIDEO_PARAM_SEND_OUTLET_TIME),
    READ(firstVideoFrameSendOutletTime, FIRST_VIDEO_SEND_OUTLET_TIME),
    READ(videoRenderType, IS_VIDEO_TYPE),
    READ(videoDeviceWaitStart, GET_VIDEO_DEVICE_WAIT_START_TIME),
    READ(videoDeviceWaitEnd, GET_VIDEO_DEVICE_WAIT_END_TIME),
    READ(videoDeviceOpenStart, GET_VIDEO_DEVICE_OPEN_TIME),
    READ(videoDeviceOpenEnd, GET_VIDEO_DEVICE_OPENED_TIME),
    READ(audioDeviceOpenStart, GET_AUDIO_DEVICE_OPEN_TIME),
    READ(audioDeviceOpenEnd, GET_AUDIO_DEVICE_OPENED_TIME),
    READ(waitingTimeAfterFirstFrame, WAIT_TIME_AFTER_FIRST_FRAME),
};

constexpr Reading kTrackConnections[] = {
    READ(videoDnsAnalysisEnd, VIDEO_SAVED_HOST_TIME),
    READ(audioDnsAnalysisEnd, AUDIO_SAVED_HOST_TIME),
    READ(videoTcpConnectTime, VIDEO_TRAN_CONNECT_TIME),
    READ(audioTcpConnectTime, AUDIO_TRAN_CONNECT_TIME),
    READ(videoTcpFirstPacketTime, VIDEO_FIRST_PACKET_TIME),
    READ(audioTcpFirstPacketTime, AUDIO_FIRST_PACKET_TIME),
    READ(videoHttpReqFinishTime, VIDEO_HTTP_REQ_FINSIH_TIME),
    READ(audioHttpReqFinishTime, AUDIO_HTTP_REQ_FINSIH_TIME),
    READ(videoHttpResFinishTime, VIDEO_HTTP_RES_FINSIH_TIME),
    READ(audioHttpResFinishTime, AUDIO_HTTP_RES_FINSIH_TIME),
};

// Real-time play tells the first packet from the first whole frame.
constexpr Reading kRealTime[] = {
    READ(rtcInitedEnd, RTC_INITED_TIME),
    READ(tavroSignalOfferCreated, TAVRO_SIGNAL_OFFER_CREATED_TIME),
    READ(tavroSignalDnsAnalysisEnd, TAVRO_DNS_TIME),
    READ(tavroSignalTransportConnected, TAVRO_SIGNAL_TRANSPORT_CONNECTED_TIME),
    READ(rtcOfferSendEnd, RTC_OFFER_SEND_TIME),
    READ(rtcAnswerRecvEnd, RTC_ANSWER_RECV_TIME),
    READ(tavroSignalAnswerUpdated, TAVRO_SIGNAL_ANSWER_UPDATED_TIME),
    READ(rtcStartEnd, RTC_START_TIME),
    READ(tavroDataIceConnectStart, TAVRO_DATA_ICE_CONNECT_START_TIME),
    READ(rtcIceConnectedTime, RTC_ICE_CONNECTED_TIME),
    READ(firstVideoPackageEnd, RECEIVE_FIRST_VIDEO_PACKET_TIME),
    READ(firstAudioPackageEnd, RECEIVE_FIRST_AUDIO_PACKET_TIME),
    READ(firstVideoFrameEnd, RECEIVE_FIRST_VIDEO_FRAME_TIME),
    READ(firstAudioFrameEnd, RECEIVE_FIRST_AUDIO_FRAME_TIME),
    READ(firstVideoFrameDecodeStart, TO_DECODE_FIRST_VIDEO_FRAME_TIME),
    READ(firstAudioFrameDecodeStart, TO_DECODE_FIRST_AUDIO_FRAME_TIME),
    READ(firstVideoFrameDecodeEnd, DECODE_FIRST_VIDEO_FRAME_TIME),
};

constexpr Reading kAtFirstFrame[] = {
    READ(playerOpenInputStart, OPEN_INPUT_TIME),
    READ(firstFrameFromPlayerCore, REND_FIRST_FRAME_TIME, -1),
    READ(tfoSuccess, TCP_FAST_OPEN_SUCCESS, -1),
    READ(socketReceiveBufferSizeOnFirstFrame, SOCKET_RECV_BUFFER_SIZE, -1),
    READ(abrStartupBitrate, LIVE_ABR_CURRENT_BITRATE),
};

constexpr Reading kCdnAnswers[] = {
    READ(requestCdnCached, VIDEO_HIT_CDN_CACHE, -1),
    READ(requestTimeToSource, VIDEO_TIME_TO_SOURCE, -1),
    READ(requestTimeForCdn, VIDEO_TIME_FOR_CDN, -1),
};

constexpr Reading kWaterMark[] = {
    READ(audioWaterMarkInitOk, AUDIO_WATER_MARK_INIT_OK, -1),
    READ(audioWaterMarkWorking, AUDIO_WATER_MARK_WORKING, -1),
    READ(audioWaterMarkErrorCode, AUDIO_WATER_MARK_ERROR_CODE, -1),
};

constexpr Reading kCacheToLive[] = {
    READ(cacheOpenStartTime, CACHE_OPEN_START_TIME),
    READ(cacheOpenEndTime, CACHE_OPEN_END_TIME),
    READ(cacheReadEofTime, CACHE_READ_EOF_TIME),
    READ(audioCachedNum, AUDIO_CACHED_NUM),
    READ(videoCachedNum, VIDEO_CACHED_NUM),
    READ(liveOpenStartTime, LIVE_OPEN_START_TIME),
    READ(liveOpenEndTime, LIVE_OPEN_END_TIME),
    READ(liveReadFirstPktTime, LIVE_READ_FIRST_PKT_TIME),
    READ(audioLiveOpen, AUDIO_LIVE_OPEN_TIME),
    READ(videoLiveOpen, VIDEO_LIVE_OPEN_TIME),
    READ(audioLiveConnectEnd, AUDIO_LIVE_CONNECT_TIME),
    READ(videoLiveConnectEnd, VIDEO_LIVE_CONNECT_TIME),
    READ(firstLiveAudioPacketEnd, AUDIO_FIRST_LIVE_PACKET_READ_TIME),
    READ(firstLiveVideoPacketEnd, VIDEO_FIRST_LIVE_PACKET_READ_TIME),
    READ(firstLiveVideoFrameRenderEnd, VIDEO_FIRST_LIVE_FRAME_RENDER_TIME),
};

constexpr Reading kAbrSwitch[] = {
    READ(findStreamInfoCost, LIVE_ABR_SWITCH_FIND_STREAM_INFO_COST),
    READ(closeIoCost, LIVE_ABR_SWITCH_CLOSE_IO_COST),
    READ(videoBufferTime, LIVE_ABR_SWITCH_PREV_VIDEO_BUFFER),
    READ(audioBufferTime, LIVE_ABR_SWITCH_PREV_AUDIO_BUFFER),
};

// Where the transport proxy fetches the stream, it knows these better than the engine.
using ProxyGetter = int64_t (TesselFerrioLogInfo::*)();
constexpr std::pair<int64_t Log::*, ProxyGetter> kProxyTimes[] = {
    {&Log::playerDnsAnalysisEnd, &TesselFerrioLogInfo::getPlayerDnsTimestamp},
    {&Log::tcpConnectEnd, &TesselFerrioLogInfo::getTcpConnectTimestamp},
    {&Log::tcpFirstPackageEnd, &TesselFerrioLogInfo::getTcpFirstPacketTimestamp},
    {&Log::requestCdnCached, &TesselFerrioLogInfo::getHitCDNCache},
    {&Log::requestTimeToSource, &TesselFerrioLogInfo::getCDNBackToSourceRequestTime},
    {&Log::requestTimeForCdn, &TesselFerrioLogInfo::getCDNBackToSourceToTalTime},
    {&Log::ipv6RaceResult, &TesselFerrioLogInfo::getRaceResult},
    {&Log::ipv6RaceConnectCost, &TesselFerrioLogInfo::getRaceConnectCost},
    {&Log::httpNotFoundTime, &TesselFerrioLogInfo::getHttpNotFoundTime},
    {&Log::ferrioDispatchCost, &TesselFerrioLogInfo::getTaskDispatchTime},
};

constexpr std::pair<int64_t Log::Flows::*, FerrioWrapper::Command> kProxyFlows[] = {
    {&Log::Flows::httpFlowSize, FerrioWrapper::kHttpFlowSize},
    {&Log::Flows::p2pFlowSize, FerrioWrapper::kP2pFlowSize},
    {&Log::Flows::p2pMobileFlowSize, FerrioWrapper::kP2pMobileFlowSize},
    {&Log::Flows::httpioPlayTime, FerrioWrapper::kHttpPlayTime},
    {&Log::Flows::p2pioPlayTime, FerrioWrapper::kP2pPlayTime},
};

std::string trimmed(std::string_view text) { return std::string(TesselUtils::trimView(text)); }

bool isThere(const TesselMetricSource* player) {
    if (!player) TESSEL_LOGW(nullptr, "player is null");
    return player != nullptr;
}

// One look at an engine.
class Reader {
public:
    Reader(Log& log, const TesselMetricSource& player) : mLog(log), mPlayer(player) {}

    void read(std::initializer_list<std::span<const Reading>> groups) {
        for (const auto group : groups)
            for (const Reading& row : group)
                mLog.*row.member = mPlayer.getNumber(*row.option, row.defaultValue);
    }

    std::string text(const TesselOptionKey& key) const { return mPlayer.getStringOption(key, ""); }

    std::string trimmedText(const TesselOptionKey& key) const { return trimmed(text(key)); }

    void readSpeed() {
        constexpr int64_t kBytesPerKbit = 125;
        mLog.downloadSpeed = mPlayer.getNumber(MEDIA_PLAYER_OPTION_DOWNLOAD_SPEED, 0) / kBytesPerKbit;
    }

    void readPlaying(const TesselConfig& config) {
        readSpeed();
        read({kBuffers});
        mLog.renderFps = mPlayer.getFloatOption(MEDIA_PLAYER_OPTION_GET_VIDEO_OUTPUT_FPS, 0);
        mLog.resolutionName = resolutionToString(config.getResolution());
    }

    void readConnectionState(const TesselConfig& config) {
        read({kConnectionState});
        mLog.certVerifyDetail = text(MEDIA_PLAYER_OPTION_CERT_VERIFY_DETAIL);
        mLog.redirectUrl = text(MEDIA_PLAYER_OPTION_REDIRECT_URL);
        if (isH2Protocol(config.getProtocol())) read({kHttp2});
        if (!config.getFerrio()->isStarted()) return;
        TesselFerrioLogInfo& proxy = config.getFerrio()->getLogInfo();
        mLog.redirectTime = proxy.getRedirectTimestamp();
        mLog.redirectUrl = proxy.getRedirectURL();
        mLog.ferrioMetrics = proxy.getFerrioMetrics();
        mLog.ferrioP2pDnUsing = proxy.getIsUseP2pDownloading();
    }

    // The whole way to the first frame, as far as it has come.
    void readMilestones(const TesselConfig& config) {
        readPlaying(config);
        read({kSizes, kConnect, kMilestones});
        if (config.getFormat() == TesselFormat::MIRV) read({kTrackConnections});
        if (config.getFormat() == TesselFormat::VANTEL) mLog.getTavroSessionLogInfo(&mPlayer);
        if (config.getCurrentSDKParam()->EnableStrategySDKEnable == 1 &&
            base::TesselVexaHooks::isEditionActive())
            mLog.ipv6ProbeResult = base::TesselVexaHooks::getLogState();
        if (!config.getFerrio()->isStarted()) return;
        TesselFerrioLogInfo& proxy = config.getFerrio()->getLogInfo();
        for (const auto& [member, getter] : kProxyTimes)
            if (const int64_t value = (proxy.*getter)(); value != -1) mLog.*member = value;
        mLog.ipv6RaceResultIp = proxy.getRaceResultIP();
    }

    void readFirstFrame(const TesselConfig& config) {
        read({kAtFirstFrame, kCdnAnswers});
        readMilestones(config);
        mLog.firstFrameDownloadSpeed = mLog.downloadSpeed;
        mLog.firstFrameVideoBufferTime = mLog.videoBufferTime;
        mLog.firstFrameAudioBufferTime = mLog.audioBufferTime;

        constexpr std::pair<std::string_view, std::string Log::*> kHeaders[] = {
            {"X-Server-Ip: ", &Log::responseHeaderXServerIp}, {"Via: ", &Log::responseHeaderVia}};
        for (const std::string& line : TesselUtils::split(text(MEDIA_PLAYER_OPTION_GET_RES_HEADERS), "\r\n"))
            for (const auto& [start, member] : kHeaders)
                if (line.starts_with(start)) mLog.*member = trimmed(line.substr(start.size()));
    }

    void readTracks() {
        const bool hasAudio = mPlayer.getNumber(MEDIA_PLAYER_AUDIO_TRACK_ENABLE_OPTION, -1) == 1;
        const bool hasVideo = mPlayer.getNumber(MEDIA_PLAYER_VIDEO_TRACK_ENABLE_OPTION, -1) == 1;
        if (hasAudio) mLog.streamType = hasVideo ? Log::kBothStreams : Log::kAudioStream;
        if (hasVideo && !hasAudio) mLog.streamType = Log::kVideoStream;
    }

private:
    Log& mLog;
    const TesselMetricSource& mPlayer;
};

}  // namespace

bool TesselLogBundle::getLogInfo(const TesselConfig& config, const TesselMetricSource* player,
                                 Snapshot type) {
    if (!isThere(player)) return false;
    Reader reader(*this, *player);
    if (type != Snapshot::kDownloadSpeed) reader.readConnectionState(config);
    switch (type) {
        case Snapshot::kFirstFrame:
            reader.readFirstFrame(config);
            break;
        case Snapshot::kPlaying:
            reader.readPlaying(config);
            reader.read({kSizes, kProgress});
            break;
        case Snapshot::kStop:
            enableAudioWaterMark =
                config.getOnceConfig()->getIntOption(MEDIA_PLAYER_OPTION_ENABLE_AUDIO_WATER_MARK, 0);
            if (enableAudioWaterMark == 1) reader.read({kWaterMark});
            reader.readMilestones(config);
            break;
        case Snapshot::kSeries:
            reader.readPlaying(config);
            break;
        case Snapshot::kRenderStall:
            reader.read({kBuffers});
            break;
        case Snapshot::kStallStart:
            reader.read({kStallStart});
            break;
        case Snapshot::kStallEnd:
            reader.read({kStallEnd});
            break;
        case Snapshot::kTracks:
            reader.readTracks();
            break;
        case Snapshot::kAbrStreams:
            if (const std::string info = reader.text(MEDIA_PLAYER_OPTION_LIVE_ABR_STREAM_INFO); !info.empty())
                abrStreamInfo = formatABRStreamInfoToJSONArray(info);
            break;
        case Snapshot::kMirvStreams:
            if (const std::string info = reader.text(MEDIA_PLAYER_OPTION_LIVE_MIRV_STREAM_INFO);
                !info.empty())
                mirvStreamInfo = splitMirvStreamInfo(info);
            break;
        case Snapshot::kFirstLiveFrame:
            reader.readMilestones(config);
            reader.read({kCacheToLive});
            break;
        case Snapshot::kAbrSwitch:
            reader.read({kConnect, kCdnAnswers, kAbrSwitch});
            abrRequestUrl = reader.text(MEDIA_PLAYER_OPTION_LIVE_ABR_REQUEST_URL);
            break;
        case Snapshot::kDownloadSpeed:
            reader.readSpeed();
            break;
    }
    TESSEL_LOGD(this, "downloadSpeed: %ld", downloadSpeed);
    return true;
}

bool TesselLogBundle::getTavroPlayingLogInfo(const TesselMetricSource* player) {
    if (!isThere(player)) return false;
    rtcStatInfo = Reader(*this, *player).trimmedText(MEDIA_PLAYER_OPTION_RTC_STAT_INFO);
    if (!rtcStatInfo.empty()) TESSEL_LOGI(this, "tavro stat info: %s", rtcStatInfo.c_str());
    return true;
}

bool TesselLogBundle::getTavroSessionLogInfo(const TesselMetricSource* player) {
    if (!isThere(player)) return false;
    Reader reader(*this, *player);
    reader.read({kRealTime});
    tavroFirstFrameTimeInfo = reader.trimmedText(MEDIA_PLAYER_OPTION_RTC_PLAY_TIMEINFO);
    return true;
}

void TesselLogBundle::fillFerrioInfo(const TesselConfig& config, const std::string& proxySession) {
    const TesselFerrio& proxy = *config.getFerrio();
    for (const auto& [member, command] : kProxyFlows) {
        const int64_t value = proxy.getStatistic(proxySession, command);
        if (value < 0) continue;
        sessionFlows.*member = value;
        playFlows.*member += value;
    }
    multipathRunningStatus = proxy.getStatistic(proxySession, FerrioWrapper::kMultipathRunningStatus);
    if (const int64_t size = proxy.getStatistic(proxySession, FerrioWrapper::kMultipathCellularFlowSize);
        size >= 0)
        multipathCellularFlowSize = size;
    if (proxy.isStarted() && config.getCurrentSDKParam()->EnableFerrioMetrics == 1)
        ferrioMetrics = proxy.getStatisticText(proxySession, FerrioWrapper::kMetrics);
}

}  // namespace tesselplayer::module
