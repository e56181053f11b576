// The end of a session and of a play.
#include "report/TesselEngineTexts.h"
#include "report/logger/TesselLoggerState.h"

namespace tesselplayer::module {

namespace {

using base::TesselJSONObject;
using Snapshot = TesselLogBundle::Snapshot;

constexpr size_t kMostSessionSummaries = 10;  // and the play's last

// With merging on, onStop() puts the last session's figures into the play's stop event, and
// reportSessionStop() sends nothing unless the event is held for the engine's release.
bool mergesStops(const TesselLoggerState& s) {
    return s.config.getCurrentSDKParam()->EnableMergeStopEvent == 1;
}

// Stop events of such an engine wait in heldStops until it is released or counts as leaked.
// Without an engine none is held.
bool isReleaseExpected(const TesselLoggerState& s) {
    return s.mediaPlayer && s.mediaPlayer->expectsRelease();
}

// The last look at an engine that is about to be stopped.
void closeEngine(TesselLoggerState& s, int64_t now) {
    s.snapshot(Snapshot::kStop);
    if (s.play.address.isBrevan()) s.snapshot(Snapshot::kAbrStreams);
    if (s.play.address.playFormat == TesselFormat::MIRV) s.snapshot(Snapshot::kMirvStreams);
    s.log.fillFerrioInfo(s.config, s.play.ferrio.sessionId);
    // end() ignores an episode that isn't open, so the second call, when onStop() follows
    // onSessionStop(), adds no time twice.
    s.renderOutOfSync.end(s.play.withoutIdle(now));
    s.postProcessOutOfSync.end(s.play.withoutIdle(now));
}

// Sends what a session still owes and completes its figures. False when there is no session to report.
bool closeSession(TesselLoggerState& s, int64_t now) {
    if (!s.reportsSessions()) {
        TESSEL_LOGW(s.id, "onSessionStop, disable report");
        return false;
    }
    // The exchange marks the session closed in the same step: when onStop() follows
    // onSessionStop(), the second call ends here and the session isn't reported twice.
    if (!std::exchange(s.identity.isOpen, false)) return false;  // the host stops between two sessions

    auto& session = s.session;
    if (session.p2pFlvDetail.empty()) s.recordDefaultFlow(true);
    if (s.identity.hasFirstFrame) {
        if (s.play.address.playFormat != TesselFormat::VANTEL ||
            s.config.getCurrentSDKParam()->vantelConfig.EnableTavroLastPlayingStat != 0)
            s.reportPlaying(true, now);
        s.play.sessions.endTime = now;
    } else {
        s.emit(events::makeSessionWithoutFirstFrame(s.sources(now)));
    }

    const int64_t playTime = timeBetween(session.firstFrameRenderEnd, now);
    ++s.play.sessions.reportCount;
    s.play.sessions.playTime += s.play.waitedBetween(session.firstFrameRenderEnd, now);
    s.countDisplayTime(now);
    // Only the part of the stall inside this session counts here. With a stall since 4000, a
    // session start at 6000 and a stop at 9000, the span runs from 6000 to 9000, or to 7000 when
    // idleSince is 7000. The stall stays open, and closePlay() counts it from its own start.
    if (s.play.stall.isOpen && session.isStreamReceived)
        session.stalls.buffering.add(
            timeBetween(std::max(s.play.stall.start, session.start), s.waitedUntil(now)));
    session.renderFailType = s.renderFailType(session.firstFrameRenderEnd, session.firstAudioFrameEnd);

    auto& network = s.play.host.networkSwitch;
    // Either condition is enough: cellular transport with defaultReason still at -1, or a
    // cellularReason other than -1, whatever the transport is now. The log's download size must
    // still be there; onSessionStop() sets it to 0 only after this.
    if ((s.play.transportType == "cellular" && network.defaultReason == -1) || network.cellularReason != -1) {
        network.cellularTotalDownloadSize += s.log.totalDownloadSize;
        network.cellularPlayTime += playTime;
    }
    return true;
}

TesselJSONObject createSessionStopSummary(const TesselJSONObject& event) {
    TesselJSONObject summary;
    for (const std::string_view key :
         {"total_download_size", "play_size", "play_time", "http_flow_size", "p2p_flow_size",
          "p2p_mobile_flow_size", "ab_group_id", "client_timestamp"})
        summary.put(key, event, key);
    return summary.put("session_id", event, std::string_view("live_stream_session_id"));
}

void reportSessionStop(TesselLoggerState& s, int64_t now, bool isLastOfPlay) {
    TesselJSONObject event = events::makeSessionStop(s.sources(now));
    if (s.play.rtc.isRtcPlay()) {
        s.log.getTavroSessionLogInfo(s.mediaPlayer.get());
        events::putTavroSessionStop(event, s.sources(now));
    }

    auto& sessions = s.play.sessions;
    ++sessions.count;
    if (s.session.isStreamReceived) ++sessions.firstFrameCount;
    // The last session gets in beyond the limit: of twelve sessions that come through here, 1 to
    // 10 and 12 are kept and 11 is left out. The summary has to be taken before the event is moved
    // away below.
    if (s.play.reportSessionStopToStop > 0 &&
        (isLastOfPlay || sessions.summaries.size() < kMostSessionSummaries))
        sessions.summaries.push_back(createSessionStopSummary(event));

    // Holding comes before merging. With neither, the event goes out at once; with merging alone
    // it is dropped, and only the counts and the summary remain.
    if (isReleaseExpected(s))
        s.heldStops.hold(s.mediaPlayer->getInstanceId(), std::move(event), now);
    else if (!mergesStops(s))
        s.emit(std::move(event));
}

// What is still open at the stop counts up to now.
void closePlay(TesselLoggerState& s, int64_t now) {
    auto& play = s.play;
    // Without a first frame the start-up never ended, so the retries up to now become its final
    // figures.
    if (!play.hasFirstFrame) {
        play.startUp.firstFrameRetryCount = play.errors.retryCount;
        if (play.errors.retryCount > 0)
            play.startUp.firstFrameRetryDuration = play.waitedBetween(s.log.start, now);
    }
    if (play.stall.isOpen) {
        const int64_t stallMs = s.waitedUntil(now) - play.stall.start;
        play.stalls.buffering.add(stallMs);
        if (s.isPreview()) play.previewStalls.buffering.add(stallMs);
    }
    if (play.errors.isRecovering)
        play.errors.recoveries.add(play.waitedBetween(play.errors.recoverStartTime, now));
    s.updateRenderFailType();
}

void putLastEngineFigures(TesselJSONObject& event, const TesselLoggerState& s) {
    const std::string unsyncInfo = s.text(MEDIA_PLAYER_OPTION_AVUNSYNC_INFO, kNoText);
    event.put("av_unsync_info", unsyncInfo)
        .put("av_out_sync_duration_rts", averageUnsyncDuration(unsyncInfo))
        .put("socket_receive_buffer_size_on_stop", s.number(MEDIA_PLAYER_OPTION_SOCKET_RECV_BUFFER_SIZE, -1))
        .put("thread_pool_total_cnt_mi", s.number(MEDIA_PLAYER_OPTION_THREAD_TOTAL_COUNTMI, -1))
        .put("thread_pool_reuse_cnt_mi", s.number(MEDIA_PLAYER_OPTION_THREAD_REUSE_COUNTMI, -1));
    // Without a single index both counts stay out of the event, instead of reading as zero.
    if (s.play.sei.enableCheck && s.seiIndexes.hasIndex()) {
        event.put("expected_sei_count", s.seiIndexes.expected())
            .put("received_sei_count", s.seiIndexes.received());
        TESSEL_LOGD(s.id, "[sei_debug] expectedSeiCount: %ld, receivedSeiCount: %ld", s.seiIndexes.expected(),
                    s.seiIndexes.received());
    }
}

// The SEI index counts and the sync episodes stay, as they run on over the sessions of a play
// until resetBundles().
void forgetSession(TesselLoggerState& s) {
    s.session = {};
    s.flow.resetSession();
    s.transInfo = {};  // the next engine's packets don't follow on from these
}

}  // namespace

void TesselLiveLoggerV2::onSessionStop() {
    const auto s = lock();
    const int64_t now = s->now();
    closeEngine(*s, now);
    if (closeSession(*s, now)) reportSessionStop(*s, now, false);
    // Only the first session to end after the first frame is kept. The copy is made before the
    // sizes below are set to 0, so it still has them.
    if (s->play.hasFirstFrame && !s->startLog) s->startLog = s->log;
    s->play.sessions.downloadSize += std::exchange(s->log.totalDownloadSize, 0);
    s->play.sessions.playSize += std::exchange(s->log.videoPlaySize, 0);
    forgetSession(*s);
}

void TesselLiveLoggerV2::onStop(const std::string& apiName) {
    TESSEL_LOGD(mId, "apiName: %s", apiName.c_str());
    const auto s = lock();
    const int64_t now = s->now();
    if (auto& abr = s->play.abr; abr.switchCount > 0) {
        abr.previousResolution = abr.currentResolution;
        abr.previousBitrate = abr.currentBitrate;
        onAbrSession(true);
    }
    closeEngine(*s, now);

    TesselJSONObject mergedSession;
    if (closeSession(*s, now)) {
        if (mergesStops(*s))
            mergedSession = events::makeMergedSessionStop(s->sources(now));
        else
            reportSessionStop(*s, now, true);
    }
    closePlay(*s, now);
    if (s->play.uploadSessionSeries) sampleSessionSeries();

    // Built last, because closeSession() and closePlay() complete figures of the state that the
    // sources are made from. The log kept by onSessionStop() is used if there is one, else the
    // current log.
    TesselJSONObject event =
        events::makePlayStop(s->sources(now), s->startLog ? *s->startLog : s->log, apiName);
    putLastEngineFigures(event, *s);
    event.merge(mergedSession, true);
    TESSEL_LOGI(mId, "average bitrate: %ld", event.optLong("average_bitrate", 0));
    if (isReleaseExpected(*s))
        s->heldStops.hold(s->mediaPlayer->getInstanceId(), std::move(event), now);
    else
        s->emit(std::move(event));
}

void TesselLiveLoggerV2::onMediaPlayerStoped(const TesselMetricSource* player, int64_t stopEndTime) {
    lock()->heldStops.onStopped(player->getInstanceId(), stopEndTime);
}

void TesselLiveLoggerV2::onMediaPlayerRelease(const TesselMetricSource* player) {
    const auto s = lock();
    for (TesselJSONObject& event : s->heldStops.take(player->getInstanceId())) s->emit(std::move(event));
}

void TesselLiveLoggerV2::onMediaPlayerStopLeaked() {
    const auto s = lock();
    for (TesselJSONObject& event : s->heldStops.takeLeaked()) s->emit(std::move(event));
}

void TesselLiveLoggerV2::resetBundles() {
    const auto s = lock();
    s->reset();
    // The assignment through the base resets the play record alone. The engine, the observer and
    // heldStops stay, so stops held for an old engine can still go out when it is released during
    // a later play.
    static_cast<TesselLoggerPlayRecord&>(*s) = {};
    s->frameDelays.reset();
}

}  // namespace tesselplayer::module
