// Stalls of every kind, and sound and picture out of step.
#include <cstdlib>

#include "api/include/OrvaneObserver.h"
#include "module/quality/TesselErrorRecord.h"
#include "report/logger/TesselLoggerState.h"

namespace tesselplayer::module {

namespace {

using Snapshot = TesselLogBundle::Snapshot;
using Stage = TesselStallTotals::Stage;

constexpr int32_t kTooMuchStall = -2;

void countBufferingStall(TesselLoggerState& s, int64_t end) {
    auto& play = s.play;
    const int64_t start = play.stall.start;
    play.series.stalls.add(start - s.log.start);
    play.series.stalls.add(s.log.start - end);
    play.series.stallBuffer.add(play.buffering.bufferingEndMilliseconds);
    for (TesselTimeSpan* first : {&play.firstStall, &s.session.firstStall})
        if (first->start != 0 && first->end == 0) first->end = end;

    play.stalls.buffering.add(end - start);
    s.interval.stalls.buffering.add(end - play.stall.accountedUntil);
    if (s.isPreview()) {
        play.previewStalls.buffering.add(end - start);
        s.interval.previewStalls.buffering.add(end - play.stall.accountedUntil);
    }
    if (s.session.isStreamReceived) s.session.stalls.buffering.add(end - std::max(start, s.session.start));
    play.sei.stallTimeSince += end - start;
    play.abr.sessionStalls.add(end - start);
    if (auto& pending = play.abr.pendingSwitch; pending.startTime != 0)
        pending.stallTime += end - std::max(start, pending.startTime);
}

void reportTooMuchStall(TesselLoggerState& s) {
    s.addNetworkQualityBehavior(kTooMuchStall);
    s.tellObserver([](orvane::OrvaneObserver& observer, orvane::Orvane* owner) {
        observer.onRetryExhausted(owner, kTooMuchStall, "to_much_stall");
    });
    // A count grows by the setting for a time: by default the host hears of this once in a play.
    s.play.tooMuchStallThreshold += s.config.getCurrentSDKParam()->NetworkBehaviorStallTimeThreshlod;
}

bool isWithinPlay(const TesselLoggerState& s, int64_t duration) { return duration <= s.now() - s.log.start; }

// False for a stall that is too short to count, or longer than the play.
bool countStageStall(TesselLoggerState& s, Stage TesselStallTotals::*stage, const char* name,
                     int64_t duration, int32_t threshold, bool isVideo) {
    if (duration <= threshold || !isWithinPlay(s, duration)) {
        TESSEL_LOGI(s.id, "abnormal %s stall time %ld", name, duration);
        return false;
    }
    const auto addTo = [&](TesselStallTotals& totals) { (totals.*stage).of(isVideo).add(duration); };
    addTo(s.play.stalls);
    addTo(s.session.stalls);
    addTo(s.interval.stalls);
    if (s.isPreview()) {
        addTo(s.play.previewStalls);
        addTo(s.interval.previewStalls);
    }
    return true;
}

}  // namespace

void TesselLiveLoggerV2::onPause() {
    const auto s = lock();
    if (s->play.idleSince == 0) s->play.idleSince = s->now();
}

void TesselLiveLoggerV2::onResume() {
    const auto s = lock();
    const TesselTimeSpan idle{std::exchange(s->play.idleSince, 0), s->now()};
    if (idle.start == 0) return;
    s->play.idleTimes.push_back(idle);
    if (s->play.givenUp.end == 0) s->play.givenUp.end = idle.end;
    if (!s->play.stall.isOpen) return;
    s->play.stall.start += idle.end - idle.start;
    s->play.stall.accountedUntil += idle.end - idle.start;
}

void TesselLiveLoggerV2::onGivenUp() {
    const auto s = lock();
    if (s->play.stall.isOpen) onStallEnd(kStoppedInStall);
    s->play.errors.isRecovering = false;
    onPause();
    s->play.givenUp = {.start = s->now()};
}

int64_t TesselLiveLoggerV2::withoutGivenUp(int64_t gapMs) {
    const auto s = lock();
    const auto [start, end] = s->play.givenUp;
    if (start == 0) return gapMs;
    const int64_t now = s->now();
    return gapMs - std::max<int64_t>((end > 0 ? end : now) - std::max(start, now - gapMs), 0);
}

void TesselLiveLoggerV2::onStallStart(int32_t code, bool isAfterFirstFrame) {
    const auto s = lock();
    s->play.errors.code = TesselErrorRecord::kStall;
    if (!isAfterFirstFrame || s->play.rtc.isRtcPlay()) return;
    if (s->session.code == 0) s->session.code = TesselErrorRecord::kStall;
    auto& stall = s->play.stall;
    stall.reason = code;
    if (stall.isOpen) return;

    s->snapshot(Snapshot::kStallStart);
    const int64_t now = s->waitedUntil(s->now());
    stall = {.isOpen = true,
             .start = now,
             .accountedUntil = now,
             .reason = code,
             .startVer = s->log.seiVer,
             .startSubScene = s->log.subScene};
    for (TesselTimeSpan* first : {&s->play.firstStall, &s->session.firstStall})
        if (first->start == 0) first->start = now;
}

void TesselLiveLoggerV2::onStallEnd(StallEnd reason) {
    const auto s = lock();
    if (s->play.errors.code == TesselErrorRecord::kStall) s->play.errors.code = 0;
    if (!s->play.stall.isOpen) {
        TESSEL_LOGW(mId, "onStallEnd, mIsStalling is false");
        return;
    }
    if (s->play.rtc.isRtcPlay()) return;
    s->play.stall.isOpen = false;
    if (reason != kStoppedInStall && s->session.code == TesselErrorRecord::kStall) s->session.code = 0;

    s->snapshot(Snapshot::kStallEnd);
    const int64_t now = s->waitedUntil(s->now());
    countBufferingStall(*s, now);
    if (s->play.stalls.buffering.count >= s->play.tooMuchStallThreshold) reportTooMuchStall(*s);
    s->emit(events::makeStall(s->sources(), now, reason));
}

void TesselLiveLoggerV2::onRenderStall(int64_t duration, int32_t threshold, bool isVideo, bool report) {
    const auto s = lock();
    s->play.sei.hadRenderStallSince = true;
    if (!countStageStall(*s, &TesselStallTotals::render, "render", duration, threshold, isVideo)) return;
    TESSEL_LOGI(mId, "%s render stall time %ld", isVideo ? "video" : "audio", duration);
    const int64_t playTime = timeBetween(s->play.firstFrameTimestamp, s->now());
    (isVideo ? s->play.series.videoStalls : s->play.series.audioStalls)
        .add(std::to_string(playTime) + ":" + std::to_string(duration));
    if (!report) return;
    s->snapshot(Snapshot::kRenderStall);
    s->emit(events::makeRenderStall(s->sources(), duration, isVideo));
}

void TesselLiveLoggerV2::onDemuxerStall(int64_t duration, int32_t threshold, bool isVideo) {
    const auto s = lock();
    if (countStageStall(*s, &TesselStallTotals::demux, "demux", duration, threshold, isVideo))
        s->emit(events::makeDemuxStall(s->sources(), duration, isVideo));
}

void TesselLiveLoggerV2::onDecoderStall(int64_t duration, int32_t threshold, bool isVideo) {
    const auto s = lock();
    if (countStageStall(*s, &TesselStallTotals::decode, "decode", duration, threshold, isVideo))
        s->emit(events::makeDecodeStall(s->sources(), duration, isVideo));
}

void TesselLiveLoggerV2::onRtcDecoderStall(int64_t duration, bool isVideo) {
    const auto s = lock();
    if (isWithinPlay(*s, duration))
        s->emit(events::makeRtcDecodeStall(s->sources(), duration, isVideo));
    else
        TESSEL_LOGI(mId, "abnormal rtc decode stall time: %ld", duration);
}

void TesselLiveLoggerV2::onStallMetricsNotify(int32_t kind, int32_t duration) {
    lock()->onStallMetricsNotify(kind, duration);
}

void TesselLiveLoggerV2::resetStallMetrics() {
    const auto s = lock();
    s->resetStallMetrics(*s->config.getCurrentSDKParam());
}

void TesselLiveLoggerV2::onTavroStallSampling() {
    const auto s = lock();
    const std::string text = s->text(MEDIA_PLAYER_OPTION_RTC_STAT_INFO, "");
    if (text.empty()) return;
    const base::TesselJSONObject statistics(text);
    const base::TesselJSONArray countAndTime(statistics.optString("tavro_video_pre_recv_stall", "[]"));
    s->interval.downloadStallTime += countAndTime.optLong(1, 0);
    s->interval.demuxStallTime += statistics.optLong("tavro_video_net_recv_stall", 0);
}

void TesselLiveLoggerV2::onRenderAVSyncOutStart() {
    const auto s = lock();
    s->renderOutOfSync.start(s->play.withoutIdle(s->now()));
}

void TesselLiveLoggerV2::onRenderAVSyncOutEnd() {
    const auto s = lock();
    s->renderOutOfSync.end(s->play.withoutIdle(s->now()));
}

void TesselLiveLoggerV2::onPostProcessAVOutStart() {
    const auto s = lock();
    s->postProcessOutOfSync.start(s->play.withoutIdle(s->now()));
}

void TesselLiveLoggerV2::onPostProcessAVOutEnd() {
    const auto s = lock();
    s->postProcessOutOfSync.end(s->play.withoutIdle(s->now()));
}

void TesselLiveLoggerV2::onFormaterAVDiff(int32_t diff) {
    TESSEL_LOGI(mId, "sync_out_trace onFormaterAVDiff diff:%d", diff);
    lock()->receiveOutOfSyncMs += std::abs(int64_t{diff});
}

void TesselLiveLoggerV2::onPtsBack(int64_t ptsBackDiff, bool isVideo) {
    const auto s = lock();
    s->emit(events::makePtsBack(s->sources(), ptsBackDiff, isVideo));
}

void TesselLiveLoggerV2::onTimestampRollback(int64_t previousTs, int64_t latestTs) {
    const auto s = lock();
    s->emit(events::makeTimestampRollback(s->sources(), previousTs, latestTs));
}

}  // namespace tesselplayer::module
