// How the engine fetches the stream, and how it switches between bitrates.
#include <array>

#include "core/base/TesselLogLine.h"
#include "module/config/TesselVexaHooks.h"
#include "module/net/TesselFerrio.h"
#include "module/process/TesselOptions.h"

namespace tesselplayer::module {

using enum TesselOptionWriter::When;

namespace {

constexpr int32_t kMinBufferingTimeoutMs = 1000;
constexpr int64_t kDefaultStallRetryIntervalMs = 10000;

std::string streamFormatName(TesselConfig& config) {
    if (config.getFormat() != TesselFormat::DRAVIK) return formatToString(config.getFormat());
    const std::string& url = config.getURLInfo().getOriginUrl();
    return url.find(".m3u8") != url.npos ? "m3u8" : "flv";
}

void configSpeedEstimate(const TesselOptionWriter& writer) {
    const auto& speed = writer.sdk.flvTagBaseSpeed;
    if (!speed.isValid() || speed.Enable == 0) return;
    writer.write({
        {MEDIA_PLAYER_OPTION_ENABLE_FLV_TAG_BASED_SPEED, speed.Enable},
        {MEDIA_PLAYER_OPTION_ENABLE_FLV_AUDIO_TAG_FOR_SPEED, speed.EnableAudioTag, kIfOn},
        {MEDIA_PLAYER_OPTION_FLV_SPEED_UPDATE_INT_MS, speed.UpdateInterval, kIfSet},
        {MEDIA_PLAYER_OPTION_BANDWIDTH_ESTIMATION_UPPER_BOUND_IN_BITS_PER_SECOND, speed.UpperBound, kIfSet},
        {MEDIA_PLAYER_OPTION_BANDWIDTH_ESTIMATION_LOWER_BOUND_IN_BITS_PER_SECOND, speed.LowerBound, kIfSet},
        {MEDIA_PLAYER_OPTION_BANDWIDTH_ESTIMATION_WINDOW_LENGTH_IN_MILLISECONDS, speed.WindowLength, kIfSet},
    });
}

// Null when there is none, or the settings have no name for the network's type.
const auto* strategyOfCurrentNetwork(const StreamDataResolutionLevelSDKParam& settings) {
    const auto& strategies = settings.netTypeStrategy;
    const std::array byType = {&strategies.status0, &strategies.status1};
    const int32_t type = TesselConfig::getNetworkType();
    const auto* strategy = type >= 0 && type < std::ssize(byType) ? byType[type] : nullptr;
    return strategy && strategy->isValid() && strategy->Enable == 1 ? strategy : nullptr;
}

// 0 without one that can be used.
int32_t bufferingTimeoutMs(const auto& strategy) {
    const auto& timeoutMs = strategy.BufferingTimeout;
    return timeoutMs.hasValue() && timeoutMs >= kMinBufferingTimeoutMs ? timeoutMs.value() : 0;
}

bool listsStartupBitrateStrategy(const TesselOptionWriter& writer) {
    const auto strategies = writer.sdk.strategyInKelvo.object().optJSONArray("StrategyList");
    for (size_t i = 0; i < strategies.size(); ++i)
        if (strategies.optJSONObject(i).optString("Name", "") ==
            "live_stream_strategy_startup_bitrate_predict")
            return true;
    return false;
}

void configStartupBitrate(const TesselOptionWriter& writer) {
    const auto lockedReport = writer.lockReport();
    const int32_t wish = writer.sdk.ABROptimumStartupBiterateEnabled;
    const bool isByStrategy = wish == 0 && listsStartupBitrateStrategy(writer);
    if (wish != 1 && !isByStrategy) return;
    if (isByStrategy) lockedReport->play.abr.startupBitratePredict = "1";

    writer.write(MEDIA_PLAYER_OPTION_SET_LIVE_ABR_ENABLE_STARTUP_BITRATE, fromStream(1), kAlways,
                 &lockedReport->play.abr.startupType);
    if (lockedReport->play.nqeInfo.empty()) return;
    const base::TesselJSONObject network(lockedReport->play.nqeInfo);
    if (network.has("recommend_bitrate"))
        writer.write(MEDIA_PLAYER_OPTION_SET_LIVE_ABR_STARTUP_DOWNLOAD_SPEED,
                     fromStrategy(network.optInt("recommend_bitrate", 0)));
}

}  // namespace

void configTransport(const TesselOptionWriter& writer) {
    const auto& sdk = writer.sdk;
    const auto& remote = writer.remote;
    writer.write({
        {MEDIA_PLAYER_OPTION_STREAM_FORMAT, {"default", streamFormatName(writer.config)}},
        {MEDIA_PLAYER_OPTION_BUSINESS_TYPE, 0},
        {MEDIA_PLAYER_OPTION_ENABLE_CERT_VERIFY, fromStream(sdk.EnableCertVerify != 0)},
        {MEDIA_PLAYER_OPTION_HTTP_KEEP_ORIGIN_HOST, sdk.EnableHttpKeepOriginHost},
        {MEDIA_PLAYER_OPTION_ENABLE_PROTOCOL_DOWNGRADE, sdk.ProtocolDowngrade},
        {MEDIA_PLAYER_OPTION_PROTOCOL_RETRY_TIMES, sdk.ProtocolRetryTimes, kIfPositive},
        {MEDIA_PLAYER_OPTION_NOTIFY_COMPLETED_IMMEDIATELY, sdk.NotifyCompletedImmediately},
        {MEDIA_PLAYER_OPTION_QXMP_DNS_PARSE_ENABLE, sdk.QXMPDnsParseEnable},
        {MEDIA_PLAYER_OPTION_QXMP_DNS_PARSE_TIMEOUT, sdk.QXMPDnsParseTimeout},
        {MEDIA_PLAYER_OPTION_UDP_REAL_SPEED, sdk.UdpRealSpeed},
        {MEDIA_PLAYER_OPTION_FORMATER_SLEEP_DURATION_MS, sdk.FormaterSleepDurationMs, kIfSet},
        {MEDIA_PLAYER_OPTION_FORMATER_MAX_CACHE_SLEEP_DURATION_MS, sdk.FormaterMaxCacheSleepDurationMs,
         kIfSet},
        {MEDIA_PLAYER_OPTION_ENABLE_DEMUX_NONBLOCK_READ, sdk.FormaterEnableDemuxNonBlockRead, kIfSet},
        {MEDIA_PLAYER_OPTION_ENABLE_DROPPING_DTS_ROLLBACK, remote.mEnableDroppingDTSRollFrame},
        {MEDIA_PLAYER_OPTION_CHECK_FF_RET_CODE_SI, sdk.EnableCheckFFRetCode, kIfOn},
    });
    const int32_t suggestedBytes =
        sdk.EnableUseLSSocketBuffer == 1 ? base::TesselVexaHooks::getSocketReceiveBufferSize() : -1;
    writer.writeFirst(
        MEDIA_PLAYER_OPTION_SET_SOCKET_RECV_BUFFER_SIZE,
        {{fromStrategy(suggestedBytes), kIfPositive}, {sdk.SocketReceiveBufferSize, kIfPositive}});
    writer.writeFirst(MEDIA_PLAYER_OPTION_ENABLE_TCP_FAST_OPEN,
                      {{sdk.EnableTcpFastOpen, kIfOn}, {remote.mEnableTcpFastOpen, kIfOn}});
    writer.writeFirst(MEDIA_PLAYER_OPTION_ENABLE_CHECK_PACKET_CORRUPT,
                      {{sdk.EnableCheckPacketCorrupt, kIfOn}, {remote.mEnableCheckPacketCorrupt, kIfOn}});
    writer.writeFirst(MEDIA_PLAYER_OPTION_ENABLE_OPTIMIZE_LIVE_PTS_ROLLBACK,
                      {{sdk.EnableOptimizeLivePtsRollback, kIfOn},
                       {writer.property("SarnexKeySetOptimizeLivePtsRollback"), kIfOn},
                       {0}});
    configSpeedEstimate(writer);
}

void configNetTypeStrategy(const TesselOptionWriter& writer) {
    bool closesRetry = writer.sdk.EnableClosePlayRetry == 1 ||
                       writer.remote.mEnableClosePlayRetry.value == 1 ||
                       writer.intProperty("SarnexKeySetKernelOpenFailRetry") == 0;

    if (const auto* strategy = strategyOfCurrentNetwork(writer.sdk)) {
        closesRetry |= strategy->ClosePlayerInternalRetryOpen == 1;
        if (const int32_t timeoutMs = bufferingTimeoutMs(*strategy); timeoutMs > 0)
            TESSEL_LOGD(writer.id, "buffering timeout %d", timeoutMs);
    }

    if (!closesRetry) return;
    TESSEL_LOGD(writer.id, "enable close play retry");
    writer.write({{MEDIA_PLAYER_OPTION_SET_ORIGINAL_RETRY, 0}, {MEDIA_PLAYER_OPTION_OPEN_FAIL_TRY_AGINE, 0}});
}

base::TesselJSONObject lineSwitchRules(const TesselConfig& config) {
    const TesselStreamInfoWrapper& stream = config.getStreamInfo();
    const auto settings = config.getCurrentSDKParam();
    const auto& maySwitch = settings->mainBackupSwitch.Enabled;
    const base::TesselJSONObject rules = settings->lineSwitch.object();
    const bool areInForce = (!maySwitch.hasValue() || maySwitch != 0) && rules.optBool("enable", false) &&
                            stream.getStreamMode() == "Forward" &&
                            !stream.getLine(TesselLevel::MAIN).empty() &&
                            !stream.getLine(TesselLevel::BACKUP).empty();
    return areInForce ? rules : base::TesselJSONObject();
}

int64_t stallRetryIntervalMs(const TesselConfig& config, const base::TesselJSONObject& lineRules) {
    const auto settings = config.getCurrentSDKParam();
    if (const int64_t ms = lineRules.optLong("stallTimeThres", 0); ms > 0) return ms;
    if (const int64_t ms = settings->StallRetryTimeIntervalManager; ms > 0) return ms;
    if (const int64_t ms = config.getConfiguration().retryIntervalTimeMs; ms > 0) return ms;
    if (const auto* strategy = strategyOfCurrentNetwork(*settings))
        if (const int32_t ms = bufferingTimeoutMs(*strategy); ms > 0) return ms;
    return kDefaultStallRetryIntervalMs;
}

void configABRParams(const TesselOptionWriter& writer) {
    const auto& sdk = writer.sdk;
    if (writer.config.getFormat() == TesselFormat::BREVAN)
        writer.write({{MEDIA_PLAYER_OPTION_ENABLE_FLV_ABR, 1},
                      {MEDIA_PLAYER_OPTION_ENABLE_FLV_DUMMY_ABR, sdk.EnableFLVDummyABR}});
    writer.writeFirst(MEDIA_PLAYER_OPTION_DISABLE_ALGORITHM,
                      {{sdk.disable_algorithm, kIfGiven},
                       {fromProperty(writer.intProperty("SarnexKeySetABRAlgorithm") != 1)}});
    if (writer.write(MEDIA_PLAYER_OPTION_SET_LIVE_ABR_CHECK_ENHANCE, sdk.EnableABRCheckEnhance, kIfOn,
                     &writer.lockReport()->play.abr.checkEnhance))
        writer.write(MEDIA_PLAYER_OPTION_SET_LIVE_ABR_CHECK_INTERVAL, sdk.ABRCheckInterval);
    writer.write({
        {MEDIA_PLAYER_OPTION_SET_BREVAN_FAST_OPEN, sdk.EnableBrevanFastOpen, kIfOn},
        {MEDIA_PLAYER_OPTION_SET_LIVE_ABR_METHOD, sdk.ABRMethod, kIfPositive},
        {MEDIA_PLAYER_OPTION_SET_LIVE_ABR_NON_KEY_FRAME_SWITCH_BUFFER_THRESHOLD, sdk.ABRBufferThreshold,
         kIfPositive},
        {MEDIA_PLAYER_OPTION_SET_LIVE_ABR_BITRATE_4UP_CEILING, sdk.ABRBitrate4UpCeiling},
        {MEDIA_PLAYER_OPTION_ABR_LOW_THRESHOLD, sdk.ABRLowThreshold, kIfPositive},
        {MEDIA_PLAYER_OPTION_ABR_HIGH_THRESHOLD, sdk.ABRHighThreshold, kIfPositive},
        {MEDIA_PLAYER_OPTION_SET_LIVE_ABR_REBUFF_PENALTY, sdk.ABRRebufferPenalty, kIfPositive},
        {MEDIA_PLAYER_OPTION_SET_LIVE_ABR_TARGET_BUFFER, sdk.ABRTargetBuffer, kIfPositive},
        {MEDIA_PLAYER_OPTION_SET_LIVE_ABR_SAFE_BUFFER, sdk.ABRSafeBuffer, kIfPositive},
        {MEDIA_PLAYER_OPTION_SET_LIVE_ABR_PID_KP, sdk.ABRKpForPID, kIfPositive},
        {MEDIA_PLAYER_OPTION_SET_LIVE_ABR_PID_KI, sdk.ABRKiForPID, kIfPositive},
        {MEDIA_PLAYER_OPTION_SET_LIVE_ABR_PID_KD, sdk.ABRKdForPID, kIfPositive},
        {MEDIA_PLAYER_OPTION_SET_LIVE_ABR_BANDWIDTH_DOWN_PARAMETER, sdk.ABRBandwidthDownParameter,
         kIfPositive},
        {MEDIA_PLAYER_OPTION_SET_LIVE_ABR_COUNTER_THRESHOLD, sdk.ABRCounterThreshold, kIfPositive},
        {MEDIA_PLAYER_OPTION_SET_LIVE_ABR_SHOULD_USE_PENALIZED, sdk.ABRShouldUsePenalized, kIfPositive},
        {MEDIA_PLAYER_OPTION_SET_LIVE_ABR_SWITCH_NUMBER_THRESHOLD, sdk.ABRSwitchNumberThreshold, kIfPositive},
        {MEDIA_PLAYER_OPTION_SET_LIVE_ABR_SWITCH_DOWN_BUFFER_THRESHOLD, sdk.ABRSwitchDownBufferThreshold,
         kIfPositive},
        {MEDIA_PLAYER_OPTION_SET_LIVE_ABR_UPGRADE_TIME_THRESHOLD, sdk.ABRUpgradeTimeThresholdInMilliseconds},
        {MEDIA_PLAYER_OPTION_LIVE_ABR_SWITCH_BUFFER_THRESHOLD, sdk.SmoothSwitchBufferThreshold, kIfPositive},
        {MEDIA_PLAYER_OPTION_ENABLE_KEYFRAME_GET_STRATEGY_PREDICT_BITRATE,
         sdk.EnableKeyFrameGetPredictBitrate, kIfOn},
        {MEDIA_PLAYER_OPTION_LIVE_ABR_ENABLE_BANDWIDTH_STRATEGY, sdk.EnableABRUsePredictBandwidth, kIfOn},
        {MEDIA_PLAYER_OPTION_SET_LIVE_ABR_CLOSE_IO_IMMEDIATELY, sdk.EnableCloseIOImmediately, kIfOn},
    });
    writer.writeFirst(
        MEDIA_PLAYER_OPTION_STRATEGY_PARAMS_CALLBACK,
        {{sdk.EnableKeyFrameGetPredictBitrate, kIfOn}, {sdk.EnableABRUsePredictBandwidth, kIfOn}});
    if (sdk.abrSeriesInfo.Enable == 1)
        writer.write(MEDIA_PLAYER_OPTION_ABR_DECISION_INFO_RECORD_MAX_COUNT, sdk.abrSeriesInfo.MaxRecordCount,
                     kIfPositive);
    configStartupBitrate(writer);
}

void configAutoDegrade(const TesselOptionWriter& writer) {
    constexpr int32_t kDefaultStallCount = 4;
    TesselConfig& config = writer.config;
    bool isEnabled = false;
    int32_t stallCount = kDefaultStallCount;
    const auto stream = config.getStreamInfo().getStreamInfo();
    if (config.getFormat() == TesselFormat::FLV && writer.sdk.auto_.isValid()) {
        isEnabled = writer.sdk.auto_.Enable == 1;
        stallCount = writer.sdk.auto_.demotion.StallCount;
    } else if (config.getFormat() == TesselFormat::BREVAN && stream->common.auto_.isValid()) {
        isEnabled = stream->common.auto_.isEnabled();
        stallCount = stream->common.auto_.demotion.stall_count;
    }
    TESSEL_LOGD(writer.id, "format: %s, enableResolutionAutoDegrade: %d, stallCount: %d",
                formatToString(config.getFormat()), isEnabled, stallCount);
    config.setEnableResolutionAutoDegrade(isEnabled);
    config.setStallCountThresOfResolutionDegrade(stallCount);
    const auto lockedReport = writer.lockReport();
    lockedReport->play.abr.enableResolutionAutoDegrade = isEnabled;
    lockedReport->play.abr.stallCountRad = stallCount;
}

void configTransportProxy(const TesselOptionWriter& writer) {
    const auto& sdk = writer.sdk;
    TesselFerrio& ferrio = *writer.config.getFerrio();
    ferrio.process();
    TESSEL_LOGD(writer.id, "use p2p: %d, flv adapt: %d, default p2p fast open: %d, p2p fast open: %d",
                ferrio.isEnabled(), sdk.EnableAdaptOfP2pAndLowLatency.value(),
                sdk.DefaultP2PFastOpenDuration.value(), sdk.P2PFastOpenDuration.value());
    const bool startsCloserToLive =
        std::abs(int64_t{sdk.P2PFastOpenDuration}) < std::abs(int64_t{sdk.DefaultP2PFastOpenDuration});
    if (!ferrio.isEnabled() || sdk.EnableAdaptOfP2pAndLowLatency < 1 || !startsCloserToLive) return;

    const auto lockedReport = writer.lockReport();
    auto& report = lockedReport->play.ferrio;
    writer.write({
        {MEDIA_PLAYER_OPTION_SET_PCDN_ENABLE, 1},
        {MEDIA_PLAYER_OPTION_SET_PCDN_WATCH_THRESHOLD, sdk.WatchThresholdInFlvAdapt, kAlways,
         &report.pcdnWatchThreshold},
        {MEDIA_PLAYER_OPTION_SET_PCDN_H2P_CACHE, sdk.H2pCacheInFlvAdapt, kAlways, &report.pcdnH2pCache},
        {MEDIA_PLAYER_OPTION_SET_PCDN_AND_FLV_ADAPT_ENABLE, sdk.EnableAdaptOfP2pAndLowLatency, kAlways,
         &report.enableP2pAndLowLatencyAdapt},
    });
}

}  // namespace tesselplayer::module
