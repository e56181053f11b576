// The options of the real-time format.
#include "core/base/TesselLogLine.h"
#include "module/config/TesselVexaHooks.h"
#include "module/process/TesselOptions.h"
#include "module/process/TesselTavroProfile.h"

namespace tesselplayer::module {

using enum TesselOptionWriter::When;

namespace {

// Fixed for real-time play and not taken from the stream data, unlike the jitter buffer bounds and
// the fallback threshold below.
constexpr int32_t kMaxReconnects = 3;
constexpr int32_t kReconnectEveryMs = 1000;
constexpr int32_t kReportStatsEveryMs = 3000;
// Goes out as the play option's value when EnableRtsPlayV3 is 1; otherwise EnableRtsSDK itself
// does.
constexpr int32_t kThirdGenerationPlayer = 3;

// The line's settings with what the network's quality makes of them, published for the player to read.
std::shared_ptr<const StreamDataResolutionLevelSDKParam> adaptToNetwork(const TesselOptionWriter& writer) {
    // The reference lets the probe result and the adapted settings land in the player's own
    // config.
    TesselConfig& config = writer.config;
    const base::TesselJSONArray probes =
        base::TesselVexaHooks::getPreferredIps(config.getURLInfo().getHost());
    // An empty answer leaves the stored probe result as it is, and the adaptation below then works
    // with that one.
    if (!probes.empty()) config.setProbeResult(probes);
    TESSEL_LOGD(writer.id, "udp probe info: %s", probes.toString().c_str());

    // The adaptation changes this new object, so writer.sdk keeps the unadapted values.
    const auto params = std::make_shared<StreamDataResolutionLevelSDKParam>(writer.sdk);
    // configRealTime still holds the report when this line asks for it again, so lockReport has to
    // allow a second take by the same thread.
    const std::string networkInfo = writer.lockReport()->play.nqeInfo;
    configTavroLowLatency(*params, networkInfo, config.getProbeResult(), writer.id);
    // Published after the adaptation, so that whoever asks the config for the current settings
    // finds the finished ones.
    config.getStreamInfo().setSDKParam(config.getResolution(), config.getLevel(), params);
    return params;
}

}  // namespace

// The format alone isn't enough: without a valid VantelConfig the play gets the options of the
// other formats. The choice of the hardware decoder asks this too.
bool isRealTimePlay(const TesselOptionWriter& writer) {
    return writer.config.getFormat() == TesselFormat::VANTEL && writer.sdk.vantelConfig.isValid();
}

void configRealTime(const TesselOptionWriter& writer) {
    const auto lockedReport = writer.lockReport();
    auto& report = lockedReport->play.rtc;
    // The play option is written as 0 here too, and the audio calibration follows the stream data;
    // a real-time play sets both calibration options to 0 instead.
    if (!isRealTimePlay(writer)) {
        return writer.write({
            {MEDIA_PLAYER_OPTION_ENABLE_RTC_PLAY, 0, kAlways, &report.playMode},
            {MEDIA_PLAYER_OPTION_CALIBRATION_AUDIO_PTS, writer.sdk.EnableAudioCaliPts},
            {MEDIA_PLAYER_OPTION_CALIBRATION_AUDIO_TYPE, writer.sdk.AudioCaliPtsType},
        });
    }

    TESSEL_LOGD(writer.id, "VantelConfig: %s", writer.sdk.vantelConfig.object().toString(4).c_str());
    TESSEL_LOGD(writer.id, "enable vantel");
    // Below this line the settings must come from params, since writer.sdk lacks what the network
    // changed.
    const auto params = adaptToNetwork(writer);
    const TesselVantelConfig& vantel = params->vantelConfig;
    report.playMode = vantel.EnableRtsSDK;
    report.maxRetryCount = vantel.MaxRetryCount;
    report.retryInterval = vantel.RetryInterval;
    writer.config.getLoggerService().setPreviewReportInterval(vantel.PlayingLogInterval);

    // With EnableRtsPlayV3 at 1 the play option becomes 3, whatever EnableRtsSDK says; with
    // EnableRtsPlayV3 at 0 and EnableRtsSDK at 5 it becomes 5.
    writer.write({
        {MEDIA_PLAYER_OPTION_ENABLE_RTC_PLAY,
         fromStream(vantel.EnableRtsPlayV3 == 1 ? kThirdGenerationPlayer : vantel.EnableRtsSDK.value()),
         kIfNotZero},
        {MEDIA_PLAYER_OPTION_NEW_ORVANE, 1},
        {MEDIA_PLAYER_OPTION_RTC_VENDOR_TYPE, 1},
        {MEDIA_PLAYER_OPTION_RTC_STATS_REPORT_ENABLE, 1},
        {MEDIA_PLAYER_OPTION_RTC_STATS_REPORT_INTERVAL, kReportStatsEveryMs},
        {MEDIA_PLAYER_OPTION_RTC_MAX_RECONNECT_COUNT, kMaxReconnects},
        {MEDIA_PLAYER_OPTION_RTC_RECONNECT_INTERVAL, kReconnectEveryMs},
        {MEDIA_PLAYER_OPTION_CALIBRATION_AUDIO_PTS, 0},
        {MEDIA_PLAYER_OPTION_CALIBRATION_AUDIO_TYPE, 0},
        {MEDIA_PLAYER_OPTION_RTC_FALLBACK_THRESHLOD, vantel.FallbackThreshold, kAlways,
         &report.fallbackThreshold},
        {MEDIA_PLAYER_OPTION_RTC_ENABLE_DTLS, vantel.EnableDtls},
        {MEDIA_PLAYER_OPTION_RTC_MIN_JITTER_BUFFER, vantel.MinJitterBuffer},
        {MEDIA_PLAYER_OPTION_RTC_MAX_JITTER_BUFFER_DELAY, vantel.MaxJitterBuffer},
        {MEDIA_PLAYER_OPTION_EGL_NEED_WORKAROUND, vantel.EnableEglWorkAround},
        {MEDIA_PLAYER_OPTION_QUERY_WINSIZE, vantel.EnableQueryWinSize},
        {MEDIA_PLAYER_OPTION_RTC_ENABLE_PLUGIN_LOAD, vantel.EnableRtsPluginLoad},
        {MEDIA_PLAYER_OPTION_RTC_PROFILE_CONFIG, fromStream(vantel.rtcProfileParameter.object().toString(4))},
    });
    if (vantel.engineParams.empty()) return;
    // The engine's parameters go in as a text within the JSON, not as a nested object, so a reader
    // has to parse twice.
    const auto engine =
        base::TesselJSONObject().put("s_realx_params", vantel.engineParams.object().toString());
    writer.write(MEDIA_PLAYER_OPTION_RTC_PARAMS_JSON, fromStream(engine.toString(4)));
}

}  // namespace tesselplayer::module
