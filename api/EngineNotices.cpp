#include "api/EngineNotices.h"

#include <cinttypes>
#include <utility>

#include "module/net/TesselFerrio.h"
#include "module/quality/TesselSeiText.h"
#include "player/TesselVideoRender.h"
#include "runtime/engine/numbers/Notice.h"

namespace tesselplayer::orvane {

using namespace module;
using base::TesselJSONObject;
using base::TesselTime;
namespace notice = com::zq::qxm::notice;

namespace {

// How a notice reads in the log, and what its value is called there, if it has one.
constexpr struct {
    int32_t what;
    const char* name;
    const char* valueName = nullptr;
} kLoggedNotices[] = {
    {notice::kVideoRenderStart, "IsVideoRenderStart"},
    {notice::kStreamParameterChanged, "IsStreamParameterChange", "stream type"},
    {notice::kVideoBitrateChanged, "IsVideoStreamBitrateChanged", "bitrate:"},
    {notice::kAudioRenderStall, "IsAudioRenderStall", "stallTimeMs:"},
    {notice::kVideoRenderStall, "IsVideoRenderStall", "stallTimeMs:"},
    {notice::kAudioRenderStart, "IsAudioRenderStart"},
    {notice::kSilenceDetected, "IsSilenceDetected"},
    {notice::kDemuxerVideoStall, "IsVideoDemuxStall", "stallTimeMs:"},
    {notice::kDemuxerAudioStall, "IsAudioDemuxStall", "stallTimeMs:"},
    {notice::kDecoderVideoStall, "IsVideoDecodeStall", "stallTimeMs:"},
    {notice::kDecoderAudioStall, "IsAudioDecodeStall", "stallTimeMs:"},
    {notice::kAudioPtsBack, "IsAudioPtsBack", "ptsBackTimeMs:"},
    {notice::kRtcVideoDecodeStall, "IsRtcVideoDecodeStall", "stallTimeMs:"},
    {notice::kRtcAudioDecodeStall, "IsRtcAudioDecodeStall", "stallTimeMs:"},
    {notice::kAVOutSyncStart, "IsAVOutSyncStart", "pts:"},
    {notice::kAVOutSyncEnd, "IsAVOutSyncEnd"},
    {notice::kPlayerOpened, "IsPlayerOpened"},
    {notice::kLiveVideoRenderStart, "IsLiveVideoRenderStart"},
    {notice::kMetaDataLoaded, "IsMetaDataLoaded"},
    {notice::kPlayerReadyToPlay, "IsPlayerReadyToPlay"},
    {notice::kPlayerStopped, "IsPlayerStopped"},
    {notice::kVideoRenderDeviceChanged, "IsVideoRenderDeviceChanged", "extra:"},
    {notice::kPlayerStarted, "IsPlayerStarted"},
    {notice::kOutOfSyncAtOutlet, "IsRenderSyncOutStart"},
    {notice::kInSyncAtOutlet, "IsRenderSyncOutEnd"},
    {notice::kFormaterAVDiffChanged, "IsFormaterAVDiffChange", "diff:"},
    {notice::kOutOfSyncAtGraph, "IsPostProcessSyncOutStart"},
    {notice::kInSyncAtGraph, "IsPostProcessSyncOutEnd"},
};

void logNotice(int32_t logId, const TesselMediaPlayer& player, int32_t what, int64_t value) {
    const void* playerId = base::logId(player.getInstanceId());
    constexpr double kSpeedUnit = 1000;
    if (what == notice::kSpeedChanged)
        TESSEL_LOGD(logId, "player: %p, IsSpeedChange, speed: %f", playerId,
                    static_cast<double>(value) / kSpeedUnit);
    if (what == notice::kAudioDecodeErrors)
        TESSEL_LOGI(logId, "player: %p, IsAudioDecodeErrorConsumed, error count: %" PRId64, playerId, value);
    for (const auto& row : kLoggedNotices) {
        if (row.what != what) continue;
        if (row.valueName) {
            TESSEL_LOGD(logId, "player: %p, %s, %s %" PRId64, playerId, row.name, row.valueName, value);
        } else {
            TESSEL_LOGD(logId, "player: %p, %s", playerId, row.name);
        }
    }
}

// Whether the value says for how long something was missing.
bool isGap(int32_t what) {
    return what == notice::kAudioRenderStall || what == notice::kVideoRenderStall ||
           (what >= notice::kDemuxerVideoStall && what <= notice::kDecoderAudioStall) ||
           (what >= notice::kDownloadStallMetric && what <= notice::kVideoRenderStallMetric);
}

}  // namespace

void EngineNotices::onPrepared(MediaPlayer* player) {
    TESSEL_LOGD(mPlayer.id, "onPrepared player: %p", base::logId(player->getInstanceId()));
    if (!isCurrent(player) || mPlayer.session.failed) return;
    mPlayer.logger().onPrepared();
    mPlayer.setStatus(OrvaneStatusPrepared);
    mLoudness.onPrepared();
}

void EngineNotices::onCompleted(MediaPlayer* player) {
    if (isCurrent(player)) mRecovery.onCompleted();
}

void EngineNotices::onError(MediaPlayer* player, int64_t code, int64_t detail) {
    if (!isCurrent(player)) return;
    mFirstFrame.describeServer();  // there may have been no first frame
    mRecovery.onError(code, detail);
}

void EngineNotices::onMediaPlayerRelease(MediaPlayer* player) {
    TESSEL_LOGD(mPlayer.id, "in, player:%p", base::logId(player->getInstanceId()));
    mPlayer.logger().onMediaPlayerRelease(player);
}

void EngineNotices::onAudioInterrupted(MediaPlayer* player, int32_t type, int32_t action) {
    constexpr std::pair kServiceReset{3, 0};
    constexpr std::pair kDeviceGone{11, 1};
    TESSEL_LOGD(mPlayer.id, "player: %p, type: %d, action: %d", base::logId(player->getInstanceId()), type,
                action);
    if (!isCurrent(player)) return;
    mPlayer.observer->onAudioInterrupted(mPlayer.owner, type, action);

    const std::pair event{type, action};
    if (event == kServiceReset) {
        mControl.reopen("onAudioInterrupted", kReasonAudioServiceReset);
    } else if (event == kDeviceGone) {
        const int32_t playOn = mPlayer.settings()->PlayIfOldAudioUnavailable;
        TESSEL_LOGD(mPlayer.id, "old device unavailable, PlayIfOldAudioUnavailable: %d", playOn);
        if (playOn == 1) mControl.reopen("onAudioInterrupted", kReasonAudioDeviceGone);
    }
}

void EngineNotices::onVideoSizeChanged(MediaPlayer* player, int32_t width, int32_t height) {
    if (!isCurrent(player)) return;
    mPlayer.facts.answers.videoWidth = width;
    mPlayer.facts.answers.videoHeight = height;
    mPlayer.videoRender().onVideoSizeChanged(width, height);
    mPlayer.logger().onVideoSizeChanged(width, height);
    reportVideoSize();
}

void EngineNotices::reportVideoSize() {
    const CropAreas::Size whole{mPlayer.facts.answers.videoWidth, mPlayer.facts.answers.videoHeight};
    const CropAreas::Size cropped = mPlayer.cropAreas.crop(whole);
    TESSEL_LOGD(mPlayer.id,
                "player: %p, width: %d, height: %d, crop width %d, crop height %d, "
                "enableBefFilterComposerCrop: %d",
                mPlayer.mediaPlayerId(), whole.width, whole.height, cropped.width, cropped.height,
                mPlayer.cropAreas.hasComposerArea());
    mPlayer.observer->onVideoSizeChanged(mPlayer.owner, cropped.width, cropped.height);
}

void EngineNotices::onInfo(MediaPlayer* player, int32_t what, int64_t value) {
    logNotice(mPlayer.id, *player, what, value);
    if (what == notice::kPlayerStopped)
        return mPlayer.logger().onMediaPlayerStoped(player, TesselTime::currentTimeMs());
    if (!isCurrent(player)) return;
    if (isGap(what)) value = mPlayer.logger().withoutGivenUp(value);
    feedReports(what, value);
    // A late first frame or stall end of a failed engine would cancel the retry that is due.
    if (!mPlayer.session.failed) steerPlay(what, value);
}

void EngineNotices::steerPlay(int32_t what, int64_t value) {
    constexpr int64_t kHardwareRenderDevice = 4;
    switch (what) {
        case notice::kVideoRenderStart:
            return mFirstFrame.onVideoRenderStart();
        case notice::kAudioRenderStart:
            return mFirstFrame.onAudioRenderStart();
        case notice::kBufferingStart:
            return mStalls.onBufferingStart(value);
        case notice::kBufferingEnd:
            return mStalls.onBufferingEnd(value);
        case notice::kAudioRenderStall:
            return mPlayer.observer->onAudioRenderStall(mPlayer.owner, value);
        case notice::kVideoRenderStall:
            mPlayer.observer->onVideoRenderStall(mPlayer.owner, value);
            return mStalls.recordVideoRenderStall(value);
        case notice::kVideoRenderDeviceChanged:
            if (value != kHardwareRenderDevice) mPlayer.noteHardwareDecodeError();
            return;
    }
}

void EngineNotices::feedReports(int32_t what, int64_t value) {
    TesselLiveLoggerService& logger = mPlayer.logger();
    const auto settings = mPlayer.settings();
    switch (what) {
        case notice::kSpeedChanged:
            return logger.onSpeedSwitch(value);
        case notice::kAudioRenderStall:
            return logger.onRenderStall(value, settings->AudioRenderStallThreshold, false, true);
        case notice::kVideoRenderStall:
            return logger.onRenderStall(value, settings->VideoRenderStallThreshold, true, true);
        case notice::kDemuxerVideoStall:
        case notice::kDemuxerAudioStall:
            return logger.onDemuxerStall(value, settings->DemuxerStallThreshold,
                                         what == notice::kDemuxerVideoStall);
        case notice::kDecoderVideoStall:
        case notice::kDecoderAudioStall:
            return logger.onDecoderStall(value, settings->DecoderStallThreshold,
                                         what == notice::kDecoderVideoStall);
        case notice::kRtcVideoDecodeStall:
        case notice::kRtcAudioDecodeStall:
            return logger.onRtcDecoderStall(value, what == notice::kRtcVideoDecodeStall);
        case notice::kAudioPtsBack:
            return logger.onPtsBack(value, false);
        case notice::kAudioDecodeErrors:
            return logger.onPlayError(TesselErrorRecord::kAudioDecodeErrorConsumed, std::to_string(value));
        case notice::kOutOfSyncAtOutlet:
            return logger.onRenderAVSyncOutStart();
        case notice::kInSyncAtOutlet:
            return logger.onRenderAVSyncOutEnd();
        case notice::kOutOfSyncAtGraph:
            return logger.onPostProcessAVOutStart();
        case notice::kInSyncAtGraph:
            return logger.onPostProcessAVOutEnd();
        case notice::kFormaterAVDiffChanged:
            return logger.onFormaterAVDiff(static_cast<int32_t>(value));
        case notice::kAVOutSyncStart:
            mPlayer.lockReport()->play.avOutSync.startTime = TesselTime::currentTimeMs();
            mPlayer.lockReport()->play.avOutSync.startPts = static_cast<uint32_t>(value);
            return;
        case notice::kAVOutSyncEnd:
            return onOutOfSyncEnd(static_cast<uint32_t>(value));
        case notice::kSilenceDetected:
            ++mPlayer.lockReport()->interval.silenceDetectedCount;
            return;
        case notice::kLiveVideoRenderStart:
            if (!std::exchange(mPlayer.session.liveVideoRenderStartReported, true)) logger.onFirstFrameLive();
            return;
    }
    if (what >= notice::kDownloadStallMetric && what <= notice::kVideoRenderStallMetric)
        logger.onStallMetricsNotify(what, static_cast<int32_t>(value));
}

void EngineNotices::onOutOfSyncEnd(int64_t pts) {
    const auto report = mPlayer.lockReport();
    auto& periods = report->play.avOutSync;
    const int64_t startPts = std::exchange(periods.startPts, 0);
    if (startPts <= 0 || pts - startPts <= mPlayer.settings()->NoSyncReportMinDuration) return;

    const int64_t nowMs = TesselTime::currentTimeMs();
    ++periods.count;
    periods.duration += report->play.waitedBetween(periods.startTime, nowMs);

    TesselJSONObject period;
    period.put("start_time", periods.startTime)
        .put("end_time", nowMs)
        .put("start_pts", startPts)
        .put("end_pts", pts);
    period.put("info", mPlayer.mediaPlayer->getStringOption(MEDIA_PLAYER_OPTION_AVPTS_DIFF_LIST, ""));
    const std::string text = period.toString(4);
    if (periods.info.size() + text.size() < periods.kInfoLimit) periods.info += text;
}

void EngineNotices::onExternInfo(MediaPlayer* player, int32_t what, int64_t value, const std::string& info) {
    if (!isCurrent(player)) return;
    TesselLiveLoggerService& logger = mPlayer.logger();
    switch (what) {
        case notice::kSei:
            return onSei(info, value);
        case notice::kStreamInfo:
            if (mPlayer.settings()->mEnableReduceReport == 1 && !mPlayer.play.showedFirstFrame)
                return logger.onRecvedSPSPPSTime(info);
            return logger.onRecvedSPSPPS(info);
        case notice::kRtsPlayStop:
            return logger.onRtsPlayStop(info);
        case notice::kRtcEvent:
            return logger.onRecvRtcEventNotify(info);
        case notice::kFramesSkipped:
            return logger.onSkipDataInfo(info);
        case notice::kAudioMetric:
            return logger.updateAudioMetricInfo(info, static_cast<int32_t>(value));
        case notice::kAbrSwitchReport:
        case notice::kExternEvent:
            TESSEL_LOGD(
                mPlayer.id, "player: %p, %s, info: %s", mPlayer.mediaPlayerId(),
                what == notice::kAbrSwitchReport ? "IsBrevanSwitchPerformed" : "IsTavroAbrEventNotify",
                info.c_str());
            return;
    }
}

void EngineNotices::onSei(const std::string& message, int64_t type) {
    constexpr int64_t kForReportsOnly = 101;
    const std::string text = seiJson(message);
    const TesselJSONObject sei(text);
    if (sei.empty()) return;

    const bool namesPublisher = sei.has("source") || sei.optJSONObject("app_data").has("vendor");
    if (namesPublisher && sei.optJSONObject("push_qos").has("push_retry_stall"))
        mPlayer.ferrio().onPushRetryStall();
    mPlayer.logger().onUpdateSeiInfo(sei);
    if (type == kForReportsOnly) return;

    if (mPlayer.config->getConfiguration().enableSei ||
        mPlayer.properties().getInt("SarnexKeySetEnableSeiUpload", 0) == 1)
        mPlayer.observer->onReceiveSeiMessage(mPlayer.owner, text.c_str());
    mLoudness.onSei(sei);
}

}  // namespace tesselplayer::orvane
