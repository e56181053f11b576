/*
 * Answers lookups by name with the player's present state, and passes bitrate decisions on to the
 * engine or the host. A key that isn't known gets the caller's own value back, and a feature
 * bundle comes back filled with what collectFeatures gathers. A bitrate switch ends in engine
 * options chosen by the stream's format, while the permission for it comes from the host. Figures
 * shared with the reports are read under the report's lock; a change of network status is handed
 * to the player's thread, where it may slow the catch-up.
 */
#include "api/StrategyPort.h"

#include <algorithm>
#include <cinttypes>
#include <string_view>

#include "api/PublicChoices.h"
#include "api/common/OrvaneNames.h"
#include "module/config/FeaturesBundle.h"

namespace tesselplayer::orvane {

using namespace module;

namespace {

// Services ask for these too; this player leaves them open.
// clang-format off
constexpr std::string_view kUnansweredFeatures[] = {
    "PLAY-StartupBitrateList", "PLAY-ViewportResolution", "PLAY-LatestPushClientSEI",
    "PLAY-PreviousSwitchTimestamp", "PLAY-FirstFrameDownloadSpeed", "PLAY-StartTs", "PLAY-FirstFrame",
    "PLAY-CurrentTimestamp", "PLAY-TemplateList", "PLAY-BitrateList", "PLAY-ResolutionList", "PLAY-Bitrate",
    "PLAY-HalvardName", "PLAY-StreamFeature", "PLAY-SVCEnabled", "PLAY-FPS", "PLAY-Gop", "PLAY-SampleRate",
    "PLAY-Channel", "PLAY-CDNName", "PLAY-Height", "PLAY-Width", "PLAY-StreamSuffix", "PLAY-SessionID",
    "PLAY-Protocol", "PLAY-VideoBuffer", "PLAY-AudioBuffer", "PLAY-DownloadSpeed", "PLAY-StallState",
    "PLAY-EnterMethod", "PLAY-EnterAction", "PLAY-EnterMethodSubtag", "PLAY-FLVTagBasedSpeed",
    "PLAY-AVJitterBufferLevel", "PLAY-CAECategory", "PLAY-EstimatedBandWidth",
    "PLAY-SamplesEstimatedBandWidthSD", "PLAY-AvgEstimatedBandWidth", "PLAY-AvgEstimatedBandWidthSD",
    "PLAY-FastOpenDuration",
};
// clang-format on

}  // namespace

std::string StrategyPort::getStringForKey(const std::string& key, const std::string& defaultValue) {
    return key == "FerrioSessionId" ? mPlayer.lockReport()->play.ferrio.sessionId : defaultValue;
}

int32_t StrategyPort::getIntForKey(const std::string& key, int32_t value) {
    // For this key the value is a message rather than a default: it carries the new status, and is
    // also what the caller gets back.
    if (key == "NetworkStatusChange") mPlayer.thread.run([this, value] { notifyNetworkStatusChange(value); });
    return key == "HashCode" ? mPlayer.id : value;
}

StrategyPort::Json StrategyPort::getAppInfoForKey(const std::string& which, const Json& request) {
    if (which != "bundle") return request;
    TesselStrategy::FeaturesBundle bundle;
    bundle.fromJSON(request);

    const Json features = collectFeatures();
    // Starts from the data that came with the request, so what the service already put in goes
    // back with the answers.
    Json answers = bundle.featuresData.object();
    for (const std::string& key : bundle.featuresBundleList.value()) {
        if (features.has(key)) {
            answers.put(key, features, key);
        } else if (std::ranges::find(kUnansweredFeatures, key) == std::end(kUnansweredFeatures)) {
            TESSEL_LOGW(mPlayer.id, "unknown key:%s", key.c_str());
        }
    }
    return Json(bundle.toJSON(false)).put("featuresData", answers);
}

StrategyPort::Json StrategyPort::collectFeatures() const {
    const TesselStreamInfoWrapper& stream = mPlayer.streamInfo();
    // Held until the object is built, so that the retry and stall counts are from the same moment.
    const auto report = mPlayer.lockReport();
    return Json()
        .put("PLAY-PushID", std::to_string(stream.getPushId(mPlayer.level())))
        .put("PLAY-LineName", stream.getLine(mPlayer.level()))
        .put("PLAY-StreamName", stream.getStreamName())
        .put("PLAY-MediaFormat", mPlayer.formatName())
        .put("PLAY-HalvardAppID", stream.getAppId())
        .put("PLAY-VideoRendering", report->player.radioMode)
        .put("PLAY-RetryTotalCount", report->play.errors.retryCount)
        .put("PLAY-StallTotalCount", report->play.stalls.buffering.count)
        .put("PLAY-IsPreview", mPlayer.properties().getInt("SarnexKeySetPreviewStatus", 0));
}

void StrategyPort::notifyMultiPathChange(const std::string& key) {
    constexpr int32_t kMultiPathNeedsAccess = -6;
    // Other keys are dropped. The host hears of this one through its retry callback, told apart by
    // the code -6.
    if (key == "MultiPathNeedAccess")
        mPlayer.observer->onRetryExhausted(mPlayer.owner, kMultiPathNeedsAccess, "multi_path_need_access");
}

// Status 1 slows the catch-up to normal speed, and 0 and 2 undo that. Above 2 nothing happens, and
// a negative status can reach the network type but not the speed.
void StrategyPort::notifyNetworkStatusChange(int32_t status) {
    enum NetworkStatus : int32_t { kUnknown, kPoor, kGood };
    if (status > kGood) return;
    TESSEL_LOGD(mPlayer.id, "networkStatus: %d", status);
    const auto settings = mPlayer.settings();
    const bool changesSpeed = settings->EnableChangeSpeedByNetworkStatus == 1;
    if (changesSpeed || settings->netTypeStrategy.isValid()) TesselConfig::setNetworkType(status);
    if (!changesSpeed) return;

    // Keeps the report in step with the engine, since the speed to save is read back from the
    // report.
    const auto setSpeed = [&](float speed) {
        mPlayer.mediaPlayer->setFloatOption(MEDIA_PLAYER_OPTION_CATCHUP_SPEED, speed);
        mPlayer.lockReport()->play.hurry.catchSpeed = speed;
    };
    auto& savedSpeed = mPlayer.play.savedCatchupSpeed;
    if (status == kPoor) {
        // Saved only once: with 1.25 in use, a first poor status saves 1.25 and sets 1.0. A second
        // must not save that 1.0, or a better network would bring back the wrong speed.
        if (!savedSpeed) savedSpeed = mPlayer.lockReport()->play.hurry.catchSpeed;
        setSpeed(1.0f);
    } else if (status >= kUnknown && savedSpeed) {
        setSpeed(*savedSpeed);
        savedSpeed.reset();
    }
}

bool StrategyPort::handleSmoothSwitchPerforming(int64_t id, int32_t targetBitrate,
                                                const std::string& reqParams,
                                                const std::string& functionCall) {
    TESSEL_LOGI(mPlayer.id,
                "will perform switch, streamFormat: %s, id: %" PRId64
                ", targetBitrate: %d, reqParams: %s, functionCall: %s",
                mPlayer.formatName(), id, targetBitrate, reqParams.c_str(), functionCall.c_str());
    TesselMediaPlayer& engine = *mPlayer.mediaPlayer;
    if (mPlayer.format() == TesselFormat::VANTEL)
        return engine.setStringOption(MEDIA_PLAYER_OPTION_TAVRO_ABR_FUNCTION_CALL, functionCall);
    // Other formats get no engine option here and answer true; a play without a format answers
    // false.
    if (mPlayer.format() != TesselFormat::BREVAN) return mPlayer.format() != TesselFormat::NONE;

    constexpr int kIdBits = 32;
    // The bitrate fills the upper 32 bits and the id the lower, so the id must be neither negative
    // nor wider than 32 bits: bitrate 1000 with id 7 gives 4294967296007.
    engine.setLongOption(MEDIA_PLAYER_OPTION_BREVAN_TARGET_BITRATE_WITH_32_BITS_SUFFIX,
                         int64_t{targetBitrate} << kIdBits | id);
    engine.setIntOption(MEDIA_PLAYER_OPTION_ABR_EXPECT_BITRATE, targetBitrate);
    return engine.setStringOption(MEDIA_PLAYER_OPTION_BREVAN_REQUEST_PARAMS, reqParams);
}

OrvaneABRPermissionResult StrategyPort::requestABRSwitchPermission(TesselResolution current,
                                                                   TesselResolution suggested,
                                                                   const Json& switchInfo) {
    // The host decides before this returns. The JSON text it is handed lives only until the
    // callback ends, so a host that wants to keep it must copy it.
    const OrvaneABRPermissionResult result = mPlayer.observer->onRequestABRSwitchPermission(
        mPlayer.owner, toPublic(current), toPublic(suggested), switchInfo.toString(4).c_str());
    TESSEL_LOGD(mPlayer.id, "currentResolution: %s, suggestedResolution: %s, switchInfo: %s, result: %s",
                resolutionToString(current), resolutionToString(suggested), switchInfo.toString().c_str(),
                abrPermissionResultName(result));
    return result;
}

void StrategyPort::onPermissionRequestRejected(int32_t requestResult, const Json& decisionInfo) {
    // A refusal changes nothing in the play; it is only logged and reported.
    TESSEL_LOGD(mPlayer.id, "onPermissionRequestRejected, requestResult: %d, decisionInfo: %s", requestResult,
                decisionInfo.toString(4).c_str());
    mPlayer.logger().onBrevanSwitch(decisionInfo,
                                    mPlayer.settings()->ReplaceABRSwitchReportingWithBrevanSwitch != 0);
}

}  // namespace tesselplayer::orvane
