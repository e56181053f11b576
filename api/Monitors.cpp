#include "api/Monitors.h"

#include <cstdlib>
#include <utility>

#include "api/PublicChoices.h"
#include "api/common/ValueText.h"
#include "module/net/TesselFerrio.h"
#include "report/Tallyx.h"

namespace tesselplayer::orvane {

using namespace module;
using base::TesselTime;

namespace {

constexpr int64_t kTallyxFlushIntervalMs = 5000;
constexpr int64_t kStatusIntervalMs = 10000;
constexpr int64_t kMuteCheckIntervalMs = 1000;

void readEngine(const TesselMediaPlayer& engine, OrvaneStatistics& out) {
    constexpr int64_t kBytesPerKilobit = 125;
    const std::string decoder =
        codecImplToString(engine.getIntOption(MEDIA_PLAYER_OPTION_GET_VIDEO_CODEC_NAME, -1));
    storeText(out.videoCodec,
              videoCodecTypeToString(engine.getIntOption(MEDIA_PLAYER_OPTION_VIDEO_CODEC_ID, -1)).c_str());
    out.isHardwareDecode = decoder.find("hardware_codec") != decoder.npos;
    out.width = engine.getVideoWidth();
    out.height = engine.getVideoHeight();
    out.fps = engine.getFloatOption(MEDIA_PLAYER_OPTION_GET_VIDEO_OUTPUT_FPS, 0);
    out.bitrate = engine.getLongOption(MEDIA_PLAYER_OPTION_DOWNLOAD_SPEED, 0) / kBytesPerKilobit;
    out.videoBufferMs = engine.getLongOption(MEDIA_PLAYER_OPTION_VIDEO_BUFFER_LENGTH, 0);
    out.audioBufferMs = engine.getLongOption(MEDIA_PLAYER_OPTION_AUDIO_BUFFER_LENGTH, 0);
    out.videoRequestCDNCached = engine.getIntOption(MEDIA_PLAYER_OPTION_VIDEO_HIT_CDN_CACHE, -1);
}

void readReports(const TesselLoggerPropertyBundle::Play& play, const TesselLogBundle& log,
                 OrvaneStatistics& out) {
    storeText(out.pushClientSdkVersion, play.pushClient.sdkVersion.c_str());
    storeText(out.pushClientPlatform, play.pushClient.platform.c_str());
    storeText(out.pushClientModel, play.pushClient.model.c_str());
    storeText(out.pushClientOsVersion, play.pushClient.osVersion.c_str());
    storeText(out.pushClientPushProtocol, play.pushClient.pushProtocol.c_str());
    storeText(out.pushClientQid, play.pushClient.qid.c_str());
    storeText(out.codecName, play.video.codecName.c_str());
    storeText(out.dnsResolver, play.dns.evaluatorSymbol.c_str());
    out.pushClientIsHardwareEncode = play.pushClient.isHardwareEncode;
    out.pushClientBitrate = log.pushClientBitrate;
    out.pushClientFps = log.pushClientFps;
    out.firstFrameTimeMs = play.waitedBetween(log.start, play.firstFrameTimestamp);
    out.firstLiveFrameTimeMs = play.waitedBetween(log.start, log.firstLiveVideoFrameRenderEnd);
    out.downloadSpeed = log.downloadSpeed;
    out.errorCode = play.errors.code;
    out.hitNodeOptimizer = play.dns.hitNodeOptimize;
    out.enableFastFirstFrame = play.buffering.enableFastOpen;
    out.tavroFallback = play.rtc.playFallback;
    out.tavroFallbackType = play.rtc.fallbackType;
    out.ferrioPlay = play.ferrio.play;
    out.useDrmLive = play.usedDrm;
}

OrvaneStatistics collectStatistics(const PlayerContext& player) {
    OrvaneStatistics out;
    storeText(out.url, player.urlInfo().getOriginUrl().c_str());
    storeText(out.cdnIp, player.urlInfo().getIp().c_str());
    storeText(out.domain, player.urlInfo().getHost().c_str());
    out.format = toPublic(player.format());
    out.protocol = toPublic(player.config->getProtocol());
    out.resolution = toPublic(player.resolution());
    out.delayMs = player.logger().getSeiDelay();
    out.stallTimeMs = player.logger().getTotalStallTime();
    readEngine(*player.mediaPlayer, out);
    readReports(player.lockReport()->play, *player.logger().getLogBundle(), out);
    return out;
}

}  // namespace

Monitors::Monitors(PlayerContext& player) : mPlayer(player) {
    PlayerThread& thread = mPlayer.thread;
    thread.define(Task::kAudioMetric, [this] { doAudioMetric(); });
    thread.define(Task::kDetectSilenceVoice, [this] { doDetectSilenceVoice(); });
    thread.define(Task::kMuteIssueMonitoring, [this] { doMuteIssueMonitoring(); });
    thread.define(Task::kStatusChanged, [this] { tellProxyOfStatus(); });
    thread.define(Task::kStatistics, [this] {
        scheduleStatistics();
        const OrvaneStatistics statistics = collectStatistics(mPlayer);
        mPlayer.observer->onStatistics(mPlayer.owner, statistics);
    });
    thread.define(Task::kTallyxFlush, [&thread] {
        Tallyx_Flush();
        thread.schedule(Task::kTallyxFlush, kTallyxFlushIntervalMs);
    });
}

void Monitors::startPeriodicTasks() {
    scheduleStatistics();
    const auto settings = mPlayer.settings();
    if (const auto& metric = settings->audioMetric; metric.Enable == 1 && metric.DelayTime > 0)
        mPlayer.thread.schedule(Task::kAudioMetric, metric.DelayTime);
    if (const auto& silence = settings->logSilentVoice;
        silence.Enable == 1 && settings->StreamVoiceDBEnable == 1 && silence.CheckInterval > 0 &&
        silence.SilenceVoiceThreshold != 0) {  // levels are below 0 dB
        mPlayer.thread.schedule(Task::kDetectSilenceVoice, silence.CheckInterval);
    }
}

void Monitors::scheduleStatistics() {
    const OrvaneConfiguration& configuration = mPlayer.config->getConfiguration();
    if (configuration.enableStatisticsCallback && configuration.statisticsCallbackInterval > 0)
        mPlayer.thread.schedule(Task::kStatistics, configuration.statisticsCallbackInterval * kMsPerSecond);
}

void Monitors::doAudioMetric() {
    mPlayer.mediaPlayer->setIntOption(MEDIA_PLAYER_OPTION_OPEN_AUDIO_METRIC, 1);
    if (const int32_t intervalMs = mPlayer.settings()->audioMetric.Interval; intervalMs > 0)
        mPlayer.thread.schedule(Task::kAudioMetric, intervalMs);
}

void Monitors::doDetectSilenceVoice() {
    const auto settings = mPlayer.settings();
    if (const int32_t intervalMs = settings->logSilentVoice.CheckInterval; intervalMs > 0)
        mPlayer.thread.schedule(Task::kDetectSilenceVoice, intervalMs);

    const int32_t db = mPlayer.mediaPlayer->getIntOption(MEDIA_PLAYER_OPTION_STREAM_VOICE_DB_VALUE, 0);
    if (db == 0) return;  // not measured
    if (db > settings->logSilentVoice.SilenceVoiceThreshold) return endSilence();

    SessionState::Silence& silence = mPlayer.session.silence;
    if (silence.checks++ == 0) mPlayer.logger().onSilenceStart();
    silence.sumDb += db;
}

void Monitors::endSilence() {
    const SessionState::Silence silence = std::exchange(mPlayer.session.silence, {});
    if (silence.checks > 0)
        mPlayer.logger().onSilenceEnd(static_cast<int32_t>(silence.sumDb / silence.checks));
}

void Monitors::startMuteIssueMonitoring(int32_t checks) {
    mMute.isOpen = true;
    mMute.length = checks;
    mPlayer.thread.schedule(Task::kMuteIssueMonitoring, 0);
}

void Monitors::stopMuteIssueMonitoring() {
    mMute = {};
    mPlayer.thread.cancel(Task::kMuteIssueMonitoring);
}

void Monitors::onStopped(bool callByUser) {
    if (callByUser) mMute = {};
    if (mMute.isOpen)
        mPlayer.thread.schedule(Task::kMuteIssueMonitoring, mNextMuteCheckMs - TesselTime::nowMs());
}

void Monitors::doMuteIssueMonitoring() {
    mNextMuteCheckMs = TesselTime::nowMs() + kMuteCheckIntervalMs;
    mPlayer.thread.schedule(Task::kMuteIssueMonitoring, kMuteCheckIntervalMs);

    const TesselMediaPlayer& engine = *mPlayer.mediaPlayer;
    mMute.wasAlwaysMuted &= engine.getFloatOption(MEDIA_PLAYER_OPTION_GET_VIDEO_OUTPUT_FPS, 0) > 0 &&
                            engine.getIntOption(MEDIA_PLAYER_OPTION_GLOBAL_MUTE_STATE, 0) == 1;
    if (++mMute.checks < mMute.length || mMute.length < 0) return;
    if (std::exchange(mMute, {.isOpen = true, .length = mMute.length}).wasAlwaysMuted)
        std::free(mPlayer.observer->onMuteIssueDetected(mPlayer.owner));
}

void Monitors::tellProxyOfStatus() {
    const OrvaneStatus status = mPlayer.facts.status;
    base::TesselJSONObject info;
    info.put("id", mPlayer.id).put("play_format", mPlayer.formatName()).put("state", status);
    mPlayer.ferrio().updatePlayerInfo(info.toString());
    if (status != OrvaneStatusStopped) mPlayer.thread.schedule(Task::kStatusChanged, kStatusIntervalMs);
}

}  // namespace tesselplayer::orvane
