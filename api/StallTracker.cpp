/*
 * Counts and times a play's stalls and acts when they pass the configured limits. Unless the play
 * is paused, each start of buffering goes to the retry processor and, if the engine isn't stuck,
 * may lower the quality. Each end adds to the total delay, which may schedule a reopen that the
 * next stall cancels. Stalls of the picture go a way of their own, through a window of time that
 * can lead to the other line. Counts and times live in mPlayer.session, so a reopen in the middle
 * of a method can end them.
 */
#include "api/StallTracker.h"

#include <algorithm>
#include <cinttypes>
#include <utility>

#include "module/net/TesselFerrio.h"

namespace tesselplayer::orvane {

using namespace module;
using base::TesselTime;

// Only ABR method 3 has such a delay, and a negative setting counts as 0.
int32_t abrSwitchDelayMs(const PlayerContext::Settings& settings) {
    constexpr int32_t kStrategyMethod = 3;
    return settings.ABRMethod == kStrategyMethod ? std::max(settings.AbrStrategyDelaySwitchTime.value(), 0)
                                                 : 0;
}

StallTracker::StallTracker(PlayerContext& player, PlayControl& control, StreamSwitcher& switcher)
    : mPlayer(player), mSwitcher(switcher) {
    // The task keeps a reference to control, which must therefore outlive each run of it.
    mPlayer.thread.define(Task::kStallDelayRecovery, [&control] {
        control.reopen("DO_STALL_DELAY_RECOVERY", kReasonStallDelayRecovery);
    });
}

void StallTracker::onBufferingStart(int64_t value) {
    SessionState::Stalls& stalls = mPlayer.session.stalls;
    stalls.isStalling = true;
    stalls.startTimeMs = TesselTime::nowMs();
    ++stalls.count;
    TESSEL_LOGD(mPlayer.id, "player: %p, IsBufferingStart, stallCount: %d", mPlayer.mediaPlayerId(),
                stalls.count);
    // A reopen planned after the last stall would cut into this one; onBufferingEnd plans it anew
    // if the delay still calls for it.
    mPlayer.thread.cancel(Task::kStallDelayRecovery);

    mPlayer.logger().onStallStart(static_cast<int32_t>(value), mPlayer.play.showedFirstFrame);
    if (mPlayer.play.showedFirstFrame) mPlayer.ferrio().onBufferingStart(value);
    mPlayer.reportStallStart();
    // A paused play has its stall counted and reported, but no retry or lower quality comes of it.
    if (mPlayer.play.paused) return;

    const bool retryInstantly = isStuck();
    mPlayer.retry->onStall(true, retryInstantly);
    if (!retryInstantly) degradeAfterManyStalls();
}

// With a full video cache the engine reads no further, so the sound that it waits for can never come.
bool StallTracker::isStuck() const {
    // A size that the engine doesn't give reads as -1, which isn't 0, so the play is stuck only if
    // both sizes are known to be 0.
    const int64_t videoRoom =
        mPlayer.mediaPlayer->getLongOption(MEDIA_PLAYER_OPTION_DEMUXER_VIDEO_STACK_SIZE, -1);
    const int64_t audioPackets =
        mPlayer.mediaPlayer->getLongOption(MEDIA_PLAYER_OPTION_FORMATER_AUDIO_QUEUE_SIZE, -1);
    const bool retryInstantly = videoRoom == 0 && audioPackets == 0 &&
                                mPlayer.config->getCorvelConfig()->mEnableStallRetryInstantly.value == 1;
    TESSEL_LOGD(mPlayer.id,
                "player: %p, IsBufferingStart, enableStallRetryInstantly: %d, videoStackSize: %" PRId64
                ", audioQueueSize: %" PRId64,
                mPlayer.mediaPlayerId(), retryInstantly, videoRoom, audioPackets);
    return retryInstantly;
}

void StallTracker::degradeAfterManyStalls() {
    const int32_t count = mPlayer.session.stalls.count;
    if (!mPlayer.config->isEnableResolutionAutoDegrade() ||
        count < mPlayer.config->getStallCountThresOfResolutionDegrade())
        return;
    TESSEL_LOGD(mPlayer.id, "player: %p, enable resolution auto degrade, stallCount: %d, streamFormat: %s",
                mPlayer.mediaPlayerId(), count, mPlayer.formatName());

    const TesselFormat format = mPlayer.format();
    if (format == TesselFormat::FLV) {
        mSwitcher.degradeResolution();
    } else if (format == TesselFormat::BREVAN || format == TesselFormat::VANTEL) {
        const bool showedFirstFrame = mPlayer.play.showedFirstFrame;
        const int64_t firstFrameMs = mPlayer.lockReport()->play.firstFrameTimestamp;
        const auto settings = mPlayer.settings();
        // Before the first frame there is no delay to wait for. After it the quality may fall once
        // the delay is over: with 5000 ms, a stall 3000 ms after the first frame changes nothing
        // and one at 5000 ms does.
        const bool enableSwitch =
            !showedFirstFrame || TesselTime::currentTimeMs() - firstFrameMs >= abrSwitchDelayMs(*settings);
        TESSEL_LOGD(mPlayer.id,
                    "player: %p, showedFirstFrame: %d abrMethod: %d, abrDelaySwitchTime: %d, "
                    "firstFrameTimestamp: %" PRId64 ", enableSwitch: %d",
                    mPlayer.mediaPlayerId(), showedFirstFrame, settings->ABRMethod.value(),
                    settings->AbrStrategyDelaySwitchTime.value(), firstFrameMs, enableSwitch);
        if (enableSwitch) mSwitcher.doAbrDegradeResolution();
    }
}

void StallTracker::onBufferingEnd(int64_t value) {
    SessionState::Stalls& stalls = mPlayer.session.stalls;
    // An end without a start, or a second one, is ignored; it would add a time measured from an
    // old start to the total.
    if (!std::exchange(stalls.isStalling, false)) return;
    stalls.lastDurationMs = TesselTime::elapsedSince(TesselTime::nowMs(), stalls.startTimeMs);
    stalls.totalTimeMs += stalls.lastDurationMs;
    TESSEL_LOGD(mPlayer.id,
                "player: %p, IsBufferingEnd, stallTotalTimeMs: %" PRId64 ", stallDelayMs: %" PRId64,
                mPlayer.mediaPlayerId(), stalls.lastDurationMs, stalls.totalTimeMs);

    // A stall may end by itself after it was given up.
    if (mPlayer.session.hasBegun) mPlayer.setStatus(OrvaneStatusPlaying);
    mPlayer.reportStallEnd();
    mPlayer.retry->onStall(false, false);
    if (mPlayer.play.showedFirstFrame) mPlayer.logger().onStallEnd(TesselLiveLoggerV2::kBufferingEnd);
    mPlayer.ferrio().onBufferingEnd(value);
    recoverDelayLater();
}

// Each stall puts the play further behind; a new request starts at the live edge again.
void StallTracker::recoverDelayLater() {
    const auto settings = mPlayer.settings();
    const auto& recovery = settings->stallDelayRecovery;
    const int64_t delayMs = mPlayer.session.stalls.totalTimeMs;
    // The sum of the session's stalls counts, not the last one: with a limit of 3000 ms, stalls of
    // 1200, 1000 and 900 ms plan the reopen after the third, at 3100 ms.
    if (recovery.Enable != 1 || delayMs < recovery.TotalStallDelayMs ||
        mPlayer.format() != TesselFormat::FLV ||
        mPlayer.properties().getInt("SarnexKeySetEnableRealAutoResolution", 0) == 1) {
        return;
    }
    TESSEL_LOGD(mPlayer.id, "player: %p, stallDelayMs: %" PRId64 ", retryIntervalMs: %d",
                mPlayer.mediaPlayerId(), delayMs, recovery.RetryIntervalMs.value());
    mPlayer.thread.schedule(Task::kStallDelayRecovery, recovery.RetryIntervalMs);
}

void StallTracker::recordVideoRenderStall(int64_t stallTimeMs) {
    TesselStallWindowCounter& window = mPlayer.session.lineSwitchInStall;
    if (!mPlayer.stream.enableMainBackupSwitch || !window.isEnabled() ||
        mPlayer.facts.status != OrvaneStatusPlaying)
        return;
    const int64_t nowMs = TesselTime::nowMs();
    // Added even when the last switch is too recent to allow another, so the window is up to date
    // when that period ends.
    window.add(stallTimeMs, nowMs);
    const int32_t periodMs = window.periodMs;  // a switch ends the session, and the window with it
    const auto lastSwitchMs = mPlayer.stream.lastLineSwitchInStallMs;
    const int64_t sinceSwitchMs = lastSwitchMs ? nowMs - *lastSwitchMs : -1;
    if (lastSwitchMs && sinceSwitchMs < periodMs) return;

    const bool byCount = window.count >= 1;
    const int64_t measured = byCount ? window.countInPeriod() : window.sumInPeriod();
    const int64_t tolerated = byCount ? window.count : window.timeMs;
    // The limit itself is still tolerated: with a count of 3, the fourth stall in the period asks
    // for the switch. Without a count the summed time decides, and a time limit below 1 turns that
    // off.
    if (tolerated < 1 || measured <= tolerated) return;

    const OrvaneErrorCode reason = byCount ? OrvaneErrorCodeLineStalledOften : OrvaneErrorCodeLineStalledLong;
    mPlayer.stream.lastLineSwitchInStallMs = nowMs;  // first, since the switch may lead to another stream
    const bool hasSwitched = mSwitcher.switchMainBackup("recordVideoRenderStall", reason);
    // A switch that didn't happen must not hold back the next try. After one that did, nothing
    // more is written, since mPlayer.stream may be another stream's by now.
    if (!hasSwitched) mPlayer.stream.lastLineSwitchInStallMs = lastSwitchMs;
    TESSEL_LOGI(mPlayer.id,
                "lineSwitch in %s, %d(>threshold: %" PRId64 ") %s: %" PRId64
                ", result: %d, switchDelay: %" PRId64,
                byCount ? "count" : "time", periodMs, tolerated,
                byCount ? "videoStallCount" : "videoStallTime", measured, hasSwitched, sinceSwitchMs);
}

}  // namespace tesselplayer::orvane
