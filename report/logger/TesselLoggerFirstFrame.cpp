// The first frames of a play and of its sessions.
#include <algorithm>

#include "report/logger/TesselLoggerState.h"

namespace tesselplayer::module {

namespace {

using Snapshot = TesselLogBundle::Snapshot;

void takeFirstFrame(TesselLoggerState& s, int64_t time) {
    s.log.firstFrameRenderEnd = time;
    s.snapshot(Snapshot::kFirstFrame);

    // A frame that was decoded ahead has waited for the viewer.
    const int64_t enteredMs = s.play.host.preplayEnterRoomTimestamp;
    const int64_t waitMs = timeBetween(s.log.firstVideoFrameDecodeEnd, enteredMs);
    if (waitMs <= 0) return;
    s.play.startUp.firstFramePreplayWaitCost = waitMs;
    TESSEL_LOGI(s.id, "preplay enter room at: %ld, wait cost: %ld", enteredMs, waitMs);
}

// The stream's timestamps may begin anywhere, so the playing report counts from the position of this frame.
// The engine's position is 0 until its clock runs; the first packets say where it will begin.
void takeSessionFirstFrame(TesselLoggerState& s, int64_t time) {
    if (!s.session.isStreamReceived) s.markStreamReceived(time);
    takeFirstFrame(s, s.session.firstFrameRenderEnd);
    s.session.reported.playSize = s.log.videoPlaySize;
    s.session.reported.position = std::max({s.number(MEDIA_PLAYER_OPTION_IS_CURRENT_POSITION, 0),
                                            s.log.videoFirstPktPts, s.log.audioFirstPktPts});
}

void reportSessionFirstFrame(TesselLoggerState& s) {
    if (!s.reportsSessions()) {
        TESSEL_LOGW(s.id, "reportSessionFirstFrame failed, disable report");
        return;
    }
    if (!s.identity.isOpen) {
        TESSEL_LOGE(s.id, "miss SessionBundle, something wrong");
        return;
    }
    s.identity.hasFirstFrame = s.player.isFirstPlay = true;
    if (s.play.firstPlaySessionId.empty())
        s.play.firstPlaySessionId = s.identity.sessionId.empty() ? kNoText : s.identity.sessionId;
    s.session.succElapse = s.play.waitedBetween(s.identity.startTime, s.session.firstFrameRenderEnd);
    if (s.session.code != 0) s.session.errorMsg = s.text(MEDIA_PLAYER_OPTION_PLAY_LOG_INFO, "");
    s.emit(events::makeSessionFirstFrame(s.sources()));
}

}  // namespace

void TesselLiveLoggerV2::onFirstFrame(int64_t lastRetryEnd, int64_t stallTime) {
    const auto s = lock();
    takeSessionFirstFrame(*s, s->now());
    const int64_t time = s->session.firstFrameRenderEnd;
    auto& play = s->play;
    play.hasFirstFrame = true;
    play.firstFrameTimestamp = play.roomPlayStartTime = play.reported.time = time;
    play.startUp.firstFrameRetryCount = play.errors.retryCount;
    play.startUp.firstFrameRetryDuration = play.waitedBetween(s->log.start, s->session.start);
    if (s->isPreview()) play.preview.firstFrameTime = play.reported.previewTime = time;
    s->interval.speedSwitchInfo = "1.0:" + std::to_string(time);
    s->log.stopFirstSeiDelay = s->log.firstSeiDelay = s->log.seiDelay;

    s->emit(events::makeFirstFrame(s->sources(), lastRetryEnd, stallTime));
    reportSessionFirstFrame(*s);
}

void TesselLiveLoggerV2::onSessionFirstFrame() {
    const auto s = lock();
    if (s->identity.isOpen && s->identity.hasFirstFrame) {
        TESSEL_LOGE(mId, "current session already has first frame");
        return;
    }
    takeSessionFirstFrame(*s, s->now());
    reportSessionFirstFrame(*s);
}

void TesselLiveLoggerV2::onFirstFrameFail(int32_t code) {
    const auto s = lock();
    if (s->play.hasFirstFrame) {
        TESSEL_LOGW(mId, "has first frame");
        return;
    }
    s->snapshot(Snapshot::kStop);
    s->emit(events::makeFirstFrameFailed(s->sources(), code));
}

void TesselLiveLoggerV2::onFirstFrameLive() {
    const auto s = lock();
    s->play.startUp.isStreamReceivedLive = 1;
    s->snapshot(Snapshot::kFirstLiveFrame);
    s->emit(events::makeFirstFrameLive(s->sources()));
}

void TesselLiveLoggerV2::onFirstAudioFrameEnd(int64_t time) {
    const auto s = lock();
    s->log.firstAudioFrameRenderEnd = s->session.firstAudioFrameEnd = time;
}

void TesselLiveLoggerV2::onPullRestartFirstFrame(int64_t stallTime) {
    const auto s = lock();
    takeFirstFrame(*s, s->now());
    s->emit(events::makePullRestartSuccess(s->sources(), stallTime));
    s->play.pullRestart.cmd.clear();
    s->play.pullRestart.mode.clear();
}

void TesselLiveLoggerV2::setWaitTimeAfterFirstFrame(int64_t ms) {
    lock()->log.waitingTimeAfterFirstFrame = ms;
}

}  // namespace tesselplayer::module
